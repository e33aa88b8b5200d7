/**
 * What a workflow is: phases of steps, in the order in which they run.
 *
 * Editors check a definition strictly before it is stored (workflowDefinitionSchema.ts). What is read back was
 * written by any release so far, so reading asks only for what cannot be done without.
 */
import {
  type AgentModelAlias,
  type AgentRuntime,
  type CliTool,
  type EffortLevel,
  HUMAN_GATE_AGENT,
} from '../agents';
import { isRecord } from '../utils/isRecord';
import { parsedJson } from '../utils/parsedJson';
import { WORKFLOW_DEFINITIONS } from '../workflows/builtInDefinitions';
import type { ArtifactType } from './artifacts';
import { SPRINT_BATCH_CAP } from './sprintBatch';

export * from './runAgentTargets';

export interface WorkflowDefinition {
  /** A copy of a built-in workflow keeps its id, and with it what the copy may be started with. */
  id: string;
  phases: WorkflowPhase[];
  /** By agent key. */
  agentConfigs?: Record<string, WorkflowAgentConfig>;
}

export interface WorkflowPhase {
  id: string;
  label: string;
  /** "#rrggbb" */
  color: string;
  steps: WorkflowStep[];
}

export interface WorkflowStep {
  /** Unique in the definition: agents report by it, and results are stored under it. */
  id: string;
  name: string;
  /** An agent key, or "human" for a gate. */
  agent: string;
  /** Old definitions may lack it, as they may lack `retries`. */
  mcps?: string[];
  retries?: number;
  optional?: boolean;
  human?: boolean;
  /** What the question of a gate is headed with; its name, when absent. */
  gateHeader?: string;
  /** The step of the same phase at which work begins again when this one fails or asks for a revision. */
  loopback?: string;
  /** Everything that an agent started for this step alone learns about it. */
  desc?: string;
  fanOut?: FanOutSpec;
  /** The step settles the run's blocking review items itself, so it does not wait for them. */
  consumesBlockingReviewItems?: boolean;
  outputArtifact?: { atype: ArtifactType; label: string };
}

/** A step that is done once for each item, every item walking the inner chain. */
export interface FanOutSpec {
  /** "tasks" are those of the run's sprint; anything else names a set that the agent resolves. */
  over: string;
  maxConcurrency?: number;
  inner: FanOutInnerStep[];
}

export interface FanOutInnerStep {
  id: string;
  agent: string;
  name?: string;
  optional?: boolean;
  /**
   * A step of the same chain. Without one, a failure ends the item where we walk the chain, and leads back to
   * the first step where an agent does; so a chain that relies on either says it.
   */
  loopback?: string;
  /** Stays with whoever drives the items and is never batched with its neighbours. */
  firmGate?: boolean;
}

/** What a workflow changes about an agent. An absent field changes nothing. */
export interface WorkflowAgentConfig {
  model?: AgentModelAlias;
  /** Whether it suits the provider is decided when the agent starts. */
  effort?: EffortLevel;
  /** Appended to the agent's system prompt. */
  promptAddendum?: string;
  custom?: { description: string; systemPrompt: string; tools: CliTool[]; enabledMcps: string[] };
  runtime?: AgentRuntime;
  /** The model's name at the provider of `runtime`. */
  providerModel?: string;
  codexModel?: string;
}

export const HALVORAN_WORKFLOW_NAMES = [
  'planner',
  'sprint',
  'compound',
  'ship',
  'verify-setup',
  'launch',
] as const;
export type HalvoranWorkflowName = (typeof HALVORAN_WORKFLOW_NAMES)[number];

export const VERIFY_SETUP_WORKFLOW_NAME = 'verify-setup' satisfies HalvoranWorkflowName;

/** The workflow without steps on whose runs the chats of a project hang. */
export const QUICK_WORKFLOW_NAME = '__quick__';

export function isHalvoranWorkflowName(name: unknown): name is HalvoranWorkflowName {
  return HALVORAN_WORKFLOW_NAMES.some((builtIn) => builtIn === name);
}

