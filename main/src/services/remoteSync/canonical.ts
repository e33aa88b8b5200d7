/** By what the service and every computer find that they hold the same. */
import { createHash } from 'node:crypto';
import { byCodeUnit } from '../../../../shared/utils/byCodeUnit';
import { canonicalJsonStringify } from '../../../../shared/utils/canonicalJson';
import { Breaths } from '../../utils/workSlices';

export const canonicalJson = canonicalJsonStringify;

/** Most values of most passes have not changed, so identity is asked first. */
export function isSameValue(one: unknown, other: unknown): boolean {
  return one === other || canonicalJson(one) === canonicalJson(other);
}

export interface SyncedState {
  entityId: string;
  entityType: string;
  ref: string;
  fields: Record<string, unknown>;
}

/** Of the canonical text of them all, which is too long to be made at once. */
export async function projectionHash(entities: readonly SyncedState[]): Promise<string> {
  const hash = createHash('sha256');
  const breaths = new Breaths();
  let before = '[';
  for (const entity of entities.toSorted((one, other) => byCodeUnit(one.entityId, other.entityId))) {
    hash.update(before + canonicalJson(entity));
    before = ',';
    await breaths.take();
  }
  return hash.update(entities.length > 0 ? ']' : '[]').digest('hex');
}
