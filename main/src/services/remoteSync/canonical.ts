/** By what the service and every computer find that they hold the same. */
import { createHash } from 'node:crypto';
import { byCodeUnit } from '../../../../shared/utils/byCodeUnit';
import { canonicalJsonStringify } from '../../../../shared/utils/canonicalJson';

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

export function projectionHash(entities: readonly SyncedState[]): string {
  const sorted = entities.toSorted((one, other) => byCodeUnit(one.entityId, other.entityId));
  return createHash('sha256').update(canonicalJson(sorted)).digest('hex');
}
