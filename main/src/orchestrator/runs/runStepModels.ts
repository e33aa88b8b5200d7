/*
 * Works out, for each agent step of a run, which model it uses and how to label it. The run's
 * frozen definition supplies the phases and steps, the caller's function supplies the agents, and
 * the two are joined by agent key. Steps inside a fan-out are listed right after the step that
 * holds them. A missing run or definition ends the work with an error before any agent is
 * resolved.
 */
import {
  type AgentProvider,
  HUMAN_GATE_AGENT,
  isAgentModelAlias,
  normalizeAgentLabel,
  resolveStepAgentKey,
  runModelLabel,
  WORKFLOW_AGENT_RUNTIME_LABELS,
} from '../../../../shared/agents';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { resolveWorkflowDefinition, type WorkflowDefinition } from '../../../../shared/types/workflows';
import { resolveStepSpawnTarget, type StepAgentTarget } from '../programmatic';
import { resolveRunFrozenSpec } from '../specHash';
import { selectRun } from '../workflowStore';

/** On which model a step of a run works, as people read it. */
export interface StepModel {
  stepId: string;
  stepName: string;
  phaseId: string;
  agentKey: string;
  label: string;
  /** An alias of Claude, "other" for any other model, "auto" where none is named. */
  family: string;
  /** For a step of a lane: the step of the run that it belongs to. */
  fanOutStepId?: string;
}

/**
 * Thrown when no frozen spec can be found for the run id.
 */
export class RunNotFoundError extends Error {
  override readonly name = 'RunNotFoundError';

  constructor(runId: string) {
    super(`Run ${runId} not found`);
  }
}

/**
 * Thrown when the run has a spec, but neither its workflow name nor its JSON yields a definition.
 */
export class RunDefinitionNotFoundError extends Error {
  override readonly name = 'RunDefinitionNotFoundError';

  constructor(runId: string, workflowName: string) {
    super(`No workflow definition for run ${runId} (workflow name '${workflowName}')`);
  }
}

/** What the run executes, whatever has become of its workflow. */
export function requireRunDefinition(db: DatabaseLike, runId: string): WorkflowDefinition {
  const spec = resolveRunFrozenSpec(db, runId);
  if (!spec) throw new RunNotFoundError(runId);
  const definition = resolveWorkflowDefinition(spec.workflowName, spec.specJson);
  if (!definition) throw new RunDefinitionNotFoundError(runId, spec.workflowName);
  return definition;
}

interface RunAgent extends StepAgentTarget {
  agentKey: string;
}

/** People are no agents, so their steps are not among them. */
export function resolveRunStepModels(
  db: DatabaseLike,
  runId: string,
  resolveEffectiveAgents: (runId: string) => readonly RunAgent[],
): StepModel[] {
  const definition = requireRunDefinition(db, runId);
  const run = selectRun(db, runId);
  const provider = run?.agent_provider ?? 'claude';
  // If two agents share a key, the later one wins.
  const agents = new Map(resolveEffectiveAgents(runId).map((agent) => [agent.agentKey, agent]));
  const models: StepModel[] = [];
  const add = (
    step: { id: string; agent: string; name?: string },
    place: Pick<StepModel, 'phaseId' | 'fanOutStepId'>,
  ) => {
    // The fallback gives a key even to a step whose agent does not resolve; the lookup below may
    // then find no agent, and the run's provider and model are what is left to go by.
    const agentKey = resolveStepAgentKey(step.id, step.agent) ?? normalizeAgentLabel(step.agent);
    // This leaves only the gate itself out; the loop below still visits its inner steps.
    if (agentKey === HUMAN_GATE_AGENT) return;
    const model = resolveStepModelLabel(agents.get(agentKey), provider, run?.model ?? null);
    models.push({ stepId: step.id, stepName: step.name ?? step.id, agentKey, ...place, ...model });
  };
  for (const { id: phaseId, steps } of definition.phases) {
    for (const step of steps) {
      add(step, { phaseId });
      for (const inner of step.fanOut?.inner ?? []) add(inner, { phaseId, fanOutStepId: step.id });
    }
  }
  return models;
}

function resolveStepModelLabel(
  agent: StepAgentTarget | undefined,
  runProvider: AgentProvider,
  runModel: string | null,
): Pick<StepModel, 'label' | 'family'> {
  const { provider, model, source } = resolveStepSpawnTarget(agent, runProvider, runModel);
  // Without a model, a label can still come from the run or from Claude. What remains is an agent
  // on another provider that names no model, so its runtime has to serve as the label.
  if (model || source === 'run' || provider === 'claude') {
    return { label: runModelLabel(model ?? null, provider), family: familyOf(model, provider) };
  }
  // A runtime that has no entry gives undefined, as does a missing agent, and both end as 'Auto'.
  const label = agent?.runtime && WORKFLOW_AGENT_RUNTIME_LABELS[agent.runtime as never];
  return { label: label ?? 'Auto', family: 'auto' };
}

function familyOf(model: string | undefined, provider: AgentProvider): string {
  if (!model || model === 'auto') return 'auto';
  // An alias counts only under Claude: the same word with another provider is 'other', and so is a
  // Claude model given by anything but an alias.
  return provider === 'claude' && isAgentModelAlias(model) ? model : 'other';
}
