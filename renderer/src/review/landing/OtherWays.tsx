import { useState } from 'react';
import type { Session } from '../../../../shared/types/session';
import type { MarkCompleteResult } from '../../../../shared/types/sessionGit';
import { Button } from '../../components/basics/Button';
import { openEnvelope } from '../../data/answers';
import { mainProcess } from '../../data/mainProcess';
import { attempt, showToast } from '../../overlays/toastMessages';
import { dismissSession } from '../../sessions/sessionChanges';
import { hasOwnBranch } from '../session';
import { GitWords } from './GitWords';
import { counted, type Standing } from './readiness';

interface OtherWaysProps {
  session: Session;
  standing: Standing;
  message: string;
}

/** What can be done with the work without landing it. */
export function OtherWays({ session, standing, message }: OtherWaysProps) {
  const [refusedPush, setRefusedPush] = useState<string>();
  const { id: sessionId, worktreeName } = session;
  const { changes, target } = standing;
  const { sessionGit } = mainProcess;

  const commit = async () => {
    openEnvelope(await sessionGit.commit.mutate({ sessionId, commitMessage: message }));
    showToast({ text: `Committed ${counted(changes?.uncommitted.length ?? 0, 'file')}.` });
  };
  const push = async () => {
    setRefusedPush(undefined);
    const answer = await sessionGit.push.mutate({ sessionId });
    if (answer.success) showToast({ text: `The remote has ${worktreeName}.` });
    else setRefusedPush(answer.gitError?.output ?? answer.error);
  };
  const markComplete = async () => {
    const result = openEnvelope<MarkCompleteResult>(await sessionGit.markComplete.mutate({ sessionId }));
    showToast({ text: completionInWords(result, target) });
  };
  const whyNoCommit = () => {
    if (!changes?.uncommitted.length) return 'Everything is committed.';
    return message.trim() ? undefined : 'The commit needs a message.';
  };
  return (
    <>
      <Button look="bare" disabledBecause={whyNoCommit()} onClick={() => void attempt(commit)}>
        Commit only
      </Button>
      <Button look="bare" onClick={() => void attempt(push)}>
        Push the branch
      </Button>
      {hasOwnBranch(session) && (
        <>
          <Button look="bare" onClick={() => void attempt(markComplete)}>
            Mark complete
          </Button>
          <Button look="bare" onClick={() => dismissSession(session)}>
            Dismiss session
          </Button>
        </>
      )}
      {refusedPush && (
        <GitWords title="The remote did not take it. Your branch is as it was." words={refusedPush} />
      )}
    </>
  );
}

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
