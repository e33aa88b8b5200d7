/** The history that backlog entities, inbox items and artifacts share. Rows are only ever added. */
import type { DatabaseLike } from '../../../shared/types/seams';
import { statement } from '../database/statement';

export interface FieldChange {
  field: string;
  from: unknown;
  to: unknown;
}

export interface EntityEvent {
  /** What happened, in the writer's own word. "created" together with a run says that this run made the entity. */
  kind: string;
  actor: string;
  runId: string | null;
  changes: FieldChange[];
  /** ISO 8601. */
  now: string;
}

export interface StoredEvent {
  id: number;
  /** Counts the entity's events from 1, whoever wrote them. */
  seq: number;
}

const insertEvent = statement<[Record<string, string | null>], StoredEvent>(`
  INSERT INTO entity_events (entity_type, entity_id, seq, kind, actor, run_id, changes_json, created_at)
  SELECT @type, @id, COALESCE(MAX(seq), 0) + 1, @kind, @actor, @runId, @changes, @now
  FROM entity_events WHERE entity_type = @type AND entity_id = @id
  RETURNING id, seq`);

/** Belongs into the transaction of the change that it tells of. */
export function appendEntityEvent(
  db: DatabaseLike,
  type: 'idea' | 'epic' | 'task' | 'review_item' | 'artifact',
  id: string,
  { kind, actor, runId, changes, now }: EntityEvent,
): StoredEvent {
  return insertEvent(db).get({ type, id, kind, actor, runId, changes: JSON.stringify(changes), now })!;
}
