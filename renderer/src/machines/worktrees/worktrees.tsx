/*
 * Lists the worktrees of the open project's snapshot with their owner, their size and what can be
 * done about them. Worktrees reads the snapshot and draws a Row for each; Row looks up the session
 * and either links to it or falls back to the words for the tag. Rows keep no state of their own,
 * so the effect of a button shows once a new snapshot or session arrives.
 */
import type { SystemSnapshot, WorktreeTag } from '../../../../shared/types/systemSnapshot';
import { Button } from '../../components/basics/Button';
import { inBytes, nameInPath } from '../../components/words';
import { mainProcess } from '../../data/mainProcess';
import { goTo } from '../../frame/journey';
import { attempt } from '../../overlays/toastMessages';
import { useCurrentProject } from '../../projects/projects';
import { dismissSession } from '../../sessions/sessionChanges';
import { useSession } from '../../sessions/sessionStore';
import type { MachinesSection } from '../sections';
import { useSystemSnapshot } from '../useSystemSnapshot';

type Worktree = SystemSnapshot['worktrees'][number];

/** Every worktree of the open project, whose it is, and how much room it takes. */
export const worktrees: MachinesSection = {
  id: 'worktrees',
  Section: () => {
    const project = useCurrentProject();
    return project ? <Worktrees projectId={project.id} /> : null;
  },
};

function Worktrees({ projectId }: { projectId: number }) {
  const { data } = useSystemSnapshot(projectId);
  // Loading looks the same as having no worktrees: the section is absent, without a placeholder.
  if (!data || data.worktrees.length === 0) return null;
  const { diskSizing } = data.capabilities;
  return (
    <section aria-label="Worktrees">
      <h2 className="h4">Worktrees</h2>
      {!diskSizing.supported && <p className="dim">{diskSizing.reason}</p>}
      <table className="tbl">
        <thead>
          <tr>
            <th>Folder</th>
            <th>Whose it is</th>
            <th className="num">Size</th>
            <td />
          </tr>
        </thead>
        <tbody>
          {data.worktrees.map((worktree) => (
            <Row key={worktree.path} projectId={projectId} worktree={worktree} />
          ))}
        </tbody>
      </table>
    </section>
  );
}

/**
 * Typed as a Record over the tag, so a new tag does not compile until it has words here.
 */
const OWNERS: Record<WorktreeTag, string> = {
  'project-checkout': 'Your own files',
  'session-owned': 'A session',
  'run-owned': 'A workflow',
  'other-project': 'Another project',
  'sibling-owned': 'Another Halvoran',
  'unknown-owner': 'Perhaps another Halvoran, which could not be asked',
  'made-elsewhere': 'Made outside Halvoran',
  orphaned: 'Nobody',
};

function Row({ projectId, worktree }: { projectId: number; worktree: Worktree }) {
  const { path, tag, sessionId, usage } = worktree;
  // A hook cannot be skipped, so it is called for rows without a session too, with undefined in
  // place of null.
  const session = useSession(sessionId ?? undefined);
  // A session with isMainRepo or inPlace set gets neither the link nor the dismiss button, and its
  // row shows the words for the tag. Both values are const, which lets TypeScript narrow session
  // wherever isOwn is tested.
  const isOwn = session && !session.isMainRepo && !session.inPlace;
  // Any status but "measured" shows the dots; "unsupported" also hides the button to measure
  // again.
  return (
    <tr title={path}>
      <td>{nameInPath(path)}</td>
      <td>
        {isOwn ? (
          <button
            type="button"
            className="line-link"
            onClick={() => goTo({ view: 'session', item: session.id })}
          >
            {session.name}
          </button>
        ) : (
          <span className="dim">{OWNERS[tag]}</span>
        )}
      </td>
      <td className="num">
        {usage.status === 'measured' ? inBytes(usage.bytes) : <span className="dim">…</span>}
      </td>
      <td className="num">
        {usage.status !== 'unsupported' && (
          <Button
            look="bare"
            isSmall
            onClick={() =>
              void attempt(() => mainProcess.worktreeMonitor.requestFresh.mutate({ projectId, path }))
            }
          >
            Measure again
          </Button>
        )}
        {isOwn && (
          <Button look="bare" isSmall onClick={() => dismissSession(session)}>
            Dismiss session
          </Button>
        )}
      </td>
    </tr>
  );
}
