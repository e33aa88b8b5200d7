/*
 * Builds the actions beside landing (commit, push, mark complete) from the session's standing, and
 * shows them as buttons that are also registered as actions. The message belongs to the caller and
 * is used only for the commit. Most failures go through attempt, but a refused push is kept in
 * state and shown below the buttons with git's words. Dismissing may first ask whether the
 * finished work counts.
 */
import { useState } from 'react';
import type { Session } from '../../../../shared/types/session';
import type { MarkCompleteResult } from '../../../../shared/types/sessionGit';
import { ActionButton } from '../../actions/ActionButton';
import type { Action } from '../../actions/action';
import { useActions } from '../../actions/keyboard';
import { Confirmation } from '../../components/asks/Confirmation';
import { Button } from '../../components/basics/Button';
import { counted } from '../../components/words';
import { mainProcess } from '../../data/mainProcess';
import { attempt, showToast } from '../../overlays/toastMessages';
import { dismissSession } from '../../sessions/sessionChanges';
import { readChangesAgain } from '../diff/changeQueries';
import { hasOwnBranch } from '../session';
import { GitWords } from './GitWords';
import { type RefusedPush, refusedPush } from './refusedPush';
import type { useStanding } from './useStanding';

interface OtherWaysProps {
  session: Session;
  standing: ReturnType<typeof useStanding>;
  message: string;
}

/** What can be done with the work besides landing it. */
export function OtherWays({ session, standing, message }: OtherWaysProps) {
  // Stays until the next push begins, so git's words can be read and copied meanwhile.
  const [refusal, setRefusal] = useState<RefusedPush>();
  const [isLeaving, leave] = useState(false);
  const { id: sessionId, worktreeName } = session;
  const { changes, target } = standing;
  // Is 0 as well while the changes are unread, which keeps the commit disabled until then.
  const uncommitted = changes?.uncommitted.length ?? 0;
  const { sessionGit } = mainProcess;

  const commit: Action = {
    id: 'review.commit',
    label: 'Commit only',
    // Having nothing to commit is said first, since a message would not help there. A message of
    // spaces counts as none.
    disabledBecause: () => {
      if (uncommitted === 0) return 'Everything is committed.';
      return message.trim() ? undefined : 'The commit needs a message.';
    },
    run: () =>
      attempt(async () => {
        await sessionGit.commit.mutate({ sessionId, commitMessage: message });
        showToast({ text: `Committed ${counted(uncommitted, 'file')}.` });
      }),
  };
  const push: Action = {
    id: 'review.push',
    label: 'Push the branch',
    run: async () => {
      // Takes the earlier refusal away, or it would still stand beside a push that went through.
      setRefusal(undefined);
      try {
        await sessionGit.push.mutate({ sessionId });
        showToast({ text: `The remote has ${worktreeName}.` });
      } catch (error) {
        setRefusal(refusedPush(error));
      }
    },
  };
  // The toast waits until the changes are read again, so the words and the buttons agree.
  const complete: Action = {
    id: 'review.complete',
    label: 'Mark complete',
    run: () =>
      attempt(async () => {
        const result = await sessionGit.markComplete.mutate({ sessionId });
        await readChangesAgain(session); // until then the page would offer it again
        showToast({ text: completionInWords(result, target) });
      }),
  };
  // After landing there is nothing left to offer for a commit. Marking complete goes away only
  // when the work has both landed and settled; landed but not settled leaves push and complete.
  const ways = standing.hasLanded ? [push] : [commit, push];
  if (hasOwnBranch(session) && !(standing.hasLanded && standing.isSettled)) ways.push(complete);
  // Registers the same list that is drawn below, so an action without a button cannot be run from
  // elsewhere.
  useActions(ways);

  // Dismissing asks first only if there is unstamped work, and the question then takes the
  // button's place.
  return (
    <>
      {ways.map((way) => (
        <ActionButton key={way.id} action={way} look="bare" />
      ))}
      {hasOwnBranch(session) && !isLeaving && (
        <Button
          look="bare"
          onClick={() => (standing.hasUnstampedWork ? leave(true) : dismissSession(session))}
        >
          Dismiss session
        </Button>
      )}
      {isLeaving && (
        <Confirmation
          question="Does the work of its workflow count?"
          confirm="Mark complete and dismiss"
          keep="Only dismiss"
          onConfirm={() =>
            void attempt(async () => {
              // Must come before dismissing: if it fails, the error skips the next line and the
              // session stays.
              await sessionGit.markComplete.mutate({ sessionId });
              dismissSession(session);
            })
          }
          onKeep={() => dismissSession(session)}
        >
          It has finished{!standing.commitCount && ' without code of its own'}. What it found stays in the
          inbox only if it counts.
        </Confirmation>
      )}
      {refusal && <GitWords {...refusal} />}
    </>
  );
}

/**
 * Tasks left open go before those that moved: with 2 left open and 3 moved, only the 2 are
 * mentioned. With 0 of both it is the bare sentence.
 */
function completionInWords(
  { laneTasksLeftOpen, tasksMovedToDone }: MarkCompleteResult,
  target: string,
): string {
  if (laneTasksLeftOpen) {
    return `Marked complete. ${counted(laneTasksLeftOpen, 'task')} of its sprint stay open until the branch is on ${target}.`;
  }
  return tasksMovedToDone
    ? `Marked complete, with ${counted(tasksMovedToDone, 'task')}.`
    : 'Marked complete.';
}
