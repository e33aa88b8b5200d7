import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import {
  SOLUTION_THOROUGHNESS_LEVELS,
  type SolutionThoroughness,
} from '../../../../shared/utils/thoroughness';
import { statement } from '../../database/statement';
import { errorMessage } from '../../utils/errorMessage';

const levelOf = statement<[projectId: number], { level: string | null }>(
  'SELECT solution_thoroughness AS level FROM projects WHERE id = ?',
);

/** Null when nobody has said how finished the project's solutions have to be. */
export function readSolutionThoroughness(db: DatabaseLike, projectId: number): SolutionThoroughness | null {
  try {
    const stored = levelOf(db).get(projectId)?.level;
    return SOLUTION_THOROUGHNESS_LEVELS.find((level) => level === stored) ?? null;
  } catch {
    return null; // an older database has no such column
  }
}

const stampLevel = statement<[level: SolutionThoroughness, projectId: number]>(
  'UPDATE projects SET solution_thoroughness = ?, updated_at = CURRENT_TIMESTAMP WHERE id = ?',
);

/** A level that stands already is no change, and tells nobody. A gate that was answered never fails over it. */
export function stampSolutionThoroughness(
  { db, emitProjectUpdated, logger }: StampDeps,
  { projectId, level }: { projectId: number; level: SolutionThoroughness },
): void {
  try {
    if (readSolutionThoroughness(db, projectId) === level) return;
    stampLevel(db).run(level, projectId);
    emitProjectUpdated?.(projectId);
  } catch (error) {
    const context = { projectId, level, error: errorMessage(error) };
    logger?.warn('[projectSettings] the solution thoroughness could not be stored', context);
  }
}

interface StampDeps {
  db: DatabaseLike;
  emitProjectUpdated?: (projectId: number) => unknown;
  logger?: LoggerLike;
}
