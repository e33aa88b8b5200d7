/** Which tasks may go into a sprint, and for what reason one may not. */
import { STAGE_POSITIONS } from '../../../../shared/types/backlog';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { readIfThere } from '../../database/olderSchema';
import { hasColumn, hasTable } from '../../database/shape';
import { statement } from '../../database/statement';
import { LIVE_SEEDS } from '../backlog/experimentSandbox';
import { hasLiveRunSql } from '../backlog/liveRuns';

const SEEDS_AN_EXPERIMENT = `task.id IN (SELECT seed.original_task_id FROM ${LIVE_SEEDS})`;
const IS_HUMAN = `task.executor = 'human'`;

/**
 * Builds a finder for tasks of one project that meet an SQL condition, which may use the aliases
 * task and stage. The condition is a function of the database because its text can depend on which
 * tables and columns exist. The inner join drops a task whose stage is not in board_stages.
 */
function tasksWith(condition: (db: DatabaseLike) => string) {
  const find = statement<[{ projectId: number; ids: string }], { id: string }>(
    (db) => `
      SELECT task.id FROM tasks task JOIN board_stages stage ON stage.id = task.stage_id
      WHERE task.project_id = @projectId AND task.id IN (SELECT value FROM json_each(@ids))
        AND ${condition(db)}`,
  );
  /** Undefined when the database is too old to tell. */
  return (db: DatabaseLike, projectId: number, taskIds: readonly string[]): string[] | undefined => {
    const given = [...new Set(taskIds)];
    // The ids travel as one JSON parameter, so the SQL text stays the same however many there are.
    const rows = readIfThere(() => find(db).all({ projectId, ids: JSON.stringify(given) }));
    const found = rows && new Set(rows.map(({ id }) => id));
    // The query promises no order, so the caller's is restored here: given b, a, b with both
    // found, the answer is b, a. An undefined result passes through and stays distinct from an
    // empty one.
    return found && given.filter((id) => found.has(id));
  };
}

// An experiment's own copies may go into the sprint of their arm; whoever launches another one keeps them out.
const eligible = tasksWith((db) => {
  // Naming an absent table or column would fail the whole statement in SQLite, so the optional
  // clauses are left out and the remaining rules still apply.
  const hasExperiments = hasTable(db, 'experiments') && hasTable(db, 'experiment_seed_tasks');
  return `
    task.approved_at IS NOT NULL AND task.archived_at IS NULL
    AND stage.position >= ${STAGE_POSITIONS.readyForDevelopment} AND stage.is_terminal = 0
    AND NOT ${hasLiveRunSql(db, 'task.id')}
    ${hasColumn(db, 'tasks', 'executor') ? `AND NOT ${IS_HUMAN}` : ''}
    ${hasExperiments ? `AND NOT ${SEEDS_AN_EXPERIMENT}` : ''}`;
});

/** In the given order, each task once. */
export function filterEligibleTaskIds(
  db: DatabaseLike,
  projectId: number,
  taskIds: readonly string[],
): string[] {
  // When the database cannot tell, every given task counts as eligible, whereas the finders below
  // then answer with none.
  return eligible(db, projectId, taskIds) ?? [...new Set(taskIds)];
}

const tagged = tasksWith(() => 'task.experiment_id IS NOT NULL');
const seeding = tasksWith(() => SEEDS_AN_EXPERIMENT);
/**
 * The same condition that eligible negates.
 */
const running = tasksWith((db) => hasLiveRunSql(db, 'task.id'));
const human = tasksWith(() => IS_HUMAN);

/**
 * SprintLaneStore passes itself here, since it has both fields.
 */
export interface TaskScope {
  db: DatabaseLike;
  logger: LoggerLike;
}

export function findExperimentTagged(
  { db, logger }: TaskScope,
  projectId: number,
  taskIds: readonly string[],
) {
  return tagged(db, projectId, taskIds) ?? skipped(logger, 'experiment-tag scope skipped (pre-049 schema)');
}

export function findLiveExperimentSeeds(
  { db, logger }: TaskScope,
  projectId: number,
  taskIds: readonly string[],
) {
  const reason = 'live-experiment-seed scope skipped (pre-049/051 schema)';
  return seeding(db, projectId, taskIds) ?? skipped(logger, reason);
}

export function findActiveRuns({ db }: TaskScope, projectId: number, taskIds: readonly string[]): string[] {
  return running(db, projectId, taskIds) ?? [];
}

export function findHumanTasks({ db, logger }: TaskScope, projectId: number, taskIds: readonly string[]) {
  return human(db, projectId, taskIds) ?? skipped(logger, 'human-task scope skipped (pre-137 schema)');
}

/**
 * An empty list can mean that nothing was found or that the question could not be asked; the debug
 * line tells the two apart.
 */
function skipped(logger: LoggerLike, reason: string): string[] {
  logger.debug(`[SprintLaneStore] ${reason}`);
  return [];
}
