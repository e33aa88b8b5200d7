/**
 * Keeps the two arms of an experiment, and the board, apart. What a run of an arm creates carries the experiment and
 * the arm until the experiment is decided.
 */
import { type BacklogEntityType, TaskChangeError } from '../../../../shared/types/backlog';
import type { ExperimentArm } from '../../../../shared/types/experiments';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { readIfThere } from '../../database/olderSchema';
import { statement } from '../../database/statement';
import type { EntityRow } from './entityTable';

export interface ExperimentTag {
  experiment_id: string | null;
  experiment_arm: ExperimentArm | null;
}

const NO_EXPERIMENT: ExperimentTag = { experiment_id: null, experiment_arm: null };

const tagOf = statement<[runId: string], { id: string | null; arm: string | null }>(
  'SELECT experiment_id AS id, experiment_arm AS arm FROM workflow_runs WHERE id = ?',
);

export function experimentTagOfRun(db: DatabaseLike, runId: string | null): ExperimentTag {
  const run = runId ? readIfThere(() => tagOf(db).get(runId)) : null;
  if (!run?.id) return NO_EXPERIMENT;
  return { experiment_id: run.id, experiment_arm: run.arm === 'A' || run.arm === 'B' ? run.arm : null };
}

type Tagged = Pick<EntityRow, 'id' | 'experiment_id' | 'experiment_arm'>;

/** Whether both are of the same arm. What has no arm belongs to nobody. */
export function isOfSameArm(run: ExperimentTag, entity: Tagged): boolean {
  return (
    run.experiment_id === entity.experiment_id &&
    run.experiment_arm !== null &&
    run.experiment_arm === entity.experiment_arm
  );
}

/** A run may change only what belongs to its own arm; a run outside experiments only what belongs to none. */
export function guardSandbox(
  db: DatabaseLike,
  runId: string | null | undefined,
  type: BacklogEntityType,
  entity: Tagged,
): void {
  if (!runId) return;
  const run = experimentTagOfRun(db, runId);
  const isOutside = run.experiment_id === null && !entity.experiment_id; // an older database has no such column
  if (isOutside || isOfSameArm(run, entity)) return;
  throw new TaskChangeError(
    'experiment_sandboxed',
    `${type} ${entity.id} is outside the experiment arm of run ${runId}`,
  );
}

/** Seed tasks of experiments that are not decided yet. */
export const LIVE_SEEDS = `
  experiment_seed_tasks seed JOIN experiments ON experiments.id = seed.experiment_id
    AND experiments.status NOT IN ('decided', 'abandoned', 'superseded')`;

const liveSeed = statement<[taskId: string]>(
  `SELECT 1 FROM ${LIVE_SEEDS} WHERE seed.original_task_id = ? LIMIT 1`,
);

/** Whether copies of the task are worked on in an experiment. The task itself has no run meanwhile. */
export function isLiveExperimentSeed(db: DatabaseLike, taskId: string): boolean {
  return readIfThere(() => liveSeed(db).get(taskId)) !== undefined;
}
