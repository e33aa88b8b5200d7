import type { GateVerdict, ReviewItem } from '../../../../shared/types/reviews';
import {
  GATE_RESOLUTION_MODIFIER_NO_FINDINGS,
  HUMAN_GATE_SOURCE_PREFIX,
  SYSTEMIC_PAUSE_SOURCE_PREFIX,
} from '../../../../shared/types/reviews';
import { parseTimestamp } from '../../../../shared/utils/timestamps';
import type { Ask, AskAnswer } from '../../asks/ask';
import { titleOf } from '../itemInWords';
import type { AskOrigin } from './origin';

/** What a person says to an item that holds up a run. */
export interface Settlement {
  outcome?: GateVerdict;
  resolution?: string;
  /** To each of several ideas or designs. */
  verdicts?: Record<string, 'approve' | 'deny'>;
}

/** Where what reviewers have found in a design is weighed. */
const DESIGN_GATE_SOURCE = `${HUMAN_GATE_SOURCE_PREFIX}approve-design`;

interface GateAnswer extends AskAnswer {
  settle: (words?: string) => Settlement;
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
): Ask {
  const answers = answersTo(item);
  return {
    ...origin,
    id: item.id,
    question: titleOf(item),
    isOfScreen: true,
    since: parseTimestamp(item.created_at).getTime(),
    answers,
    reply: async ({ numbers: [number = 1], words }) => {
      const answer = answers[number - 1];
      if (answer) await settle(item, answer.settle(words));
    },
  };
}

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
  return [
    { label: 'Approve', given: 'Approved', settle: () => ({ outcome: 'approve' }) },
    {
      label: 'Ask for changes',
      given: 'Asked for changes',
      words: 'open',
      settle: (words) => ({ outcome: 'revise', resolution: words }),
    },
    { label: 'Reject', given: 'Rejected', settle: () => ({ outcome: 'reject' }) },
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
