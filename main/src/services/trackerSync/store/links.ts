import type { BacklogEntityType } from '../../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../../shared/types/seams';
import type { TrackerProvider } from '../../../../../shared/types/trackerSync';
import { statement } from '../../../database/statement';
import { hasIdentity, listConnections, type TrackerIdentity } from './connections';

export interface LinkRow {
  id: number;
  connection_id: string;
  entity_type: BacklogEntityType;
  entity_id: string;
  provider: TrackerProvider;
  external_id: string;
  external_identifier: string | null;
  external_url: string | null;
  /** The parent issue of a task that was mirrored as a sub-issue. */
  external_parent_id: string | null;
  /** The issue as last synced; `parseBaseline` reads it. */
  baseline_json: string | null;
  /** Set once there is no live issue behind the link; it is history then. */
  orphaned_at: string | null;
  created_at: string;
  updated_at: string;
}

export type NewLink = Pick<
  LinkRow,
  'connection_id' | 'entity_type' | 'entity_id' | 'provider' | 'external_id'
> &
  Partial<Pick<LinkRow, 'external_identifier' | 'external_url' | 'external_parent_id' | 'baseline_json'>>;

const upsert = statement<[Record<string, unknown>], LinkRow>(`
  INSERT INTO entity_external_links (
    connection_id, entity_type, entity_id, provider, external_id,
    external_identifier, external_url, external_parent_id, baseline_json
  ) VALUES (
    @connection_id, @entity_type, @entity_id, @provider, @external_id,
    @external_identifier, @external_url, @external_parent_id, @baseline_json
  )
  ON CONFLICT (entity_type, entity_id, provider) DO UPDATE SET
    connection_id = excluded.connection_id,
    external_id = excluded.external_id,
    external_identifier = excluded.external_identifier,
    external_url = excluded.external_url,
    external_parent_id = excluded.external_parent_id,
    baseline_json = excluded.baseline_json,
    orphaned_at = NULL,
    updated_at = datetime('now')
  RETURNING *`);

/** An item has one issue per tracker: an earlier link of it is rewritten as a whole, and lives again. */
export function upsertLink(db: DatabaseLike, link: NewLink): LinkRow {
  const absent = {
    external_identifier: null,
    external_url: null,
    external_parent_id: null,
    baseline_json: null,
  };
  return upsert(db).get({ ...absent, ...link })!;
}

const byId = statement<[id: number], LinkRow>('SELECT * FROM entity_external_links WHERE id = ?');

export function getLinkById(db: DatabaseLike, id: number): LinkRow | null {
  return byId(db).get(id) ?? null;
}

const byEntity = statement<[type: string, id: string, provider: string], LinkRow>(
  'SELECT * FROM entity_external_links WHERE entity_type = ? AND entity_id = ? AND provider = ?',
);

/** Live or not. */
export function getLinkByEntity(
  db: DatabaseLike,
  entityType: BacklogEntityType,
  entityId: string,
  provider: TrackerProvider,
): LinkRow | null {
  return byEntity(db).get(entityType, entityId, provider) ?? null;
}

const byExternal = statement<[connectionId: string, externalId: string], LinkRow>(
  'SELECT * FROM entity_external_links WHERE connection_id = ? AND external_id = ?',
);

/** Live or not. */
export function getLinkByExternal(
  db: DatabaseLike,
  connectionId: string,
  externalId: string,
): LinkRow | null {
  return byExternal(db).get(connectionId, externalId) ?? null;
}

const ofConnection = statement<[connectionId: string, activeOnly: number], LinkRow>(`
  SELECT * FROM entity_external_links
  WHERE connection_id = ? AND (NOT ? OR orphaned_at IS NULL)
  ORDER BY created_at, id`);

export function listLinks(db: DatabaseLike, connectionId: string, { activeOnly = false } = {}): LinkRow[] {
  return ofConnection(db).all(connectionId, Number(activeOnly));
}

export interface SiblingQuery extends TrackerIdentity {
  externalId: string;
  excludeConnectionId: string;
}

/** A live link that another live connection to the same workspace has for the issue. */
export function findSiblingLinkForExternal(db: DatabaseLike, query: SiblingQuery): LinkRow | null {
  for (const connection of listConnections(db)) {
    if (connection.id === query.excludeConnectionId || !hasIdentity(connection, query)) continue;
    const link = getLinkByExternal(db, connection.id, query.externalId);
    if (link && link.orphaned_at === null) return link;
  }
  return null;
}

const setBaseline = statement<[baselineJson: string, id: number]>(
  `UPDATE entity_external_links SET baseline_json = ?, updated_at = datetime('now') WHERE id = ?`,
);

export function updateBaseline(db: DatabaseLike, linkId: number, baselineJson: string): void {
  setBaseline(db).run(baselineJson, linkId);
}

const orphan = statement<[id: number]>(`
  UPDATE entity_external_links SET orphaned_at = datetime('now'), updated_at = datetime('now')
  WHERE id = ? AND orphaned_at IS NULL`);

export function markOrphaned(db: DatabaseLike, linkId: number): void {
  orphan(db).run(linkId);
}

const revive = statement<[id: number]>(
  "UPDATE entity_external_links SET orphaned_at = NULL, updated_at = datetime('now') WHERE id = ?",
);

/** The issue was never touched after all. */
export function reviveLink(db: DatabaseLike, linkId: number): void {
  revive(db).run(linkId);
}

const hasLiveLink = (type: BacklogEntityType, id: string) => `EXISTS (
  SELECT 1 FROM entity_external_links
  WHERE entity_type = '${type}' AND entity_id = ${id} AND orphaned_at IS NULL)`;

/** Follows what a deletion takes along. */
const linkedDescendant = {
  epic: statement<[{ id: string }]>(
    `SELECT 1 FROM tasks WHERE parent_epic_id = @id AND ${hasLiveLink('task', 'tasks.id')} LIMIT 1`,
  ),
  idea: statement<[{ id: string }]>(`
    SELECT 1 FROM epics WHERE originating_idea_id = @id AND ${hasLiveLink('epic', 'epics.id')}
    UNION ALL
    SELECT 1 FROM tasks
    WHERE (originating_idea_id = @id
        OR parent_epic_id IN (SELECT id FROM epics WHERE originating_idea_id = @id))
      AND ${hasLiveLink('task', 'tasks.id')}
    LIMIT 1`),
};

/** Whether removing the item removes others that have a live issue. */
export function hasActiveLinkedDescendant(
  db: DatabaseLike,
  entityType: BacklogEntityType,
  entityId: string,
): boolean {
  return entityType !== 'task' && linkedDescendant[entityType](db).get({ id: entityId }) !== undefined;
}

const retired = statement<[connectionId: string], LinkRow>(`
  SELECT link.* FROM entity_external_links link
  WHERE link.connection_id = ? AND link.orphaned_at IS NOT NULL AND EXISTS (
    SELECT 1 FROM tracker_conflicts conflict
    WHERE conflict.connection_id = link.connection_id AND conflict.state = 'resolved'
      AND conflict.link_id = link.id AND conflict.resolution = 'auto-archived'
      AND conflict.resolved_at >= link.orphaned_at
  )`);

/** Whose item was archived because the issue was gone, by nobody's decision but ours. */
export function listLinksRetiredByRule(db: DatabaseLike, connectionId: string): LinkRow[] {
  return retired(db).all(connectionId);
}
