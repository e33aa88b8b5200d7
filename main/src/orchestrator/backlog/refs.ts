/** The names by which people know an entity: "TASK-042", or "TASK-WRK-042" while this computer syncs with others. */
import type { BacklogEntityType } from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { ENTITY_TABLE, forEachType } from './entityTable';

const nextNumber = statement<[projectId: number, type: string], { next_seq: number }>(`
  INSERT INTO task_ref_counters (project_id, type, next_seq) VALUES (?, ?, 1)
  ON CONFLICT (project_id, type) DO UPDATE SET next_seq = next_seq + 1
  RETURNING next_seq`);

/**
 * Numbers are never used twice, not even after a deletion. Refs that came from another computer may lie ahead of
 * the counter; it steps past them.
 */
export function mintRef(db: DatabaseLike, projectId: number, type: BacklogEntityType): string {
  const code = deviceRefCode(db);
  const prefix = code ? `${type.toUpperCase()}-${code}` : type.toUpperCase();
  for (;;) {
    const number = nextNumber(db).get(projectId, type)!.next_seq;
    const ref = `${prefix}-${String(number).padStart(3, '0')}`;
    if (idOfRef(db, projectId, type, ref) === null) return ref;
  }
}

const holderOf = forEachType((type) =>
  statement<[projectId: number, ref: string], { id: string }>(
    `SELECT id FROM ${ENTITY_TABLE[type]} WHERE project_id = ? AND ref = ?`,
  ),
);

export function idOfRef(
  db: DatabaseLike,
  projectId: number,
  type: BacklogEntityType,
  ref: string,
): string | null {
  return holderOf[type](db).get(projectId, ref)?.id ?? null;
}

const activeDevice = statement<[], { device_code: unknown }>(
  'SELECT device_code FROM remote_sync_device WHERE singleton = 1 AND active = 1',
);

/** Read for every ref, so that switching the sync on or off counts at once. */
export function deviceRefCode(db: DatabaseLike): string | null {
  try {
    const code = activeDevice(db).get()?.device_code;
    return typeof code === 'string' && /^[A-Z]{3}$/.test(code) ? code : null;
  } catch {
    return null; // a plain ref is always right
  }
}
