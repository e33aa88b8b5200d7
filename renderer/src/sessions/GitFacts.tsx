/*
 * Puts a session's git status into one line; counts of zero drop out, so 2 ahead, 0 behind and no
 * conflicts leave just "2 commits".
 */
import { counted } from '../components/words';
import { useGitStatus } from './gitStatus';

/** Where the session's branch stands: "2 commits, 1 behind main". */
export function GitFacts({ sessionId }: { sessionId: string }) {
  const status = useGitStatus(sessionId);
  if (!status) return null;
  const { ahead, behind, hasConflicts } = status;
  const facts = [
    hasConflicts && 'conflicts to settle',
    ahead > 0 && counted(ahead, 'commit'),
    behind > 0 && `${behind} behind main`,
  ].filter(Boolean);
  return <span className="dim wide-only">{facts.join(', ')}</span>;
}
