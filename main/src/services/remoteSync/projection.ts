/**
 * What of the backlog is equal on all computers: of each idea, epic and task some fields, in values that mean the same
 * everywhere. Ids of boards, versions and runs stay here.
 */
import {
  BACKLOG_ENTITY_TYPES,
  type BacklogEntityType,
  STAGE_POSITIONS,
} from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { byCodeUnit } from '../../../../shared/utils/byCodeUnit';
import { isRecord } from '../../../../shared/utils/isRecord';
import { statement } from '../../database/statement';
import { ENTITY_TABLE, type EntityRow, forEachType } from '../../orchestrator/backlog/entityTable';

/** Parents come before their children. Deletions go the other way. */
export const APPLY_ORDER = ['idea', 'epic', 'task'] as const;

/** In place of a stage that follows from an epic's tasks. */
export const ROLLUP_STAGE_KEY = 'rollup';

const COMMON = ['title', 'summary', 'body', 'priority', 'category', 'repo'] as const;
const PLACE = ['stage', 'archived_at', 'sort_order', 'created_at'] as const;

export const SYNCED_FIELDS = {
  idea: [...COMMON, ...PLACE, 'scope', 'decomposed_at'],
  epic: [...COMMON, ...PLACE, 'approved_at', 'originating_idea_id'],
  task: [
    ...COMMON,
    ...PLACE,
    ...(['approved_at', 'parent_epic_id', 'originating_idea_id', 'executor', 'depends_on'] as const),
  ],
} as const satisfies Record<BacklogEntityType, readonly string[]>;

export type SyncedField = (typeof SYNCED_FIELDS)[BacklogEntityType][number];

export interface Dependency {
  id: string;
  kind: 'blocking' | 'related';
}

export interface EntityProjection {
  entityType: BacklogEntityType;
  entityId: string;
  ref: string;
  fields: Record<string, unknown>;
  /** Of the row's last write, as it is stored. */
  updatedAt: string;
}

/** False for what only newer programs know. */
export function isSyncedEntityType(type: string): type is BacklogEntityType {
  return (BACKLOG_ENTITY_TYPES as readonly string[]).includes(type);
}

type ProjectedRow = EntityRow & {
  place: number;
  stage_position: number | null;
  entry_position: number | null;
};

/** Few enough that whoever works through them at once keeps nobody waiting. */
const PORTION = 50;

/** An experiment's copies belong to this computer alone. */
const selectRows = (type: BacklogEntityType, more: string) => `
  SELECT e.*, e.rowid AS place, stage.position AS stage_position,
         ${type === 'task' ? 'entry.position' : 'NULL'} AS entry_position
  FROM ${ENTITY_TABLE[type]} e
  LEFT JOIN board_stages stage ON stage.id = e.stage_id
  ${type === 'task' ? 'LEFT JOIN board_stages entry ON entry.id = e.entry_stage_id' : ''}
  WHERE e.project_id = ? AND e.experiment_id IS NULL ${more}`;

const someRows = forEachType((type) =>
  statement<[projectId: number, after: number, limit: number], ProjectedRow>(
    selectRows(type, 'AND e.rowid > ? ORDER BY e.rowid LIMIT ?'),
  ),
);
const oneRow = forEachType((type) =>
  statement<[projectId: number, id: string], ProjectedRow>(selectRows(type, 'AND e.id = ?')),
);

const dependenciesOfTask = statement<[taskId: string], Dependency>(`
  SELECT depends_on_task_id AS id, kind FROM task_dependencies
  WHERE task_id = ? ORDER BY depends_on_task_id`);

/** The whole backlog, parents first. Each portion is read when it is asked for. */
export function* projectionInPortions(db: DatabaseLike, projectId: number): Iterable<EntityProjection[]> {
  for (const type of APPLY_ORDER) {
    let rows: ProjectedRow[];
    for (let after = 0; ; after = rows.at(-1)!.place) {
      rows = someRows[type](db).all(projectId, after, PORTION);
      if (rows.length === 0) break;
      yield rows.map((row) => project(type, row, dependenciesOf(db, type, row.id)));
    }
  }
}

export function readEntityProjection(
  db: DatabaseLike,
  projectId: number,
  entityType: BacklogEntityType,
  entityId: string,
): EntityProjection | null {
  const row = oneRow[entityType](db).get(projectId, entityId);
  if (!row) return null;
  return project(entityType, row, dependenciesOf(db, entityType, entityId));
}

const dependenciesOf = (db: DatabaseLike, type: BacklogEntityType, id: string): Dependency[] =>
  type === 'task' ? dependenciesOfTask(db).all(id) : [];

function project(type: BacklogEntityType, row: ProjectedRow, dependencies: Dependency[]): EntityProjection {
  const ofProjection: Partial<Record<SyncedField, unknown>> = {
    stage: projectStageKey(type, row.stage_position, row.entry_position),
    depends_on: dependencies,
  };
  const columns: Partial<Record<string, unknown>> = { ...row };
  const valueOf = (field: SyncedField) =>
    field in ofProjection ? ofProjection[field] : (columns[field] ?? null);
  return {
    entityType: type,
    entityId: row.id,
    ref: row.ref,
    fields: Object.fromEntries(SYNCED_FIELDS[type].map((field) => [field, valueOf(field)])),
    updatedAt: row.updated_at,
  };
}

/** The name of a stage on every computer. What each computer derives by itself does not travel. */
export function projectStageKey(
  type: BacklogEntityType,
  position: number | null,
  entryPosition: number | null,
): string | null {
  const { readyForDevelopment, inDevelopment, done } = STAGE_POSITIONS;
  if (position === null) return null;
  if (type === 'epic' && (position === readyForDevelopment || position === done)) return ROLLUP_STAGE_KEY;
  if (type === 'task' && position === inDevelopment) return String(entryPosition ?? readyForDevelopment);
  return String(position);
}

const stageAt = statement<[projectId: number, position: number], { id: string }>(`
  SELECT stage.id FROM board_stages stage JOIN boards board ON board.id = stage.board_id
  WHERE board.project_id = ? AND board.is_default = 1 AND stage.position = ?`);

/** Null for a key that names no stage here. */
export function stageIdForKey(db: DatabaseLike, projectId: number, key: string): string | null {
  return /^\d{1,3}$/.test(key) ? (stageAt(db).get(projectId, Number(key))?.id ?? null) : null;
}

/** Equal sets become equal lists. Null when any entry is malformed. */
export function normalizeDependsOn(value: unknown): Dependency[] | null {
  if (!Array.isArray(value)) return null;
  const byId = new Map<string, Dependency>();
  for (const entry of value) {
    const { id, kind } = isRecord(entry) ? entry : {};
    if (typeof id !== 'string' || (kind !== 'blocking' && kind !== 'related')) return null;
    byId.set(id, { id, kind });
  }
  return [...byId.values()].sort((one, other) => byCodeUnit(one.id, other.id));
}
