/*
 * Creates runs and reads them back, and fills in the details of their launch. A run is inserted
 * first with what is settled at creation; `writeRunLaunch` then adds where it works and on what,
 * and `writeCurrentStep` moves its position as it goes. Two column lists drive both the SQL and
 * the types of the first two writes, so a column added to a list reaches the statement and the
 * callers together.
 */
import type { DatabaseLike } from '../../../../shared/types/seams';
import type { WorkflowRunRow } from '../../../../shared/types/workflowRows';
import { statement } from '../../database/statement';

const byId = statement<[id: string], WorkflowRunRow>('SELECT * FROM workflow_runs WHERE id = ?');

export function selectRun(db: DatabaseLike, runId: string): WorkflowRunRow | null {
  return byId(db).get(runId) ?? null;
}

/**
 * An inner join, so a run whose workflow row is missing gives no name either.
 */
const workflowOf = statement<[runId: string], { name: string }>(`
  SELECT workflows.name FROM workflow_runs JOIN workflows ON workflows.id = workflow_runs.workflow_id
  WHERE workflow_runs.id = ?`);

/** The name of the workflow that the run follows. Undefined when the run is gone. */
export function selectRunWorkflowName(db: DatabaseLike, runId: string): string | undefined {
  return workflowOf(db).get(runId)?.name;
}

/** Everything that is settled when a run is created. The rest belongs to whoever launches it. */
export const CREATION_COLUMNS = [
  'id',
  'workflow_id',
  'project_id',
  'permission_mode_snapshot',
  'substrate',
  'agent_provider',
  'agent_runtime',
  'execution_model',
  'model',
  'eval_enabled',
  'verify_enabled',
  'verify_type',
  'verify_chain',
  'session_id',
  'spec_hash',
  'experiment_id',
  'experiment_arm',
  'variant_id',
  'variant_label',
  'rotation_experiment_id',
  'tuning_level',
  'runtime_mix',
] as const satisfies readonly (keyof WorkflowRunRow)[];

/**
 * No field is optional here: a caller has to name each creation column, if only with null.
 */
export type NewRun = Pick<WorkflowRunRow, (typeof CREATION_COLUMNS)[number]>;

const insert = statement<(string | number | null)[]>(`
  INSERT INTO workflow_runs (${CREATION_COLUMNS.join(', ')})
  VALUES (${CREATION_COLUMNS.map(() => '?').join(', ')})`);

/** The run is "queued". */
export function insertRun(db: DatabaseLike, run: NewRun): void {
  // Walks the same list that wrote the column names and placeholders, so each value lands in its
  // own column.
  insert(db).run(...CREATION_COLUMNS.map((column) => run[column]));
}

/** Where a new run works, and on what. */
const LAUNCH_COLUMNS = [
  'worktree_path',
  'branch_name',
  'base_sha',
  'steps_snapshot_json',
  'task_id',
  'batch_id',
  'seed_idea_id',
  'seed_idea_ids',
  'seed_finding_ids',
  'seed_prompt',
] as const satisfies readonly (keyof WorkflowRunRow)[];

export type RunLaunch = Partial<Pick<WorkflowRunRow, (typeof LAUNCH_COLUMNS)[number]>>;

/**
 * COALESCE takes the new value unless it is null, so a launch can set or replace a column but
 * cannot clear one. With a stored branch 'a', null leaves 'a' and 'b' replaces it.
 */
const launch = statement<[RunLaunch & { id: string }]>(`
  UPDATE workflow_runs
  SET ${LAUNCH_COLUMNS.map((column) => `${column} = COALESCE(@${column}, ${column})`).join(', ')}
  WHERE id = @id`);

/** What is not given stays as it is. */
export function writeRunLaunch(db: DatabaseLike, runId: string, given: RunLaunch): void {
  // The statement names every launch column, and a named parameter must be present when it runs.
  // Nulls therefore fill the gaps first, the given fields overwrite them, and the id goes last.
  const nothing = Object.fromEntries(LAUNCH_COLUMNS.map((column) => [column, null])) as RunLaunch;
  launch(db).run({ ...nothing, ...given, id: runId });
}

const stepAt = statement<[stepId: string, runId: string]>(
  'UPDATE workflow_runs SET current_step_id = ? WHERE id = ?',
);

/**
 * An unknown run id matches no row and passes without an error.
 */
export function writeCurrentStep(db: DatabaseLike, runId: string, stepId: string): void {
  stepAt(db).run(stepId, runId);
}
