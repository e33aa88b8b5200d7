import { createHash, randomUUID } from 'node:crypto';
import type { GitStatus } from '../../../../shared/types/gitDiff';
import type {
  ProcessReapTarget,
  ReapManifest,
  ReapSelection,
  ReapTarget,
  WorktreeReapTarget,
} from '../../../../shared/types/reaping';
import { collectDescendantPids, type PidPpidRow } from '../../utils/processes/processTable';
import type { ReapProcess, ReapSnapshot, ReapWorktree, SelectedTargets } from './reapSelection';

export type WorktreeGit = Pick<WorktreeReapTarget, 'dirty' | 'dirtyFileCount' | 'aheadOfMain'>;

export interface ReapManifestDeps {
  /** A size that is measured after this call, or null when that fails. */
  measureFresh: (path: string) => Promise<number | null>;
  /** What is known of the session's worktree without asking git. */
  peekGitStatus: (sessionId: string) => GitStatus | null;
  probeWorktreeGit?: (path: string) => Promise<WorktreeGit | null>;
  listProcesses: () => Promise<PidPpidRow[]>;
  now?: () => number;
}

const UNKNOWN: WorktreeGit = { dirty: null, dirtyFileCount: null, aheadOfMain: null };

/** Names exactly what a person is asked to confirm, with what they would lose. */
export async function buildReapManifest(
  kind: ReapSelection['kind'],
  selected: SelectedTargets,
  snapshot: ReapSnapshot,
  deps: ReapManifestDeps,
  alsoDeleteBranch = false,
): Promise<ReapManifest> {
  const table = selected.processes.length > 0 ? await deps.listProcesses() : [];
  // Longer paths first: a worktree cannot go while another lies in it.
  const innerFirst = [...selected.worktrees].sort((a, b) => b.path.length - a.path.length);
  const worktrees = await Promise.all(innerFirst.map((tree) => describeWorktree(tree, deps)));
  const processes = selected.processes.map((one) => describeProcess(one, table));
  const targets = [...worktrees, ...processes];
  return {
    id: manifestId(kind, targets, snapshot.generatedAt, alsoDeleteBranch),
    kind,
    snapshotGeneratedAt: snapshot.generatedAt,
    builtAt: (deps.now ?? Date.now)(),
    targets,
    reclaimableBytes: sum(worktrees, ({ reclaimableBytes }) => reclaimableBytes),
    unmeasuredTargetCount: worktrees.filter(({ reclaimableBytes }) => reclaimableBytes === null).length,
    dirtyFileCount: sum(worktrees, ({ dirtyFileCount }) => dirtyFileCount),
    dirtyCountUnknownTargetCount: worktrees.filter(({ dirtyFileCount }) => dirtyFileCount === null).length,
    aheadOfMainCount: sum(worktrees, ({ aheadOfMain }) => aheadOfMain),
    descendantPidCount: sum(processes, ({ descendantPidCount }) => descendantPidCount),
    alsoDeleteBranch,
  };
}

/**
 * Covers all that the confirmation shows, so that one id never stands for two texts. The same selection gets a new
 * one each time: each confirmation counts once.
 */
export function manifestId(
  kind: ReapSelection['kind'],
  targets: readonly ReapTarget[],
  snapshotGeneratedAt: number,
  alsoDeleteBranch: boolean,
): string {
  const canonical = targets.map((target) => JSON.stringify(target, Object.keys(target).sort())).sort();
  const content = JSON.stringify({ kind, canonical, snapshotGeneratedAt, alsoDeleteBranch });
  return `reap_${createHash('sha256').update(content).update(randomUUID()).digest('hex').slice(0, 24)}`;
}

async function describeWorktree(
  { path, branch, tag, sessionId, runId }: ReapWorktree,
  { measureFresh, probeWorktreeGit, peekGitStatus }: ReapManifestDeps,
): Promise<WorktreeReapTarget> {
  const [reclaimableBytes, probed] = await Promise.all([measureFresh(path), probeWorktreeGit?.(path)]);
  const git = probed ?? fromStatus(sessionId ? peekGitStatus(sessionId) : null);
  return { kind: 'worktree', path, branch, tag, sessionId, runId, reclaimableBytes, ...git };
}

function fromStatus(status: GitStatus | null): WorktreeGit {
  if (!status) return UNKNOWN;
  const { hasUncommittedChanges, hasUntrackedFiles, filesChanged = 0, ahead } = status;
  return {
    dirty: hasUncommittedChanges || hasUntrackedFiles || filesChanged > 0,
    dirtyFileCount: hasUntrackedFiles ? null : filesChanged, // which leaves out the untracked ones
    aheadOfMain: ahead,
  };
}

function describeProcess(
  { pid, processType, bucket, command, worktreePath, owner }: ReapProcess,
  table: readonly PidPpidRow[],
): ProcessReapTarget {
  return {
    ...{ kind: 'process', pid, processType, bucket, command, worktreePath },
    ...ownerIds(owner),
    taggedAsHalvoran: bucket !== 'suspected',
    descendantPidCount: collectDescendantPids(pid, table).length,
  };
}

function ownerIds(owner: ReapProcess['owner']): { sessionId: string | null; runId: string | null } {
  if (owner?.kind === 'run-shell') return { sessionId: null, runId: owner.runId };
  if (owner?.kind !== 'cli') return { sessionId: null, runId: null };
  // The agents of a run have its id for both.
  const isRun = owner.panelId === owner.sessionId;
  return { sessionId: isRun ? null : owner.sessionId, runId: isRun ? owner.sessionId : null };
}

function sum<Item>(items: readonly Item[], figureOf: (item: Item) => number | null): number {
  return items.reduce((total, item) => total + (figureOf(item) ?? 0), 0);
}