/** Why a workflow of the user's own cannot have this name, or null. Built-in ones are known by theirs. */
export function workflowNameIssue(name: string): string | null {
  const trimmed = name.trim();
  if (!trimmed) return 'A workflow needs a name.';
  if (isHalvoranWorkflowName(trimmed) || trimmed === QUICK_WORKFLOW_NAME) {
    return `The name "${trimmed}" is reserved for a workflow of Halvoran.`;
  }
  return null;
}

/** The definition in a stored text; null for an empty slot and for whatever cannot be run. */
export function parseWorkflowDefinition(specJson: string | null | undefined): WorkflowDefinition | null {
  const stored = parsedJson(specJson);
  return isDefinition(stored) ? stored : null;
}

/**
 * The definition that a workflow's name and stored text stand for. For a run, pass what it froze at its start:
 * the workflow may have been edited since.
 */
export function resolveWorkflowDefinition(
  workflowName: string,
  specJson: string | null | undefined,
): WorkflowDefinition | null {
  const builtIn = isHalvoranWorkflowName(workflowName) ? WORKFLOW_DEFINITIONS[workflowName] : null;
  return parseWorkflowDefinition(specJson) ?? builtIn;
}

/** Whether a workflow's slot holds a definition of the user's own. "{}" is the column's default. */
export function hasCustomSpecSlot(specJson: string | null | undefined): boolean {
  const text = specJson?.trim() ?? '';
  return text !== '' && text !== '{}';
}

export function isValidPhase(value: unknown): value is WorkflowPhase {
  return (
    isRecord(value) &&
    [value.id, value.label, value.color].every(isFilledText) &&
    isFilledListOf(value.steps, isValidStep)
  );
}

export function isValidStep(value: unknown): value is WorkflowStep {
  return isRecord(value) && [value.id, value.name, value.agent].every(isFilledText);
}

function isDefinition(value: unknown): value is WorkflowDefinition {
  return isRecord(value) && isFilledText(value.id) && isFilledListOf(value.phases, isValidPhase);
}

/** Every step, phase by phase, without the inner steps of a fan-out. */
export function flattenSteps(definition: WorkflowDefinition | null): WorkflowStep[] {
  return definition?.phases.flatMap((phase) => phase.steps) ?? [];
}

export function flattenStepIds(definition: WorkflowDefinition | null): string[] {
  return flattenSteps(definition).map((step) => step.id);
}

export function isHumanGate(step: Pick<WorkflowStep, 'agent' | 'human'>): boolean {
  return step.human === true || step.agent === HUMAN_GATE_AGENT;
}

/** How many items of a fan-out are worked on at once. */
export function effectiveMaxConcurrency(fanOut: FanOutSpec): number {
  return fanOut.maxConcurrency ?? SPRINT_BATCH_CAP;
}

export const SEED_KINDS = ['tasks', 'ideas', 'idea', 'findings', 'none'] as const;
/** What a run of the workflow may be started with. Of several ideas, "idea" takes the first. */
export type SeedKind = (typeof SEED_KINDS)[number];

export type SeedField = 'taskIds' | 'ideaIds' | 'findingIds';

const SEED_KIND_OF_BUILT_IN: Record<HalvoranWorkflowName, SeedKind> = {
  planner: 'ideas',
  sprint: 'tasks',
  compound: 'findings',
  ship: 'idea',
  'verify-setup': 'none',
  launch: 'none',
};

const FIELD_OF_SEED_KIND: Record<SeedKind, SeedField | null> = {
  tasks: 'taskIds',
  ideas: 'ideaIds',
  idea: 'ideaIds',
  findings: 'findingIds',
  none: null,
};

export function seedKindOf(definition: WorkflowDefinition | null): SeedKind {
  return isHalvoranWorkflowName(definition?.id) ? SEED_KIND_OF_BUILT_IN[definition.id] : 'none';
}

export function seedKindAccepts(kind: SeedKind, field: SeedField): boolean {
  return FIELD_OF_SEED_KIND[kind] === field;
}

function isFilledText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

function isFilledListOf<Item>(value: unknown, isItem: (item: unknown) => item is Item): value is Item[] {
  return Array.isArray(value) && value.length > 0 && value.every(isItem);
}
