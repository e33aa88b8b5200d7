/*
 * Draws nothing: it turns the state of a design session into a question among the asks and
 * withdraws it when it no longer applies. The prototype, the spec draft and the comments are read
 * here, and the answer goes either to the approval or to sending the comments. The sheet finds the
 * same question again through designAskId.
 */
import { useMemo } from 'react';
import type { Session } from '../../../shared/types/session';
import type { Ask } from '../asks/ask';
import { useAskSource } from '../asks/useAsks';
import { mainProcess } from '../data/mainProcess';
import { isBusy } from '../sessions/railGroups';
import {
  type DesignComment,
  sendComments,
  unsentOf,
  useDesignComments,
  useDesignDraft,
  usePrototype,
} from './designData';
import { PROTOTYPE_TAB } from './place';

/** Once the agent rests and its page and spec fit together, the person decides whether this is the design. */
export function DesignAsks({ session }: { session: Session }) {
  const { data: prototype } = usePrototype(session);
  const { data: draft } = useDesignDraft(session);
  const told = useDesignComments(session, prototype);
  // A draft still loading, or none at all, fails the first test, so no question appears before
  // there is something to approve.
  const isWaiting = draft?.fresh === true && !draft.approved && !isBusy(session);
  useAskSource(
    `design:${session.id}`,
    useMemo(
      () => (isWaiting ? [designAsk(session, draft, unsentOf(told))] : []),
      [session, draft, isWaiting, told],
    ),
  );
  return null;
}

export const designAskId = (sessionId: string): string => `design:${sessionId}`;

function designAsk(
  { id: sessionId, name, lastActivity }: Session,
  { draftRevision, ideaVersion }: { draftRevision: number; ideaVersion: number },
  unsent: readonly DesignComment[],
): Ask {
  // The revision is part of the id, so a changed draft is a new question: revision 3 of session s1
  // gives design:s1:3.
  return {
    id: `${designAskId(sessionId)}:${draftRevision}`,
    place: { view: 'session', item: sessionId },
    tab: PROTOTYPE_TAB,
    title: name,
    asker: 'Design',
    question: 'Is this the design?',
    about: 'Approving writes it into the idea.',
    since: Date.parse(lastActivity),
    isOfScreen: true,
    answers: [
      { label: 'Approve it', given: 'Approved' },
      ...(unsent.length > 0
        ? [{ label: sendLabel(unsent.length), given: 'Comments sent', leavesOpen: true }]
        : []),
    ],
    // Numbers count the answers from 1, so approval must stay first in the list. The revision and
    // idea version sent along are those the question was built from.
    reply: ({ numbers: [number] }) =>
      number === 1
        ? mainProcess.design.approve.mutate({ sessionId, draftRevision, expectedIdeaVersion: ideaVersion })
        : sendComments(unsent),
  };
}

export const sendLabel = (count: number): string =>
  count === 1 ? 'Send a comment' : `Send ${count} comments`;
