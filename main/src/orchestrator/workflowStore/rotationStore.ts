/** Experiments that compare the variants of a workflow as launches draw them. */

import type { TuningLevel } from '../../../../shared/tuning';
import type { DatabaseLike } from '../../../../shared/types/seams';

/**
 * Every write that changes which variants can be drawn reports it in its own transaction, so that no experiment
 * describes variants that are no longer in it. A level is null for workflows without levels.
 */
export interface RotationStore {
  reconcileRotationExperiment(db: DatabaseLike, workflowId: string, level: TuningLevel | null): void;
  /** Of every level. */
  reconcileRotationExperimentsForWorkflow(db: DatabaseLike, workflowId: string): void;
  getRunningRotationExperiment(
    db: DatabaseLike,
    workflowId: string,
    level: TuningLevel | null,
  ): { id: string } | null;
  /** The experiment that a run of the drawn arm counts for, now; null when there is none any more. */
  revalidateRotationAttribution(
    db: DatabaseLike,
    workflowId: string,
    level: TuningLevel | null,
    rotationExperimentId: string,
    /** A variant's id, or `BASELINE_VARIANT_SENTINEL`. */
    pickedArm: string,
  ): string | null;
}

/** For a program without experiments. */
export const NO_ROTATIONS: RotationStore = {
  reconcileRotationExperiment: () => {},
  reconcileRotationExperimentsForWorkflow: () => {},
  getRunningRotationExperiment: () => null,
  revalidateRotationAttribution: () => null,
};
