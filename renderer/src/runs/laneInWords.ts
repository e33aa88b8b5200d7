import type { RunTurn } from '../../../main/src/orchestrator/runs/runTurns';
import { reasonInWords } from '../../../shared/agents/failures';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import { AWAITING_VERIFY_STEP, type SprintLane } from '../../../shared/types/sprintBatch';
import type { FanOutInnerStep } from '../../../shared/types/workflows';
import { keyInWords } from '../agents/groups';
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

export const nameOfStep = ({ id, name }: FanOutInnerStep): string => name ?? keyInWords(id);

interface LaneTurn {
  turn: RunTurn;
  state: 'done' | 'atWork' | 'sentBack' | 'failed';
  /** What came of it, in a line. */
  saying: string;
}

/** One line for each time that an agent worked on a task. */
export function laneTurns(
  turns: readonly RunTurn[],
  status: SprintLane['status'],
  chain: readonly FanOutInnerStep[],
): LaneTurn[] {
  const placeOf = (turn: RunTurn) => chain.findIndex(({ id }) => id === turn.stepId);
  return turns.map((turn, index) => {
    const next = turns[index + 1];
    const isSentBack = next !== undefined && placeOf(next) < placeOf(turn);
    const isAtWork = !next && !turn.endedAt && status === 'running';
    const hasFailed = !next && status === 'failed';
    const state = isSentBack ? 'sentBack' : isAtWork ? 'atWork' : hasFailed ? 'failed' : 'done';
    const text = reasonInWords(turn.text);
    return { turn, state, saying: isSentBack ? remarkIn(text) : firstSentence(text) };
  });
}

/** Verdicts are for us, and say no more than the marks. */
const VERDICT = /^(?:VERDICT|REVIEW): ?[A-Z]+\b.*$/gm;

const plain = (line: string): string => line.replace(/[*`]/g, '').replace(/^[#>\s-]+/, '');

const firstSentence = (text: string): string => plain(text.replace(VERDICT, '').trim().split('\n')[0] ?? '');

/** The first thing that a reviewer wants mended. */
function remarkIn(text: string): string {
  const remark = /^\s*[-*] +(.+)$/m.exec(text)?.[1];
  return remark ? plain(remark) : firstSentence(text);
}

/** The list in which a task says when it is done, as Markdown. */
export function acceptanceOf(body: string | null | undefined): string | undefined {
  const [, list] =
    /^\W*(?:acceptance criteria|done when)\W*\n+((?:\s*(?:[-*]|\d+\.) .*\n?)+)/im.exec(body ?? '') ?? [];
  return list?.trim();
}
