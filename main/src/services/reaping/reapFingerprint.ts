import { worktreePathKey } from '../worktreeRegistry';
import type { ReapProcess, ReapSnapshot, SelectedTargets } from './reapSelection';

/** `ps` tells ages in whole seconds, some time after it was asked. */
export const REAP_START_TIME_TOLERANCE_SECONDS = 2;

export interface FingerprintEntry {
  id: string;
  key: string;
  /** Whole seconds since the epoch; null when unknown. */
  startTime: number | null;
  isProcess: boolean;
}

/** By what a target is known again. Needs only the snapshot. */
export function reapIdentityFingerprint(
  { worktrees, processes }: SelectedTargets,
  { generatedAt }: Pick<ReapSnapshot, 'generatedAt'>,
): FingerprintEntry[] {
  const entries = [
    ...worktrees.map(({ path, tag, branch, sessionId, runId }) => {
      const place = worktreePathKey(path);
      const key = JSON.stringify([place, tag, branch, sessionId, runId]);
      return { id: `worktree:${place}`, key, startTime: null, isProcess: false };
    }),
    ...processes.map((one) => ({
      id: `process:${one.pid}`,
      key: processKey(one),
      startTime: one.etimeSeconds === null ? null : Math.round(generatedAt / 1000 - one.etimeSeconds),
      isProcess: true,
    })),
  ];
  return [...new Map(entries.map((entry) => [entry.id, entry])).values()].sort((a, b) =>
    a.id < b.id ? -1 : 1,
  );
}

export function reapFingerprintsMatch(
  a: readonly FingerprintEntry[],
  b: readonly FingerprintEntry[],
): boolean {
  return a.length === b.length && a.every((entry, index) => isSame(entry, b[index]!));
}

/** The number of a process is used again; a newer process has another start. */
function isSame(a: FingerprintEntry, b: FingerprintEntry): boolean {
  if (a.id !== b.id || a.key !== b.key) return false;
  if (!a.isProcess) return true;
  if (a.startTime === null || b.startTime === null) return false;
  return Math.abs(a.startTime - b.startTime) <= REAP_START_TIME_TOLERANCE_SECONDS;
}

/** A list in a list: ids may hold whatever would part them. */
function processKey(one: ReapProcess): string {
  const { pid, ppid, bucket, processType, command, worktreePath, owner } = one;
  return JSON.stringify([
    ...[pid, ppid, bucket, processType, command],
    worktreePath === null ? null : worktreePathKey(worktreePath),
    owner && Object.entries(owner).sort(),
    one.bucket === 'orphan' ? one.instanceId : null,
  ]);
}
