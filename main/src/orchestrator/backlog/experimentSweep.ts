import { TaskChangeError } from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { errorMessage } from '../../utils/errorMessage';
import { entityIdsCreatedByRun } from '../runEntityOwnership';
import { collectBelow } from './deletion';
import { findEntity } from './entityTable';

/** What belongs to one arm of an experiment. */
export interface ArmEntities {
  experimentId: string;
  /** Absent when the arm was never launched. */
  runId?: string | null;
  /** The arm's copy of the idea that the experiment was started with. */
  seedCloneId?: string | null;
  /** The same of tasks. */
  seedTaskCloneIds?: readonly string[];
}

/** Tries every entity, also after a failure. What carries the experiment's tag no more was promoted, and stays. */
export async function sweepArm(
  db: DatabaseLike,
  projectId: number,
  { experimentId, runId, seedCloneId, seedTaskCloneIds = [] }: ArmEntities,
  deleteEntity: (id: string) => Promise<void>,
): Promise<void> {
  const failures: unknown[] = [];
  const sweep = async (id: string) => {
    if (findEntity(db, projectId, id)?.row.experiment_id !== experimentId) return;
    const below = collectBelow(db, id);
    if (below.every(({ row }) => row.experiment_id === experimentId)) {
      await deleteEntity(id).catch((error: unknown) => failures.push(error));
    } else {
      for (const { row } of below) await sweep(row.id); // deleting the parent would take the promoted child along
    }
  };

  const created = runId
    ? (['epic', 'task', 'idea'] as const).flatMap((type) => entityIdsCreatedByRun(db, runId, type))
    : [];
  for (const id of [...created, ...(seedCloneId ? [seedCloneId] : []), ...seedTaskCloneIds]) await sweep(id);
  if (failures.length === 0) return;
  const reasons = failures.map(errorMessage);
  throw new TaskChangeError(
    'experiment_sweep_failed',
    `The experiment sweep failed; it can be repeated: ${reasons.join('; ')}`,
    { cause: failures[0] },
  );
}
