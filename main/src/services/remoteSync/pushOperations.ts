/** What was done here and the service does not know. */
import { type PushedField, type PushOp, SYNC_LIMITS } from '../../../../shared/types/remoteSyncWire';
import { isSameValue } from './canonical';
import { compareHlc, formatHlc, type HlcClock, hlcFromIso, parseHlc } from './hlc';
import { type Dependency, type EntityProjection, normalizeDependsOn, SYNCED_FIELDS } from './projection';
import type { SyncEntityState } from './store';

export interface EditTimes {
  clock: HlcClock;
  deviceId: string;
  /** How far the service's clock is ahead of this computer's. */
  aheadMs: number;
}

/** An edit that is noticed only now keeps its time, as long as that comes after what it has replaced. */
export function editTime(
  { updatedAt }: Pick<EntityProjection, 'updatedAt'>,
  replaced: string | null,
  { clock, deviceId, aheadMs }: EditTimes,
): string {
  const next = clock.next();
  const written = parseHlc(hlcFromIso(updatedAt, deviceId) ?? '');
  if (!written) return next;
  const fromRow = formatHlc({ ...written, ms: written.ms + aheadMs });
  const isInBetween = compareHlc(fromRow, next) < 0 && (!replaced || compareHlc(fromRow, replaced) > 0);
  return isInBetween ? fromRow : next;
}

/** Null when nothing differs. Notes the time of each edit in `state`, so that sending it again does not renew it. */
export function opFor(
  local: EntityProjection,
  state: SyncEntityState | null,
  times: EditTimes,
): PushOp | null {
  const { entityType, entityId, ref } = local;
  const fields: Record<string, PushedField> = {};
  for (const field of SYNCED_FIELDS[entityType]) {
    const value = local.fields[field];
    const base = state?.base[field];
    if (base && isSameValue(base.value, value)) {
      delete state?.dirty[field];
      continue;
    }
    const known = state?.dirty[field];
    const hlc =
      known && isSameValue(known.value, value) ? known.hlc : editTime(local, base?.hlc || null, times);
    if (state) state.dirty[field] = { value, hlc };
    fields[field] = { value, baseV: base?.v ?? 0, hlc };
  }
  if (Object.keys(fields).length === 0) return null;
  return { entityType, entityId, kind: 'upsert', fields, ...(!state && { ref }) };
}

/** A task goes on waiting for one whose deletion nobody else knows of: that may be taken back. */
export function withHeldDependencies(
  local: EntityProjection,
  { base }: SyncEntityState,
  leaving: ReadonlySet<string>,
): EntityProjection {
  const agreed = normalizeDependsOn(base['depends_on']?.value) ?? [];
  const held = agreed.filter(({ id }) => leaving.has(id));
  if (held.length === 0) return local;
  const standing = local.fields['depends_on'] as Dependency[];
  const dependsOn = normalizeDependsOn([...standing, ...held]);
  return { ...local, fields: { ...local.fields, depends_on: dependsOn } };
}

/** Whether the service takes it at all. */
export function isSendable(op: PushOp): boolean {
  return op.kind === 'delete' || sizeOf(op.fields) <= SYNC_LIMITS.maxEntityFieldsBytes;
}

/** In their order, each part as large as one request may be. */
export function* inBatches(ops: readonly PushOp[]): Iterable<PushOp[]> {
  const room = SYNC_LIMITS.maxPushBytes - 1_000; // for what stands around the operations
  let batch: PushOp[] = [];
  let size = 0;
  for (const op of ops) {
    const more = sizeOf(op) + 1;
    if (batch.length > 0 && (batch.length === SYNC_LIMITS.maxOpsPerPush || size + more > room)) {
      yield batch;
      [batch, size] = [[], 0];
    }
    batch.push(op);
    size += more;
  }
  if (batch.length > 0) yield batch;
}

function sizeOf(value: unknown): number {
  return Buffer.byteLength(JSON.stringify(value));
}
