/** Where agents of one run go on after the first choice for them ran into a limit. */
import {
  type AgentModelAlias,
  type EffortLevel,
  isAgentModelAlias,
  isAnyEffortLevel,
  isWorkflowLaunchableRuntime,
  type WorkflowLaunchableRuntime,
} from '../agents';
import { isRecord } from '../utils/isRecord';
import { parsedJson } from '../utils/parsedJson';
import { withoutAbsent } from '../utils/withoutAbsent';

/** Null clears what would apply otherwise; an absent field leaves it. */
export interface RunAgentTarget {
  runtime?: WorkflowLaunchableRuntime;
  model?: AgentModelAlias | null;
  /** The model's name at the provider of `runtime`. */
  providerModel?: string | null;
  effort?: EffortLevel | null;
}

/** By agent key. What makes no sense is dropped; null when nothing is left. */
export function parseRunAgentTargetOverrides(
  json: string | null | undefined,
): Record<string, RunAgentTarget> | null {
  const stored = parsedJson(json);
  if (!isRecord(stored)) return null;
  const targets = Object.entries(stored).flatMap(([agentKey, entry]) => {
    const target = parseRunAgentTarget(entry);
    return agentKey && target ? [[agentKey, target] as const] : [];
  });
  return targets.length > 0 ? Object.fromEntries(targets) : null;
}

/** Null when there is nothing to keep. */
export function serializeRunAgentTargetOverrides(targets: Record<string, RunAgentTarget>): string | null {
  return Object.values(targets).some(saysSomething) ? JSON.stringify(targets) : null;
}

function parseRunAgentTarget(entry: unknown): RunAgentTarget | null {
  if (!isRecord(entry)) return null;
  const { runtime, model, providerModel, effort } = entry;
  const target = withoutAbsent({
    runtime: isWorkflowLaunchableRuntime(runtime) ? runtime : undefined,
    model: model === null || isAgentModelAlias(model) ? model : undefined,
    providerModel:
      providerModel === null || (typeof providerModel === 'string' && providerModel)
        ? providerModel
        : undefined,
    effort: effort === null || isAnyEffortLevel(effort) ? effort : undefined,
  });
  return saysSomething(target) ? target : null;
}

function saysSomething(target: RunAgentTarget): boolean {
  return Object.values(target).some((value) => value !== undefined);
}
