import type { DatabaseLike } from '../../../shared/types/seams';
import { isRecord } from '../../../shared/utils/isRecord';
import { parsedJson } from '../../../shared/utils/parsedJson';
import { statement } from '../database/statement';

/** Those of a project that is no longer synced are shown to nobody who could settle them. */
const openConflicts = statement<[entityId: string], { record_json: string }>(`
  SELECT record_json FROM remote_sync_conflicts
  WHERE entity_id = ? AND resolved_at IS NULL AND pending_resolution IS NULL
    AND project_id IN (SELECT project_id FROM remote_sync_projects)
  ORDER BY COALESCE(seq, 0)`);

/**
 * One line for each disagreement about the entity between the user's computers, so that no agent builds on a value
 * which a person is still to decide about.
 */
export function openConflictNotes(db: DatabaseLike, entityId: string): string[] {
  return readRecords(db, entityId).map(
    (record) =>
      `Open sync conflict: ${describe(record)}. A person reviews it; do not treat the current value as settled.`,
  );
}

function readRecords(db: DatabaseLike, entityId: string): Record<string, unknown>[] {
  try {
    const rows = openConflicts(db).all(entityId);
    return rows.map(({ record_json }) => parsedJson(record_json)).filter(isRecord);
  } catch {
    return []; // without the sync there are no conflicts
  }
}

function describe({ kind, field }: Record<string, unknown>): string {
  switch (kind) {
    case 'field': {
      const name = typeof field === 'string' && field ? `“${field}”` : 'a field';
      return `${name} was changed on two machines; one edit was applied and the other was set aside`;
    }
    case 'delete_vs_edit':
      return 'it was edited here while another machine deleted it';
    case 'orphaned':
      return 'its parent was deleted on another machine, so its children were detached';
    case 'dependency_edge':
      return 'a dependency was removed to break a cycle between machines';
    default:
      return `a sync conflict (${kind}) is open`;
  }
}
