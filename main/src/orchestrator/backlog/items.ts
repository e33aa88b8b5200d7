/**
 * Ideas, epics and tasks as everybody sees them: the row, and what other tables say about it. The board, single
 * reads and change events all build their items here, so they cannot disagree.
 */
import {
  BACKLOG_ENTITY_TYPES,
  type BacklogEntityType,
  type BacklogTaskItem,
  DONE_POSITION,
} from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { groupedBy } from '../../../../shared/utils/groupedBy';
import { hasColumn } from '../../database/shape';
import { statement } from '../../database/statement';
import { ENTITY_TABLE, forEachType } from './entityTable';
import { type CarryingRun, selectCarryingRuns } from './inFlow';
import { selectMemberships, type TaskMembership } from './memberships';

/** The columns of an item, in its order. */
const COLUMNS = [
  'id',
  'project_id',
  'type',
  'ref',
  'title',
  'summary',
  'body',
  'priority',
  'category',
  'repo',
  'parent_epic_id',
  'originating_idea_id',
  'scope',
  'executor',
  'board_id',
  'stage_id',
  'archived_at',
  'decomposed_at',
  'approved_at',
  'experiment_id',
  'sort_order',
  'version',
  'created_at',
  'updated_at',
  'stage_position',
] as const satisfies readonly (keyof BacklogTaskItem)[];

/** The columns as one JSON object: read in great numbers, it takes half the time and memory of a row. */
export const ITEM_JSON = `json_object(${COLUMNS.map((column) => `'${column}', ${column}`).join(', ')})`;

/** What stands for the columns that a type does not have. */
const INSTEAD: Record<BacklogEntityType, Partial<Record<(typeof COLUMNS)[number], string>>> = {
  idea: { parent_epic_id: 'NULL', originating_idea_id: 'NULL', executor: `'agent'`, approved_at: 'NULL' },
  epic: { parent_epic_id: 'NULL', scope: 'NULL', executor: `'agent'`, decomposed_at: 'NULL' },
  task: { scope: 'NULL', decomposed_at: 'NULL' },
};

export type ItemRow = Pick<BacklogTaskItem, (typeof COLUMNS)[number]>;

/** `filter` is a condition on `entity`. */
export function itemSql(db: DatabaseLike, type: BacklogEntityType, filter: string): string {
  const instead = { ...INSTEAD[type], type: `'${type}'`, stage_position: 'stage.position' };
  if (type === 'task' && !hasColumn(db, 'tasks', 'executor')) instead.executor = `'agent'`;
  const columns = COLUMNS.map((column) => `${instead[column] ?? `entity.${column}`} AS ${column}`);
  return `
    SELECT ${columns.join(', ')}
    FROM ${ENTITY_TABLE[type]} entity JOIN board_stages stage ON stage.id = entity.stage_id
    WHERE ${filter}`;
}

/** Of all three types, under one condition. */
export function entityUnionSql(db: DatabaseLike, filter: string): string {
  return BACKLOG_ENTITY_TYPES.map((type) => itemSql(db, type, filter)).join(' UNION ALL ');
}

const rowOf = forEachType((type) =>
  statement<[id: string], ItemRow>((db) => itemSql(db, type, 'entity.id = ?')),
);

/** The item alone, as its change event carries it. */
export function selectItem(db: DatabaseLike, type: BacklogEntityType, id: string): BacklogTaskItem | null {
  const row = rowOf[type](db).get(id);
  return row ? toItem(row, readOverlays(db, { type, id })) : null;
}

export interface Overlays {
  runs: Map<string, CarryingRun[]>;
  memberships: Map<string, TaskMembership[]>;
}

/** What other tables say about one entity, or about all of them at once. */
export function readOverlays(db: DatabaseLike, only?: { type: BacklogEntityType; id: string }): Overlays {
  const mayBelong = !only || only.type === 'task';
  return {
    runs: groupedBy(selectCarryingRuns(db, only), ({ entityId }) => entityId),
    memberships: groupedBy(mayBelong ? selectMemberships(db, only?.id) : [], ({ taskId }) => taskId),
  };
}

/** Completes the row itself: a board may have ten thousand, and copies of them would take longer than all else. */
export function toItem(row: ItemRow, overlays: Overlays): BacklogTaskItem {
  const runs = overlays.runs.get(row.id) ?? [];
  const memberships = (overlays.memberships.get(row.id) ?? []).map(({ membership }) => membership);
  return Object.assign(row, {
    isDone: row.stage_position === DONE_POSITION,
    inFlow: runs.map(({ run }) => run),
    awaitingReview: runs.some(({ awaitsApproval }) => awaitsApproval),
    inExperiment: memberships.some(({ kind }) => kind === 'experiment'),
    memberships,
  });
}
