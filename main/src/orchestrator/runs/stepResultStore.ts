import type { DatabaseLike } from '../../../../shared/types/seams';
import { readIfThere } from '../../database/olderSchema';
import { statement } from '../../database/statement';
import type { StepOutcome, StepReport } from '../programmatic';
import { classifyErrorPattern, unclassifiedErrorTags } from '../programmatic/systemicErrors';
import { emitSeamError } from '../telemetrySink';

/** How a step of a run ended, the last time it did. */
export interface StepResult {
  runId: string;
  stepId: string;
  phaseId: string | null;
  outcome: StepOutcome;
  /** 0 when the step was left out before it began. */
  attempts: number;
  summary: string | null;
  /** What went wrong, or why somebody wanted the step left out. */
  error: string | null;
}

export interface NewStepResult
  extends Pick<StepReport, 'stepId' | 'outcome' | 'attempts' | 'error' | 'deliberate'> {
  runId: string;
  phaseId?: string | null;
  summary?: string | null;
}

/** A run that goes on does not do these steps again. */
export const COMPLETED_OUTCOMES: ReadonlySet<StepOutcome> = new Set(['done', 'skipped']);

const write = statement<[StepResult]>(`
  INSERT OR REPLACE INTO step_results (run_id, step_id, phase_id, outcome, attempts, summary, error)
  VALUES (@runId, @stepId, @phaseId, @outcome, @attempts, @summary, @error)`);

const ofRun = statement<[runId: string], StepResult>(`
  SELECT run_id AS runId, step_id AS stepId, phase_id AS phaseId, outcome, attempts, summary, error
  FROM step_results WHERE run_id = ? ORDER BY rowid`);

const remove = statement<[runId: string, stepIdsJson: string]>(
  'DELETE FROM step_results WHERE run_id = ? AND step_id IN (SELECT value FROM json_each(?))',
);

/** What a run that we lead has behind it. An older database, which lacks the table, knows of nothing. */
export class StepResultStore {
  constructor(private readonly db: DatabaseLike) {}

  record({ deliberate, ...given }: NewStepResult): void {
    const result: StepResult = {
      ...given,
      phaseId: given.phaseId ?? null,
      summary: given.summary ?? null,
      error: given.error ?? null,
    };
    const isStored = readIfThere(() => write(this.db).run(result)) !== undefined;
    if (isStored && !deliberate) reportFailure(result);
  }

  /** In the order in which the steps ended. */
  listByRun(runId: string): StepResult[] {
    return readIfThere(() => ofRun(this.db).all(runId)) ?? [];
  }

  completedStepIds(runId: string): string[] {
    return this.listByRun(runId)
      .filter(({ outcome }) => COMPLETED_OUTCOMES.has(outcome))
      .map(({ stepId }) => stepId);
  }

  /** Answers how many there were. */
  deleteForSteps(runId: string, stepIds: readonly string[]): number {
    return readIfThere(() => remove(this.db).run(runId, JSON.stringify(stepIds)).changes) ?? 0;
  }
}

function reportFailure({ outcome, error }: StepResult): void {
  if (outcome !== 'failed' && !(outcome === 'skipped' && error)) return;
  const errorClass = classifyErrorPattern(error);
  const failure = new Error('A step of a run has failed');
  emitSeamError('programmatic-step-failed', failure, {
    errorClass,
    ...unclassifiedErrorTags(errorClass, error),
  });
}
