import { GUARDED_MODELS } from '../agents';

/** Whether an account can use a model that can be withdrawn. Until something is known, it is tried. */
export interface ModelAvailabilityEntry {
  concreteId: string;
  status: 'unknown' | 'available' | 'unavailable';
  /** Only while it is unavailable. */
  reason: string | null;
  /** Milliseconds since the epoch; null while nothing is known. */
  checkedAt: number | null;
}

/** By concrete id. Models that are not in it are always there. */
export type ModelAvailabilitySnapshot = Record<string, ModelAvailabilityEntry>;

/** How every start of the program begins. */
export function nothingKnownOfModels(): ModelAvailabilitySnapshot {
  return Object.fromEntries(
    GUARDED_MODELS.map(({ concreteId }) => [
      concreteId,
      { concreteId, status: 'unknown', reason: null, checkedAt: null },
    ]),
  );
}
