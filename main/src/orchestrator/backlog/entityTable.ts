/** The three tables of the backlog, as one. A column that a type lacks is absent from its rows. */
import {
  BACKLOG_ENTITY_TYPES,
  type BacklogCategory,
  type BacklogEntityType,
  type BacklogPriority,
  type IdeaScope,
  type TaskExecutor,
} from '../../../../shared/types/backlog';
import type { ExperimentArm } from '../../../../shared/types/experiments';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { columnsOf } from '../../database/shape';
import { statement } from '../../database/statement';

/**
 * These names are put into the SQL text as they are, since a table name cannot be a bound
 * parameter. They have to stay constants.
 */
export const ENTITY_TABLE: Record<BacklogEntityType, string> = {
  idea: 'ideas',
  epic: 'epics',
  task: 'tasks',
};

export interface EntityRow {
  id: string;
  project_id: number;
  ref: string;
  title: string;
  summary: string | null;
  body: string | null;
  priority: BacklogPriority;
  category: BacklogCategory;
  repo: string | null;
  board_id: string;
  stage_id: string;
  version: number;
  created_at: string;
  updated_at: string;
  archived_at: string | null;
  experiment_id: string | null;
  experiment_arm: ExperimentArm | null;
  /** The run that a fault is put down to, for statistics. */
  caused_by_run_id: string | null;
  sort_order: number | null;

  /**
   * From here on the columns belong to some types only, which is why they are optional: a missing
   * key means that the type or the database has no such column, while null is a stored value.
   */
  scope?: IdeaScope | null;
  /** JSON. */
  attachments?: string | null;
  decomposed_at?: string | null;

  originating_idea_id?: string | null;
  approved_at?: string | null;

  parent_epic_id?: string | null;
  /** Where the task returns to when its runs end without a merge. */
  entry_stage_id?: string | null;
  /** Runs from before this moment say nothing about the task any more. */
  reopened_at?: string | null;
  executor?: TaskExecutor;
}

type Column = keyof EntityRow;

/**
 * The compiler checks that each name is a key of EntityRow, but not that each key is listed. A new
 * column that is left out here and in OWN_COLUMNS would still be read by SELECT * and never be
 * written.
 */
const COMMON_COLUMNS = [
  'id',
  'project_id',
  'ref',
  'title',
  'summary',
  'body',
  'priority',
  'category',
  'repo',
  'board_id',
  'stage_id',
  'version',
  'created_at',
  'updated_at',
  'archived_at',
  'experiment_id',
  'experiment_arm',
  'caused_by_run_id',
  'sort_order',
] as const satisfies Column[];

const OWN_COLUMNS = {
  idea: ['scope', 'attachments', 'decomposed_at'],
  epic: ['originating_idea_id', 'approved_at'],
  task: ['parent_epic_id', 'originating_idea_id', 'entry_stage_id', 'approved_at', 'reopened_at', 'executor'],
} as const satisfies Record<BacklogEntityType, Column[]>;

/**
 * Answers from the lists above and not from a database, so it is also true for a column that an
 * older database lacks.
 */
export function hasEntityColumn(type: BacklogEntityType, column: Column): boolean {
  return [...COMMON_COLUMNS, ...OWN_COLUMNS[type]].includes(column);
}

/** Without those that the database is too old for. */
function storedColumns(db: DatabaseLike, type: BacklogEntityType): string[] {
  // Intersecting with the real columns lets one build write to older databases. If ideas has no
  // decomposed_at, the statements for ideas leave it out, and a value for it in the row is not
  // stored.
  const existing = new Set(columnsOf(db, ENTITY_TABLE[type]).map(({ name }) => name));
  return [...COMMON_COLUMNS, ...OWN_COLUMNS[type]].filter((column) => existing.has(column));
}

/**
 * Calls make once for each type. The statements below are set up this way while the module loads,
 * before there is a database, so SQL that depends on the stored columns is given as a function of
 * db.
 */
export function forEachType<Made>(make: (type: BacklogEntityType) => Made): Record<BacklogEntityType, Made> {
  return { idea: make('idea'), epic: make('epic'), task: make('task') };
}

const byId = forEachType((type) =>
  statement<[id: string], EntityRow>(`SELECT * FROM ${ENTITY_TABLE[type]} WHERE id = ?`),
);

export interface StoredEntity {
  type: BacklogEntityType;
  row: EntityRow;
}

/** Among the entities of `type` when one is given. */
export function findEntityById(db: DatabaseLike, id: string, type?: BacklogEntityType): StoredEntity | null {
  // Without a type the tables are tried in the order of BACKLOG_ENTITY_TYPES, and the first hit
  // ends the search. Callers that know the type save the other reads.
  for (const candidate of type ? [type] : BACKLOG_ENTITY_TYPES) {
    const row = byId[candidate](db).get(id);
    if (row) return { type: candidate, row };
  }
  return null;
}

export function findEntity(
  db: DatabaseLike,
  projectId: number,
  id: string,
  type?: BacklogEntityType,
): StoredEntity | null {
  const entity = findEntityById(db, id, type);
  // An entity of another project gives null, just like an unknown id, so a caller cannot tell the
  // two apart.
  return entity?.row.project_id === projectId ? entity : null;
}

const insertRow = forEachType((type) =>
  statement<[Record<string, unknown>]>((db) => {
    const columns = storedColumns(db, type);
    return `
      INSERT INTO ${ENTITY_TABLE[type]} (${columns.join(', ')})
      VALUES (${columns.map((column) => `@${column}`).join(', ')})`;
  }),
);

export function insertEntityRow(db: DatabaseLike, { type, row }: StoredEntity): void {
  insertRow[type](db).run({ ...row });
}

const updateRow = forEachType((type) =>
  statement<[Record<string, unknown>]>((db) => {
    // The id only selects the row and is never assigned. All other stored columns are set from the
    // row, so a partial row will not do here.
    const columns = storedColumns(db, type).filter((column) => column !== 'id');
    const assignments = columns.map((column) => `${column} = @${column}`);
    return `UPDATE ${ENTITY_TABLE[type]} SET ${assignments.join(', ')} WHERE id = @id`;
  }),
);

/** Part of the transaction that read the row: it writes every column. */
export function updateEntityRow(db: DatabaseLike, { type, row }: StoredEntity): void {
  updateRow[type](db).run({ ...row });
}

const deleteRow = forEachType((type) =>
  statement<[id: string]>(`DELETE FROM ${ENTITY_TABLE[type]} WHERE id = ?`),
);

/**
 * An id that is not in the table deletes nothing and raises no error.
 */
export function deleteEntityRow(db: DatabaseLike, type: BacklogEntityType, id: string): void {
  deleteRow[type](db).run(id);
}
