/*
 * Works out what the agents of one run are, by laying the run's changes over the agents of its
 * project. The order is fixed: the workflow settings frozen with the run, the deltas of its
 * variant, the prompt addenda, and last the targets that a person chose.
 * `resolveRunEffectiveAgents` does this, and the two listings narrow its result to the agents that
 * the run's steps use. The layers are read one by one, so a failed read loses that layer and
 * leaves the others. The one state kept between calls is the set of runs whose malformed targets
 * were already reported.
 */
import {
  type AgentModelAlias,
  type AgentProvider,
  type AgentRuntime,
  type EffortLevel,
  providerForRuntime,
} from '../../../../shared/agents';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import {
  parseRunAgentTargetOverrides,
  parseWorkflowDefinition,
  type RunAgentTarget,
  type WorkflowDefinition,
} from '../../../../shared/types/workflows';
import { isRecord } from '../../../../shared/utils/isRecord';
import { readIfThere } from '../../database/olderSchema';
import { statement } from '../../database/statement';
import { errorMessage } from '../../utils/errorMessage';
import { resolveRunFrozenSpec } from '../specHash';
import {
  applyPromptAddenda,
  applyRunAgentTargetOverrides,
  applyVariantAgentDeltas,
  applyWorkflowAgentConfigs,
  type VariantAgentDelta,
} from './agentLayers';
import { selectAgentOverrides } from './agentOverrideTable';
import { computeAgentUsage } from './agentUsage';
import { loadBuiltInAgents } from './builtInAgents';
import { computeEffectiveAgents, type EffectiveAgent } from './effectiveAgents';

const projectOfRun = statement<[runId: string], { projectId: number | null }>(
  'SELECT project_id AS projectId FROM workflow_runs WHERE id = ?',
);

/**
 * The agents of the run's project, with everything that the run changes about them. Read anew at every call, since
 * people edit agents while runs are under way. Empty when there is no such run; what cannot be read changes nothing.
 */
export function resolveRunEffectiveAgents(
  db: DatabaseLike,
  runId: string,
  logger?: LoggerLike,
): EffectiveAgent[] {
  const projectId = attempt(
    logger,
    `project_id lookup failed for runId=${runId}`,
    () => projectOfRun(db).get(runId)?.projectId,
  );
  // Catches a failed lookup, a run that does not exist and a run whose project is null.
  if (typeof projectId !== 'number') return [];
  const overrides = attempt(
    logger,
    `agent_overrides read failed for projectId=${projectId} (table absent?)`,
    () => selectAgentOverrides(db, projectId),
  );
  // Read once and used twice below, for the settings and for the prompt addenda, so both come from
  // the same definition.
  const agentConfigs = attempt(
    logger,
    `frozen definition read failed for runId=${runId}; skipping its agent settings`,
    () => frozenDefinition(db, runId)?.definition.agentConfigs,
  );
  // Overrides that could not be read count as none, which leaves the built-in agents.
  const ofProject = computeEffectiveAgents(loadBuiltInAgents(), overrides ?? []);
  const configured = applyWorkflowAgentConfigs(ofProject, agentConfigs);
  const varied = applyVariantAgentDeltas(configured, readVariantDeltas(db, runId, logger));
  // Must follow the variant, which may replace the whole prompt. An addendum of "More." on a
  // varied prompt "Varied." gives "Varied.", a blank line, then "More."; applied earlier, it would
  // be overwritten.
  const instructed = applyPromptAddenda(varied, agentConfigs);
  return applyRunAgentTargetOverrides(instructed, readRunAgentTargetOverrides(db, runId, logger));
}

/**
 * Binds the database and the logger for callers that know only a run's id. No result is kept, so
 * each call of the returned function resolves anew.
 */
export function createRunEffectiveAgentsResolver(
  db: DatabaseLike,
  logger?: LoggerLike,
): (runId: string) => EffectiveAgent[] {
  return (runId) => resolveRunEffectiveAgents(db, runId, logger);
}

/** Those that a step of the run needs; none for a chat, whose run has no steps. */
export function resolveRunDeployableAgents(
  db: DatabaseLike,
  runId: string,
  logger?: LoggerLike,
): EffectiveAgent[] {
  // Read first, so that a run without bound agents skips the whole resolution.
  const boundKeys = readBoundKeys(db, runId, logger);
  return boundKeys
    ? resolveRunEffectiveAgents(db, runId, logger).filter(({ agentKey }) => boundKeys.has(agentKey))
    : [];
}

export interface RunAgentTargetEntry {
  agentKey: string;
  /**
   * Never null, unlike the runtime: it is derived from the agent's runtime or else taken from the
   * run.
   */
  provider: AgentProvider;
  /** Null, here and below, leaves it to the run. */
  runtime: AgentRuntime | null;
  model: AgentModelAlias | null;
  providerModel: string | null;
  effort: EffortLevel | null;
}

const providerOfRun = statement<[runId: string], { provider: AgentProvider | null }>(
  'SELECT agent_provider AS provider FROM workflow_runs WHERE id = ?',
);

