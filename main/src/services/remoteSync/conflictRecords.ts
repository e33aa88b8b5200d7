/** What this computer itself finds in conflict. Computers that find the same thing make the same record of it. */
import { createHash } from 'node:crypto';
import type { BacklogEntityType } from '../../../../shared/types/backlog';
import type { ConflictKind, ConflictPayload, ConflictRecord } from '../../../../shared/types/remoteSyncWire';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { byCodeUnit } from '../../../../shared/utils/byCodeUnit';
import { compareHlc } from './hlc';
import { putClientConflict, type SyncEntityState } from './store';

export function clientConflictId(
  kind: ConflictKind,
  entityId: string,
  involvedIds: readonly string[],
  winningHlc: string,
): string {
  const involved = involvedIds.toSorted(byCodeUnit).join(',');
  return createHash('sha256').update([kind, entityId, involved, winningHlc].join('|')).digest('hex');
}

const NO_SIDE = { value: null, device: null, hlc: null };

export class ConflictFiler {
  constructor(private readonly deps: { db: DatabaseLike; deviceId: string; now: () => number }) {}

  /** Deleted on one computer while another one had edited it. `title` stands in for one that was not edited. */
  fileLostValues(
    state: SyncEntityState,
    lost: Record<string, { value: unknown; hlc: string }>,
    title: unknown,
  ): void {
    const stamps = Object.values(lost).map(({ hlc }) => hlc);
    if (stamps.length === 0) return;
    const newest = stamps.reduce((one, other) => (compareHlc(one, other) >= 0 ? one : other));
    const values = Object.fromEntries(Object.entries(lost).map(([field, { value }]) => [field, value]));
    this.file(state, 'delete_vs_edit', [], newest, {
      entityTitle: typeof title === 'string' ? title : null,
      other: { value: { title, ...values }, device: null, hlc: newest },
    });
  }

  /** Deleted on another computer while it still has children here. */
  fileOrphans(
    state: SyncEntityState,
    children: readonly { id: string; ref: string; type: BacklogEntityType }[],
    title: unknown,
  ): void {
    if (children.length === 0) return;
    const ids = children.map(({ id }) => id);
    const entityTitle = typeof title === 'string' ? title : null;
    this.file(state, 'orphaned', ids, '', { entityTitle, extra: { children } });
  }

  /** Answers the record's id. */
  fileDependencyEdge(
    state: SyncEntityState,
    dependsOnId: string,
    winningHlc: string,
    kept?: { taskId: string; dependsOnId: string },
  ): string {
    const taskId = state.entityId;
    const keptEdge = kept && { taskId: kept.taskId, dependsOnId: kept.dependsOnId };
    return this.file(state, 'dependency_edge', [taskId, dependsOnId], winningHlc, {
      field: 'depends_on',
      current: { value: null, device: this.deps.deviceId, hlc: null },
      other: { value: { id: dependsOnId }, device: null, hlc: winningHlc },
      extra: { removedEdge: { taskId, dependsOnId }, ...(keptEdge && { keptEdge }) },
    });
  }

  private file(
    { entityId, ref, projectId }: SyncEntityState,
    kind: ConflictKind,
    involvedIds: readonly string[],
    winningHlc: string,
    payload: Partial<ConflictPayload>,
  ): string {
    const { db, now } = this.deps;
    const id = clientConflictId(kind, entityId, involvedIds, winningHlc);
    const empty = { entityTitle: null, field: null, current: NO_SIDE, other: NO_SIDE, extra: null };
    const times = { createdAt: now(), resolvedAt: null, resolution: null };
    // The service knows the project by another id, and numbers the record.
    const record: ConflictRecord = {
      ...{ id, projectId: '', entityId, entityRef: ref, kind, seq: 0 },
      ...empty,
      ...payload,
      ...times,
    };
    putClientConflict(db, projectId, record);
    return id;
  }
}
