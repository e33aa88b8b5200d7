/** Ending leftover processes and deleting worktrees: what a person selects, confirms and hears of. */
import type { ProcessType, WorktreeTag } from './systemSnapshot';

export type ReapSelection =
  /** Exactly these. */
  | { kind: 'row'; pids?: number[]; worktreePaths?: string[] }
  /** A worktree, with the processes that work in it. */
  | { kind: 'card'; worktreePath: string }
  | { kind: 'kill-all-of-type'; processType: ProcessType }
  /** Everything that a crash has left behind, and the worktrees that nobody works in. */
  | { kind: 'reap-all-stale' };

export interface WorktreeReapTarget {
  kind: 'worktree';
  path: string;
  branch: string | null;
  tag: WorktreeTag;
  sessionId: string | null;
  runId: string | null;
  /** Null, like the next three, when nobody knows. */
  reclaimableBytes: number | null;
  dirty: boolean | null;
  dirtyFileCount: number | null;
  /** Commits that the main branch lacks. */
  aheadOfMain: number | null;
}

export interface ProcessReapTarget {
  kind: 'process';
  pid: number;
  processType: ProcessType;
  bucket: 'owned' | 'suspected' | 'orphan';
  command: string;
  worktreePath: string | null;
  sessionId: string | null;
  runId: string | null;
  /** False where it only looks like one of ours. */
  taggedAsHalvoran: boolean;
  descendantPidCount: number;
}

export type ReapTarget = WorktreeReapTarget | ProcessReapTarget;

/** What a confirmation shows, and what is then done. */
export interface ReapManifest {
  id: string;
  kind: ReapSelection['kind'];
  /** Milliseconds since the epoch, like `builtAt`. */
  snapshotGeneratedAt: number;
  builtAt: number;
  /** Worktrees first. */
  targets: ReapTarget[];
  reclaimableBytes: number;
  unmeasuredTargetCount: number;
  dirtyFileCount: number;
  dirtyCountUnknownTargetCount: number;
  aheadOfMainCount: number;
  descendantPidCount: number;
  alsoDeleteBranch: boolean;
}

export type ReapResult = { targetId: string } & (
  | { kind: 'killed' | 'pruned' }
  | { kind: 'survived'; survivorPids: number[] }
  | { kind: 'failed'; error: string }
);

/** Manifests can be carried out for this long. */
export const REAP_MANIFEST_TTL_MS = 60_000;

export function reapTargetKey(target: ReapTarget): string {
  return target.kind === 'worktree' ? `worktree:${target.path}` : `process:${target.pid}`;
}
