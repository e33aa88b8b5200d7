/*
 * Inserts one tracker connection with a default for each column it names, so that a test states
 * just the fields it is about. The row starts without a cursor and without a last sync, like a
 * connection that has never run.
 */
import { randomUUID } from 'node:crypto';
import type Database from 'better-sqlite3';
import {
  type ConnectionRow,
  insertConnection,
  type NewConnection,
} from '../../main/src/services/trackerSync/store';

/** An active connection to a Linear team in which every direction runs by itself. */
export function trackerConnection(
  { db, projectId }: { db: Database.Database; projectId: number },
  given: Partial<NewConnection> = {},
): ConnectionRow {
  // The given fields are spread last and win over the defaults, even where one is explicitly
  // undefined. Columns ending in _json take a string that is already serialized.
  return insertConnection(db, {
    id: randomUUID(),
    project_id: projectId,
    provider: 'linear',
    status: 'active',
    workspace_id: 'ws',
    workspace_name: 'Ferry',
    actor_label: 'Ada',
    base_url: null,
    secret_ciphertext: null,
    source_json: JSON.stringify({ containerId: 'team', narrowId: 'all', narrowKind: 'all', label: 'Ferry' }),
    selection_mode: 'all',
    selection_json: null,
    state_mapping_json: '{}',
    mirror_subissues: 1,
    conflict_mode: 'auto',
    cursor_updated_at: null,
    cursor_external_id: null,
    last_sync_at: null,
    last_sync_log_json: null,
    status_sync_mode: 'auto',
    status_sync_enabled: 1,
    pull_mode: 'auto',
    push_mode: 'auto',
    push_target: 1,
    content_sync_mode: 'auto',
    archive_sync_mode: 'auto',
    priority_mapping_json: '{}',
    category_mapping_json: '{}',
    ...given,
  });
}