/** Where each agent of the run would start now; all agents of the project when its steps cannot be read. */
export function listRunAgentTargets(
  db: DatabaseLike,
  runId: string,
  logger?: LoggerLike,
): RunAgentTargetEntry[] {
  const boundKeys = readBoundKeys(db, runId, logger);
  // "claude" is the last resort, for a run that is not found or has no provider recorded.
  const ofRun = readIfThere(() => providerOfRun(db).get(runId))?.provider ?? 'claude';
  // `has` answers false for an agent that no step uses, and `??` lets that false stand. Only when
  // there are no bound keys at all does it become true, which keeps every agent.
  return resolveRunEffectiveAgents(db, runId, logger)
    .filter(({ agentKey }) => boundKeys?.has(agentKey) ?? true)
    .map(({ agentKey, runtime, model, providerModel, effort }) => ({
      agentKey,
      provider: runtime ? providerForRuntime(runtime) : ofRun,
      runtime: runtime ?? null,
      model,
      providerModel: providerModel ?? null,
      effort: effort ?? null,
    }));
}

const targetsOfRun = statement<[runId: string], { json: string | null }>(
  'SELECT agent_target_overrides_json AS json FROM workflow_runs WHERE id = ?',
);

/**
 * Shared by the whole process. Targets are read at every resolution, so without this set one
 * malformed column would fill the log.
 */
const runsWarnedAbout = new Set<string>();

/** The targets that a person has chosen for this run alone. */
export function readRunAgentTargetOverrides(
  db: DatabaseLike,
  runId: string,
  logger?: LoggerLike,
): Record<string, RunAgentTarget> | null {
  // A missing row and a null column both mean that nobody chose a target, so null is returned
  // without a warning.
  const json = readIfThere(() => targetsOfRun(db).get(runId))?.json;
  if (typeof json !== 'string') return null;
  const targets = parseRunAgentTargetOverrides(json);
  // The parser answers a malformed text with nothing rather than by throwing, so the warning is
  // given here and not through `attempt`.
  if (!targets && !runsWarnedAbout.has(runId)) {
    runsWarnedAbout.add(runId);
    logger?.warn(
      `[AgentOverlay] malformed agent_target_overrides_json for runId=${runId}; skipping run-level overrides`,
    );
  }
  return targets;
}

const variantOfRun = statement<[runId: string], { variantId: string | null }>(
  'SELECT variant_id AS variantId FROM workflow_runs WHERE id = ?',
);

const deltasOfVariant = statement<[variantId: string], { json: string | null }>(
  'SELECT agent_overrides_json AS json FROM workflow_variants WHERE id = ?',
);

/**
 * Goes from the run to its variant and from there to the deltas. A run without a variant is the
 * plain case and logs nothing.
 */
function readVariantDeltas(
  db: DatabaseLike,
  runId: string,
  logger: LoggerLike | undefined,
): Record<string, VariantAgentDelta> | undefined {
  const variantId = readIfThere(() => variantOfRun(db).get(runId))?.variantId;
  if (typeof variantId !== 'string') return undefined;
  // Once a run names a variant, a failing lookup is worth a warning. A variant row that is gone
  // gives undefined and passes quietly.
  const json = attempt(
    logger,
    `variant lookup failed for runId=${runId} variant=${variantId}`,
    () => deltasOfVariant(db).get(variantId)?.json,
  );
  if (typeof json !== 'string') return undefined;
  // Parsed in an `attempt` of its own, so that the log tells a malformed text from a failed query.
  // It warns at every call.
  const deltas = attempt(
    logger,
    `malformed agent_overrides_json for variant=${variantId} (runId=${runId}); skipping variant deltas`,
    (): unknown => JSON.parse(json),
  );
  // Valid JSON that is no record, such as a number, is dropped without a warning. Only the outer
  // shape is checked here.
  return isRecord(deltas) ? (deltas as Record<string, VariantAgentDelta>) : undefined;
}

/** Undefined when the run's steps need no agent or cannot be told. */
function readBoundKeys(
  db: DatabaseLike,
  runId: string,
  logger: LoggerLike | undefined,
): Set<string> | undefined {
  const boundKeys = attempt(
    logger,
    `frozen definition read failed for runId=${runId}; listing every effective agent`,
    () => {
      const frozen = frozenDefinition(db, runId);
      const usage = frozen ? [...computeAgentUsage([frozen])] : [];
      // The usage can hold agents with an empty `usedBy`, and those are not bound to a step.
      return new Set(usage.filter(([, { usedBy }]) => usedBy.length > 0).map(([agentKey]) => agentKey));
    },
  );
  // An empty set turns into undefined, so a chat and an unreadable definition look alike to the
  // callers. `listRunAgentTargets` then keeps all agents, and `resolveRunDeployableAgents` returns
  // none.
  return boundKeys?.size ? boundKeys : undefined;
}

/** Null for a run whose workflow has no definition of its own, such as a chat. */
function frozenDefinition(
  db: DatabaseLike,
  runId: string,
): { name: string; definition: WorkflowDefinition } | null {
  // The definition as it was frozen for the run, so later edits of the workflow stay out. Errors
  // pass up to the `attempt` of the caller, which words the warning.
  const frozen = resolveRunFrozenSpec(db, runId);
  const definition = frozen && parseWorkflowDefinition(frozen.specJson);
  return definition && { name: frozen.workflowName, definition };
}

/**
 * Turns a throw into a warning and undefined. A read that itself returns undefined looks the same
 * to the caller but logs nothing. It covers synchronous reads only: a rejected promise would get
 * past the catch.
 */
function attempt<Result>(
  logger: LoggerLike | undefined,
  failure: string,
  read: () => Result,
): Result | undefined {
  try {
    return read();
  } catch (error) {
    logger?.warn(`[AgentOverlay] ${failure}: ${errorMessage(error)}`);
    return undefined;
  }
}
