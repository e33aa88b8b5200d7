/*
 * Keeps guidance and a skip mark for the steps of a run, one row per run and step, and translates
 * between those rows and `StepDirective`.
 */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';

/**
 * A second save replaces both columns: one without guidance wipes the guidance stored before.
 */
const save = statement<[runId: string, stepId: string, guidance: string | null, isSkipped: number]>(`
  INSERT INTO run_step_directives (run_id, step_id, guidance, is_skipped) VALUES (?, ?, ?, ?)
  ON CONFLICT (run_id, step_id) DO UPDATE SET guidance = excluded.guidance, is_skipped = excluded.is_skipped`);

const ofRun = statement<[runId: string], { stepId: string; guidance: string | null; isSkipped: number }>(
  'SELECT step_id AS stepId, guidance, is_skipped AS isSkipped FROM run_step_directives WHERE run_id = ?',
);

const forget = statement<[runId: string]>('DELETE FROM run_step_directives WHERE run_id = ?');

/** What a person has said about one step of a run. */
export interface StepDirective {
  guidance?: string;
  isSkipped: boolean;
}

export function saveStepDirective(
  db: DatabaseLike,
  runId: string,
  stepId: string,
  { guidance, isSkipped }: StepDirective,
): void {
  save(db).run(runId, stepId, guidance ?? null, isSkipped ? 1 : 0);
}

/**
 * The query names no order, so callers must not rely on one. A run without directives gives an
 * empty list.
 */
export function listStepDirectives(db: DatabaseLike, runId: string): ({ stepId: string } & StepDirective)[] {
  return ofRun(db)
    .all(runId)
    .map(({ stepId, guidance, isSkipped }) => ({
      stepId,
      guidance: guidance ?? undefined,
      isSkipped: isSkipped === 1,
    }));
}

/**
 * Takes the directives of all steps at once; a run without any is no error.
 */
export function forgetStepDirectives(db: DatabaseLike, runId: string): void {
  forget(db).run(runId);
}
