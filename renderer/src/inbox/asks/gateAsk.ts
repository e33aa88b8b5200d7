import type { GateVerdict, ReviewItem } from '../../../../shared/types/reviews';
import {
  GATE_RESOLUTION_MODIFIER_NO_FINDINGS,
  HUMAN_GATE_SOURCE_PREFIX,
  SYSTEMIC_PAUSE_SOURCE_PREFIX,
} from '../../../../shared/types/reviews';
import { parseTimestamp } from '../../../../shared/utils/timestamps';
import { APPROVE_PLAN_STEP_ID } from '../../../../shared/workflows/planGate';
import type { Ask, AskAnswer } from '../../asks/ask';
import { isAboutFailure, titleOf } from '../itemInWords';
import type { AskOrigin } from './origin';

/** What a person says to an item that holds up a run. */
export interface Settlement {
  outcome?: GateVerdict;
  resolution?: string;
  /** The run does this step again, and all after it. */
  backTo?: string;
  /** To each of several ideas or designs. */
  verdicts?: Record<string, 'approve' | 'deny'>;
}

/** Where what reviewers have found in a design is weighed. */
const DESIGN_GATE_SOURCE = `${HUMAN_GATE_SOURCE_PREFIX}approve-design`;

/** Where the epics and tasks of a plan are still drafts. */
const PLAN_GATE_SOURCE = `${HUMAN_GATE_SOURCE_PREFIX}${APPROVE_PLAN_STEP_ID}`;

interface GateAnswer extends AskAnswer {
  /** Without it, the notes are sent and the gate stays open. */
  settle?: (words?: string) => Settlement;
  sendsLoose?: boolean;
}

/** What the person has written beside the texts that the gate is about. */
export interface GateNotes {
  unsentCount: number;
  isRevising: boolean;
  send: () => Promise<unknown>;
  /** On texts that no agent revises by itself: they go along with the wish for changes. */
  loose?: { count: number; words: string; clear: () => void };
}

/** The ideas or designs that a gate asks about one by one. */
export function refsToJudge({ payload }: ReviewItem): string[] {
  const refs = payload?.ideaRefs ?? payload?.designRefs;
  return Array.isArray(refs) ? refs.filter((ref) => typeof ref === 'string') : [];
}

export function gateAsk(
  item: ReviewItem,
  origin: AskOrigin,
  settle: (item: ReviewItem, settlement: Settlement) => Promise<unknown>,
  notes?: GateNotes,
): Ask {
  const answers = withNotes(answersTo(item), notes);
  return {
    ...origin,
    id: item.id,
    question: titleOf(item),
    about: notes && aboutNotes(notes),
    isOfScreen: true,
    since: parseTimestamp(item.created_at).getTime(),
    answers,
    reply: async ({ numbers: [number = 1], words }) => {
      const answer = answers[number - 1];
      if (answer?.settle) {
        await settle(item, answer.settle(words));
        if (answer.sendsLoose) notes?.loose?.clear();
      } else if (answer) await notes?.send();
    },
  };
}

/** They say what should change, so they take the place of the answer that asks for it in one sentence. */
function withNotes(answers: GateAnswer[], notes: GateNotes | undefined): GateAnswer[] {
  const { unsentCount = 0, loose } = notes ?? {};
  const send = unsentCount > 0 ? sendNotes(unsentCount) : loose && sendLooseNotes(loose);
  if (!send) return answers;
  const place = answers.findIndex(({ label }) => label === ASK_FOR_CHANGES);
  return place < 0 ? [...answers, send] : answers.with(place, send);
}

const sendInWords = (count: number): string =>
  `Send ${count === 1 ? 'a note' : `${count} notes`}, ask for changes`;

const sendNotes = (count: number): GateAnswer => ({
  label: sendInWords(count),
  given: 'Notes sent',
  leavesOpen: true,
});

/** The steps before the gate are done again, and hear them. */
const sendLooseNotes = ({ count, words }: NonNullable<GateNotes['loose']>): GateAnswer => ({
  label: sendInWords(count),
  given: 'Asked for changes',
  settle: () => ({ outcome: 'revise', resolution: words }),
  sendsLoose: true,
});

function aboutNotes({ unsentCount, isRevising, loose }: GateNotes): string | undefined {
  if (isRevising) return 'The text is being changed as you asked';
  if (unsentCount > 0 && loose) return 'Your notes on the other texts can go after them';
  const count = unsentCount || loose?.count;
  return count ? `Other answers leave ${count === 1 ? 'it' : 'them'} unsent` : undefined;
}

function whatRejectingDoes({ source }: ReviewItem): string | undefined {
  if (source === PLAN_GATE_SOURCE) return 'Stops the run and deletes its drafts';
  return source?.startsWith(HUMAN_GATE_SOURCE_PREFIX) ? 'Stops the run' : undefined;
}

const ASK_FOR_CHANGES = 'Ask for changes';

function answersTo(item: ReviewItem): GateAnswer[] {
  const refs = refsToJudge(item);
  if (refs.length > 0) {
    const toAll = (verdict: 'approve' | 'deny') => () => ({
      verdicts: Object.fromEntries(refs.map((ref) => [ref, verdict])),
    });
    return [
      { label: 'Approve all', given: 'Approved', settle: toAll('approve') },
      { label: 'Turn all down', given: 'Turned down', settle: toAll('deny') },
    ];
  }
  if (item.source?.startsWith(SYSTEMIC_PAUSE_SOURCE_PREFIX)) {
    return [
      { label: 'Try again now', given: 'Trying again', settle: () => ({ outcome: 'approve' }) },
      { label: 'Stop waiting', given: 'Stopped', settle: () => ({ outcome: 'reject' }) },
    ];
  }
  if (item.kind !== 'decision') {
    return [
      { label: 'Let it go on', given: 'Goes on', settle: () => ({ resolution: 'triaged:' }) },
      {
        label: 'Let it go on, with a note',
        given: 'Goes on',
        words: 'open',
        settle: (words) => ({ resolution: `triaged:${words ?? ''}` }),
      },
    ];
  }
  if (isAboutFailure(item)) {
    return [
      { label: 'Try again', given: 'Trying again', settle: () => ({ outcome: 'revise' }) },
      {
        label: 'Try again, with a note',
        given: 'Trying again',
        words: 'open',
        settle: (words) => ({ outcome: 'revise', resolution: words }),
      },
      { label: 'Go on without it', given: 'Goes on without it', settle: () => ({ outcome: 'approve' }) },
      { label: 'End the run', given: 'Run ended', settle: () => ({ outcome: 'reject' }) },
    ];
  }
  const backTo = item.payload?.failedTasksAt;
  return [
    { label: 'Approve', given: 'Approved', settle: () => ({ outcome: 'approve' }) },
    typeof backTo === 'string'
      ? { label: 'Try the failed tasks again', given: 'Trying again', settle: () => ({ backTo }) }
      : {
          label: ASK_FOR_CHANGES,
          given: 'Asked for changes',
          words: 'open',
          settle: (words) => ({ outcome: 'revise', resolution: words }),
        },
    {
      label: 'Reject',
      given: 'Rejected',
      about: whatRejectingDoes(item),
      settle: () => ({ outcome: 'reject' }),
    },
    ...(item.source === DESIGN_GATE_SOURCE
      ? [
          {
            label: 'Approve, leave the findings out',
            given: 'Approved',
            // With an outcome beside it, this would be a mere note.
            settle: () => ({ resolution: `approve[${GATE_RESOLUTION_MODIFIER_NO_FINDINGS}]` }),
          },
        ]
      : []),
  ];
}
