import type { RunPhaseState } from '../../../main/src/orchestrator/runs/phaseState';
import type { RunStatus } from '../../../shared/workflows/runStateMachine';
import { keyInWords } from '../agents/groups';
import type { MarkKind } from '../components/basics/Mark';

export type StepState = RunPhaseState['stepStates'][number];

interface InWords {
  mark: MarkKind;
  words: string;
}

const STATUSES: Record<RunStatus, InWords> = {
  queued: { mark: 'wait', words: 'Begins soon' },
  starting: { mark: 'run', words: 'Begins' },
  running: { mark: 'run', words: 'At work' },
  awaiting_review: { mark: 'idle', words: 'Rests' },
  awaiting_input: { mark: 'ask', words: 'Has a question' },
  paused: { mark: 'pause', words: 'Paused' },
  stuck: { mark: 'pause', words: 'Makes no headway' },
  completed: { mark: 'done', words: 'Done' },
  failed: { mark: 'fail', words: 'Failed' },
  canceled: { mark: 'idle', words: 'Canceled' },
};

const OUTCOMES: Record<string, string> = {
  merged: 'Landed',
  pr_open: 'Pull request open',
  completed: 'Done',
  dismissed: 'Dismissed',
  canceled: 'Canceled',
  interrupted: 'Interrupted',
};

/** How it stands with a run, or what has become of it. */
export function runInWords(run: { status: RunStatus; outcome: string | null }, isAsking: boolean): InWords {
  if (isAsking) return { mark: 'ask', words: 'Waits for you' };
  const { mark, words } = STATUSES[run.status];
  return { mark, words: (run.outcome && OUTCOMES[run.outcome]) || words };
}

/** In a sentence. The words of the main process are those of its log. */
export function whyStuck(reason: string | null): string {
  if (reason === 'orphan_pty') return 'It waits for an answer that no agent would hear any more.';
  if (reason === 'self_deadlock') return 'Its agent waits for several answers at once.';
  return 'Its agent has stopped and asks for nothing.';
}

/** For one whose session is gone: its branch is named after what the run was about. */
export const nameOfRun = ({ branch_name }: { branch_name: string | null }, otherwise = 'A run'): string =>
  branch_name ? keyInWords(branch_name) : otherwise;

/** Its agents are at it. */
export const isRunAtWork = ({ status }: { status: RunStatus }): boolean =>
  status === 'starting' || status === 'running';

/** The same for a run that rests, whose status does not say whether anything is left to do in it. */
export function restInWords(state: RunPhaseState): InWords {
  if (isRejected(state)) return { mark: 'idle', words: 'Rejected' };
  return isWalked(state) ? STATUSES.completed : STATUSES.awaiting_review;
}

/** Nothing is left to do in it, though it may still rest. */
export const isWalked = ({ stepStates }: RunPhaseState): boolean =>
  stepStates.every(({ status }) => status !== 'pending' && status !== 'running');

/** A person has rejected it at one of its gates. What would have come after that is not done. */
export const isRejected = ({ stepStates }: RunPhaseState): boolean =>
  stepStates.some(({ status }) => status === 'rejected');

/** Without a person, nothing more happens in it. */
export const isAtEnd = (state: RunPhaseState): boolean => isWalked(state) || isRejected(state);

const STEP_MARKS: Record<StepState['status'], InWords> = {
  pending: { mark: 'wait', words: 'To come' },
  running: { mark: 'run', words: 'At work' },
  done: { mark: 'done', words: 'Done' },
  skipped: { mark: 'idle', words: 'Left out' },
  failed: { mark: 'fail', words: 'Failed' },
  rejected: { mark: 'fail', words: 'Rejected' },
  canceled: { mark: 'idle', words: 'Canceled' },
};

export const stepInWords = ({ status }: Pick<StepState, 'status'>): InWords => STEP_MARKS[status];
