/** The workflow as it stands takes part in the draw among its variants, at every level. */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { givenColumns } from '../../database/givenColumns';
import { statement } from '../../database/statement';
import { refusal } from './refusal';
import type { RotationStore } from './rotationStore';
import { checkWeight } from './variants';

export interface BaselineRotation {
  inRotation: boolean;
  weight: number;
}

const byId = statement<[id: string], { baseline_in_rotation: number; baseline_rotation_weight: number }>(
  'SELECT baseline_in_rotation, baseline_rotation_weight FROM workflows WHERE id = ?',
);

/**
 * Null means that there is no such workflow, which differs from one that is out of the draw;
 * SQLite keeps the flag as 0 or 1.
 */
export function selectBaselineRotation(db: DatabaseLike, workflowId: string): BaselineRotation | null {
  const row = byId(db).get(workflowId);
  return row ? { inRotation: row.baseline_in_rotation === 1, weight: row.baseline_rotation_weight } : null;
}

export function setBaselineRotation(
  db: DatabaseLike,
  rotations: RotationStore,
  workflowId: string,
  patch: Partial<BaselineRotation>,
): void {
  // The weight is checked before the database is touched, so a bad one such as 1.5 is refused even
  // for an unknown workflow.
  if (patch.weight !== undefined) checkWeight('setBaselineRotation', patch.weight);
  const { assignments, values } = givenColumns(['baseline_in_rotation', 'baseline_rotation_weight'], {
    baseline_in_rotation: patch.inRotation,
    baseline_rotation_weight: patch.weight,
  });
  // An empty patch ends here, without looking whether the workflow exists; the UPDATE below would
  // otherwise have an empty SET list.
  if (assignments.length === 0) return;
  db.transaction(() => {
    const update = db.prepare(`UPDATE workflows SET ${assignments.join(', ')} WHERE id = ?`);
    // SQLite counts matched rows even if their values stay the same, so zero means an unknown id.
    if (update.run(...values, workflowId).changes === 0) {
      throw refusal('setBaselineRotation', `workflow ${workflowId} not found`, 'not_found');
    }
    // Runs after the update and inside its transaction, so an error here takes the new values
    // back.
    rotations.reconcileRotationExperimentsForWorkflow(db, workflowId);
  })();
}
