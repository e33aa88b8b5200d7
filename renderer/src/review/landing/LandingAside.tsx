/*
 * Gathers what is known of a session's standing, its commit message and its landing record, and
 * turns them into the landing panel and its shortcut. The same message also serves the commit in
 * OtherWays and the proposal in PullRequestDialog. Landing itself runs in land, which is awaited
 * here, and its outcome is read from the shared landings record. A session without a branch of its
 * own gets only the message and the other ways.
 */
import { useState } from 'react';
import type { Session } from '../../../../shared/types/session';
import type { Action } from '../../actions/action';
import { useActions } from '../../actions/keyboard';
import { TextArea } from '../../components/basics/Field';
import { LandingPanel, type LandingState } from '../../components/diff/LandingPanel';
import { timeOfDay } from '../../components/time';
import { useRecord } from '../../data/store';
import { useDraft } from '../../data/useDraft';
import { hasOwnBranch } from '../session';
import { type Landing, land, landings } from './landings';
import { OtherWays } from './OtherWays';
import { PullRequestDialog } from './PullRequestDialog';
import { checksBeforeLanding, obstacleToLanding, suggestedMessage } from './readiness';
import { useStanding } from './useStanding';

/** Beside the diff: what stands before the main branch, and the ways there. */
export function LandingAside({ session }: { session: Session }) {
  const standing = useStanding(session);
  const { target, changes, subjects, commitCount = 0 } = standing;
  const landing = useRecord(landings, session.id);
  const [keepsCommits, keepCommits] = useState(false);
  const [isPullRequestOpen, openPullRequest] = useState(false);
  const suggestion = suggestedMessage(session.name, subjects);
  const [message, writeMessage] = useMessage(session.id, suggestion);

  // Counts as none until the changes have been read.
  const hasUncommittedFiles = (changes?.uncommitted.length ?? 0) > 0;
  // One commit that nobody has reworded lands as it is, with all that its message says.
  const keepsThem = keepsCommits || (commitCount === 1 && !hasUncommittedFiles && message === suggestion);
  // The last argument is false only if the commits are kept and no file is uncommitted, that is,
  // when no new commit needs the message.
  const obstacle = obstacleToLanding(standing, message, !keepsThem || hasUncommittedFiles);
  const landNow: Action = {
    id: 'review.land',
    label: `Land on ${target}`,
    keys: 'mod+shift+l',
    // Worked out anew with each render, and the same obstacle is what the panel shows as its
    // reason.
    disabledBecause: () => obstacle,
    run: async () => {
      await land(session, { target, message, hasUncommittedFiles, keepsCommits: keepsThem });
      // Reads the record afresh, since the landing of this render is from before the wait. Only a
      // landing that succeeded drops the message; after any other outcome the person's words stay.
      if (landings.get(session.id)?.kind === 'landed') writeMessage(undefined);
    },
  };
  const isLandable = hasOwnBranch(session);
  // The hook is called in either case, as React needs the same hooks in each render; an empty list
  // binds nothing.
  useActions(isLandable ? [landNow] : []);

  const others = <OtherWays session={session} standing={standing} message={message} />;
  if (!isLandable) {
    return (
      <section>
        <h2 className="h4">It works in the project itself</h2>
        <TextArea
          label="Commit message"
          rows={4}
          value={message}
          onChange={({ currentTarget }) => writeMessage(currentTarget.value)}
        />
        <div className="others">{others}</div>
      </section>
    );
  }
  // Uncommitted files count as one more commit, so two commits and some loose files make 3. The
  // switch shows the person's own choice, not keepsThem. For the pull request an unknown commit
  // count passes as having commits, so the dialog does not call it empty too early.
  return (
    <>
      <LandingPanel
        checks={checksBeforeLanding(standing)}
        state={stateOf(landing, standing.hasLanded, obstacle)}
        target={target}
        commitCount={commitCount + (hasUncommittedFiles ? 1 : 0)}
        hasUncommittedFiles={hasUncommittedFiles}
        keepsCommits={keepsCommits}
        onKeepCommits={keepCommits}
        message={message}
        onWriteMessage={writeMessage}
        onLand={() => void landNow.run()}
        onOpenPullRequest={() => openPullRequest(true)}
      >
        {others}
      </LandingPanel>
      <PullRequestDialog
        session={session}
        target={target}
        message={message}
        uncommittedCount={changes?.uncommitted.length ?? 0}
        hasCommits={standing.commitCount !== 0}
        isOpen={isPullRequestOpen}
        onClose={() => openPullRequest(false)}
      />
    </>
  );
}

/**
 * What the standing says goes before the record: work that has landed shows as landed even without
 * a record, then without a time. A landing under way comes next, and hides any obstacle. Records
 * of other kinds decide nothing here.
 */
function stateOf(
  landing: Landing | undefined,
  hasLanded: boolean,
  obstacle: string | undefined,
): LandingState {
  if (hasLanded) {
    return { kind: 'landed', at: landing?.kind === 'landed' ? timeOfDay(landing.at) : undefined };
  }
  if (landing?.kind === 'landing') return landing;
  return obstacle ? { kind: 'blocked', because: obstacle } : { kind: 'ready' };
}

/** Follows the commits until the person words it; then it is theirs, even if it is empty for a while. */
function useMessage(sessionId: string, suggestion: string) {
  // An empty draft alone cannot tell a message nobody has worded from one that was just cleared,
  // so isCleared holds the difference. Writing '' shows an empty field, and writing undefined
  // brings the suggestion back. The flag lives only as long as this component, so after it is
  // mounted again an empty draft shows the suggestion.
  const [draft, writeDraft] = useDraft(`landing:${sessionId}`);
  const [isCleared, setCleared] = useState(false);
  const write = (message: string | undefined) => {
    writeDraft(message ?? '');
    setCleared(message === '');
  };
  return [draft || (isCleared ? '' : suggestion), write] as const;
}
