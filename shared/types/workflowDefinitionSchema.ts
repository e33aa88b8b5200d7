/** What a definition has to be before an editor may store it. Texts that are stored already are read leniently. */
import { z } from 'zod';
import { AGENT_MODEL_ALIASES, AGENT_RUNTIMES, ALL_EFFORT_LEVELS, CLI_TOOLS } from '../agents';
import { ARTIFACT_TYPES } from './artifacts';
import type { WorkflowDefinition } from './workflows';

/**
 * Groups of lower-case letters and digits joined by single hyphens: "my-flow" passes, while "Not
 * Kebab", "a--b" and "-a" do not.
 */
const kebabCase = z.string().regex(/^[a-z0-9]+(-[a-z0-9]+)*$/, 'must be in kebab-case');
const filledText = z.string().min(1, 'must not be empty');

/**
 * It knows no fanOut, so one nested in an inner step is dropped without an issue.
 */
const fanOutInnerStepSchema = z.object({
  id: kebabCase,
  agent: z.string().min(1, 'step agent is required'),
  name: filledText.optional(),
  optional: z.boolean().optional(),
  loopback: z.string().optional(),
  firmGate: z.boolean().optional(),
});

/** One step alone; whether its loopback leads anywhere is for the definition to say. */
export const workflowStepSchema = z.object({
  id: kebabCase,
  name: z.string().min(1, 'step name is required'),
  agent: z.string().min(1, 'step agent is required'),
  mcps: z.array(z.string()),
  retries: z.int().min(0, 'retries must be a non-negative integer'),
  optional: z.boolean().optional(),
  human: z.boolean().optional(),
  gateHeader: z.string().min(1, 'gateHeader must be non-empty when set').optional(),
  loopback: z.string().optional(),
  desc: z.string().optional(),
  fanOut: z
    .object({
      over: filledText,
      maxConcurrency: z.int().positive().optional(),
      inner: z.array(fanOutInnerStepSchema).min(1),
    })
    .optional(),
  consumesBlockingReviewItems: z.boolean().optional(),
  outputArtifact: z
    .object({
      atype: z.enum(ARTIFACT_TYPES),
      label: z.string().min(1, 'outputArtifact.label is required'),
    })
    .optional(),
});

/**
 * An empty object passes, but once "custom" is given its four members are all required, though its
 * arrays may be empty.
 */
const agentConfigSchema = z.object({
  model: z.enum(AGENT_MODEL_ALIASES).optional(),
  effort: z.enum(ALL_EFFORT_LEVELS).optional(),
  promptAddendum: z.string().optional(),
  custom: z
    .object({
      description: z.string(),
      systemPrompt: z.string(),
      tools: z.array(z.enum(CLI_TOOLS)),
      enabledMcps: z.array(z.string()),
    })
    .optional(),
  runtime: z.enum(AGENT_RUNTIMES).optional(),
  providerModel: z.string().optional(),
  codexModel: z.string().optional(),
});

const phaseSchema = z.object({
  id: kebabCase,
  label: filledText,
  color: z.string().regex(/^#[0-9a-f]{6}$/i, 'must be a colour such as #3b6dd6'),
  steps: z.array(workflowStepSchema).min(1, 'a phase needs a step'),
});

/** Members it does not know are dropped. */
export const workflowDefinitionSchema = z
  .object({
    id: kebabCase,
    phases: z.array(phaseSchema).min(1, 'a workflow needs a phase'),
    agentConfigs: z.record(z.string(), agentConfigSchema).optional(),
  })
  .superRefine(({ phases }, context) => {
    // Reporting does not stop the checks, so one parse can list several broken rules. Zod runs
    // them only when the types fit: a step without mcps hides a duplicate id, whereas an id that
    // is merely not in kebab-case does not.
    const report: Report = (path, message) => context.addIssue({ code: 'custom', path, message });
    const stepIds = new Set<string>(); // steps are addressed without their phase
    checkIds(phases, ['phases'], new Set(), report);
    for (const [phaseIndex, phase] of phases.entries()) {
      const path = ['phases', phaseIndex, 'steps'];
      // The same set goes through all phases: with a step "one" in both the first and the second,
      // the later is reported at phases.1.steps.0.id.
      checkIds(phase.steps, path, stepIds, report);
      checkLoopbacks(phase.steps, path, report);
      for (const [stepIndex, step] of phase.steps.entries()) {
        const inner = step.fanOut?.inner ?? [];
        const innerPath = [...path, stepIndex, 'fanOut', 'inner'];
        // A new set for each fan-out lets an inner step share its id with an outer step or with
        // one in another fan-out.
        checkIds(inner, innerPath, new Set(), report);
        checkLoopbacks(inner, innerPath, report);
      }
    }
  });

/** Throws a `ZodError` with one issue for each rule that is broken. */
export function validateWorkflowDefinition(value: unknown): WorkflowDefinition {
  // The result is the parsed copy, so members the schema does not know are gone from it.
  return workflowDefinitionSchema.parse(value);
}

type Path = (string | number)[];
type Report = (path: Path, message: string) => void;

/**
 * Adds to the caller's set as it goes, which is how ids carry over between calls. The first holder
 * of an id passes and each later one is reported: "a", "a", "a" gives issues at indexes 1 and 2.
 */
function checkIds(items: readonly { id: string }[], path: Path, taken: Set<string>, report: Report): void {
  for (const [index, { id }] of items.entries()) {
    if (taken.has(id)) report([...path, index, 'id'], `the id "${id}" is taken`);
    taken.add(id);
  }
}

function checkLoopbacks(
  steps: readonly { id: string; loopback?: string }[],
  path: Path,
  report: Report,
): void {
  for (const [index, { loopback }] of steps.entries()) {
    // The search covers the whole list, so a later step or the step itself will do, but a step of
    // another phase will not. Inner steps likewise cannot lead back to the step that holds their
    // fan-out.
    if (loopback === undefined || steps.some((step) => step.id === loopback)) continue;
    report([...path, index, 'loopback'], `"${loopback}" is no step beside this one`);
  }
}
