import type { RunTurn } from '../../../main/src/orchestrator/runs/runTurns';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import { AWAITING_VERIFY_STEP, type SprintLane } from '../../../shared/types/sprintBatch';
import type { FanOutInnerStep } from '../../../shared/types/workflows';
import type { LaneState } from '../components/board/Lane';

/** Where a task is on its way through its steps. */
export function laneState(
  { status, currentStepId, attempts }: Pick<SprintLane, 'status' | 'currentStepId' | 'attempts'>,
  chain: readonly FanOutInnerStep[],
): LaneState {
  const isBeingLookedAt = currentStepId === AWAITING_VERIFY_STEP;
  const step = isBeingLookedAt
    ? chain.length - 1
    : Math.max(
        0,
        chain.findIndex(({ id }) => id === currentStepId),
      );
  switch (status) {
    case 'queued':
      return { kind: 'queued' };
    case 'integrated':
      return { kind: 'merged' };
    case 'blocked':
    case 'failed':
      return { kind: status, step };
    case 'running':
      return {
        kind: isBeingLookedAt ? 'checking' : attempts > 1 && step === 0 ? 'sentBack' : 'working',
        step,
      };
  }
}

/** Who works on it, or what it waits for. */
export function aboutLane(
  { status, attempts, blockedByRefs }: Pick<SprintLane, 'status' | 'attempts' | 'blockedByRefs'>,
  turns: readonly RunTurn[],
): string {
  const round = attempts > 1 ? `, round ${attempts}` : '';
  if (status === 'blocked' || (status === 'queued' && blockedByRefs.length > 0)) {
    return `after ${blockedByRefs.join(', ')}`;
  }
  const agent = turns.at(-1)?.provider;
  return agent ? `${AGENT_PROVIDER_LABELS[agent]}${round}` : '';
}
