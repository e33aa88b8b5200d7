/** Lets agents of a run go on elsewhere after the provider they worked at has run into a limit. */
import { z } from 'zod';
import { type AgentProvider, providerForRuntime } from '../../../../shared/agents';
import {
  parseRunAgentTargetOverrides,
  type RunAgentTarget,
  serializeRunAgentTargetOverrides,
} from '../../../../shared/types/runAgentTargets';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { readIfThere } from '../../database/olderSchema';
import { statement } from '../../database/statement';
import { withLock } from '../../utils/mutex';
import type { RunAgentTargetEntry } from '../agents/runAgents';
import type { SystemicPause } from '../gates/systemicPauseGateWiring';
import { selectRun } from '../workflowStore';

export interface SwitchRunAgentsDeps {
  db: DatabaseLike;
  isProviderEnabled: (provider: AgentProvider) => boolean;
  isProviderReady: (provider: AgentProvider) => Promise<boolean>;
  /** Where each agent of the run would start now. */
  listRunAgentTargets: (runId: string) => Pick<RunAgentTargetEntry, 'agentKey' | 'provider'>[];
  findPendingPause: (runId: string) => Promise<SystemicPause | null>;
  resolveItem: (pause: SystemicPause, resolution: string) => Promise<'resolved' | 'gone'>;
  logger?: LoggerLike;
}

export type ClearTargetsResult = { delivered: true } | { noOp: 'not_found' | 'not_programmatic' };

export type SwitchAgentsResult =
  | { delivered: true; agentKeys: string[] }
  | {
      noOp:
        | 'not_found'
        | 'not_programmatic'
        | 'no_pause'
        /** Only the supervisor has run into the limit, and it works nowhere else. */
        | 'supervisor_blocked'
        | 'provider_disabled'
        | 'provider_not_ready';
    };

const readTargets = statement<[runId: string], { json: string | null }>(
  'SELECT agent_target_overrides_json AS json FROM workflow_runs WHERE id = ?',
);
const writeTargets = statement<[json: string | null, runId: string]>(
  'UPDATE workflow_runs SET agent_target_overrides_json = ? WHERE id = ?',
);

/** Null where each agent starts as its settings say. */
export function readRunAgentTargets(db: DatabaseLike, runId: string): Record<string, RunAgentTarget> | null {
  return parseRunAgentTargetOverrides(readIfThere(() => readTargets(db).get(runId))?.json);
}

/** Sends the agents that the limit has stopped elsewhere, and lets them begin again there. */
export function switchRunAgents(
  { runId, target }: { runId: string; target: RunAgentTarget },
  deps: SwitchRunAgentsDeps,
): Promise<SwitchAgentsResult> {
  return inOrder(runId, async () => {
    const { db, isProviderEnabled, isProviderReady, logger } = deps;
    const refusal = refuse(db, runId);
    if (refusal) return refusal;
    const pause = await deps.findPendingPause(runId);
    if (!pause) return { noOp: 'no_pause' };
    const cause = pauseCause.parse(pause.payload ?? {});
    if (cause.origin === 'triage') return { noOp: 'supervisor_blocked' };
    const provider = target.runtime && providerForRuntime(target.runtime);
    if (provider && !isProviderEnabled(provider)) return { noOp: 'provider_disabled' };
    if (provider && !(await isProviderReady(provider))) return { noOp: 'provider_not_ready' };

    const agentKeys = blockedAgents(cause, deps.listRunAgentTargets(runId));
    const switched = Object.fromEntries(agentKeys.map((agentKey) => [agentKey, target]));
    const targets = { ...readRunAgentTargets(db, runId), ...switched };
    writeTargets(db).run(serializeRunAgentTargetOverrides(targets), runId);
    const resolution = describeSwitch(agentKeys, target);
    logger?.info('[switchRunAgents] agents of the run go on elsewhere', { runId, resolution });
    const answer = await deps.resolveItem(pause, resolution);
    return answer === 'resolved' ? { delivered: true, agentKeys } : { noOp: 'no_pause' };
  });
}

/** From its next start on, each agent works where its settings say. */
export function clearRunAgentTargets(
  { runId }: { runId: string },
  { db, logger }: Pick<SwitchRunAgentsDeps, 'db' | 'logger'>,
): Promise<ClearTargetsResult> {
  return inOrder(runId, async () => {
    const refusal = refuse(db, runId);
    if (refusal) return refusal;
    writeTargets(db).run(null, runId);
    logger?.info('[switchRunAgents] run agent targets cleared', { runId });
    return { delivered: true };
  });
}

const NAMED_AGENTS = 6;

export function describeSwitch(keys: readonly string[], target: RunAgentTarget): string {
  const { runtime = 'run runtime', effort } = target;
  const named = keys.slice(0, NAMED_AGENTS).join(', ');
  const others = keys.length > NAMED_AGENTS ? `, +${keys.length - NAMED_AGENTS} more` : '';
  const model = target.model ?? target.providerModel;
  return [
    `retry: switched ${keys.length} agent(s) (${named}${others}) → ${runtime}`,
    model && ` / ${model}`,
    effort && ` · effort ${effort}`,
  ]
    .filter(Boolean)
    .join('');
}

/** Two clicks in quick succession must not lose one another's agents. */
function inOrder<Result>(runId: string, work: () => Promise<Result>): Promise<Result> {
  return withLock(`run-agents-${runId}`, work);
}

function refuse(db: DatabaseLike, runId: string): { noOp: 'not_found' | 'not_programmatic' } | null {
  const run = selectRun(db, runId);
  if (!run) return { noOp: 'not_found' };
  return run.execution_model === 'programmatic' ? null : { noOp: 'not_programmatic' };
}

/** What an item in the inbox says about the limit. Older ones say less. */
const pauseCause = z.object({
  agentKeys: z.array(z.string()).catch([]),
  blockedProvider: z.string().optional().catch(undefined),
  origin: z.string().optional().catch(undefined),
});

/** A lane may hold agents of several providers, and only one of those has run into its limit. */
function blockedAgents(
  { agentKeys: named, blockedProvider }: z.infer<typeof pauseCause>,
  agents: readonly Pick<RunAgentTargetEntry, 'agentKey' | 'provider'>[],
): string[] {
  const atProvider = agents
    .filter(({ provider }) => !blockedProvider || provider === blockedProvider)
    .map(({ agentKey }) => agentKey);
  const blocked = named.filter((agentKey) => atProvider.includes(agentKey));
  return blocked.length > 0 ? blocked : named.length > 0 ? named : atProvider;
}
