import { randomBytes } from 'node:crypto';
import type Database from 'better-sqlite3';
import type { RunStatus } from '../../shared/workflows/runStateMachine';
import { insertRow } from './insertRow';

/**
 * A run in project 1, which is made with the first of them. `workflow` is the name of its flow, and a column
 * that a test does not name has its default.
 */
export function insertRun(
  db: Database.Database,
  given: { id?: string; status?: RunStatus; workflow?: string; [column: string]: unknown } = {},
): string {
  const { workflow = 'sprint', ...columns } = given;
  const id = given.id ?? randomBytes(16).toString('hex');
  db.exec(`INSERT OR IGNORE INTO projects (id, name, path) VALUES (1, 'Shop', '/shop')`);
  db.prepare('INSERT OR IGNORE INTO workflows (id, name) VALUES (?, ?)').run(`wf-${workflow}`, workflow);
  insertRow(db, 'workflow_runs', {
    workflow_id: `wf-${workflow}`,
    project_id: 1,
    status: 'running',
    ...columns,
    id,
  });
  return id;
}
