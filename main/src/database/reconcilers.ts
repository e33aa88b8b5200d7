/** Repairs that look at the shape of a table instead of the ledger. A current database passes them unchanged. */
import type { DatabaseLike } from '../../../shared/types/seams';
import { TELLS_OF_PLAN } from './repositories/outputs';
import { TELLS_OF_USAGE } from './repositories/tokenUsage';
import { columnsOf, hasColumn } from './shape';

/** The first edition of file 006 lacked these, and files 010 and 020 copy them. */
const LATER_RUN_COLUMNS = {
  permission_mode_snapshot: "TEXT NOT NULL DEFAULT 'default'",
  branch_name: 'TEXT',
  error_message: 'TEXT',
};

/** Runs before the numbered migrations. */
export function reconcileWorkflowRunsShape(db: DatabaseLike): void {
  for (const [column, declaration] of Object.entries(LATER_RUN_COLUMNS)) {
    if (hasColumn(db, 'workflow_runs', column)) continue;
    db.prepare(`ALTER TABLE workflow_runs ADD COLUMN ${column} ${declaration}`).run();
  }
  if (isRequired(db, 'workflow_runs', 'worktree_path')) {
    makeNullable(db, 'workflow_runs', 'worktree_path', 'worktree_path');
  }
}

/**
 * A session without a list of its own inherits the plugins that the user switched on. The column once was
 * required and held '[]', "no plugins at all", for every session. Answers whether it was rebuilt; from then on
 * a '[]' is the user's choice and stays.
 */
export function reconcileSessionsPluginsColumn(db: DatabaseLike): boolean {
  if (!isRequired(db, 'sessions', 'enabled_plugins_json')) return false;
  makeNullable(db, 'sessions', 'enabled_plugins_json', "NULLIF(enabled_plugins_json, '[]')");
  return true;
}

/**
 * Reading the end of a long chat needs them. Some databases record file 004 without having run it, so no
 * numbered migration reaches all of them.
 */
export function ensurePanelIndexes(db: DatabaseLike): void {
  if (!hasColumn(db, 'session_outputs', 'panel_id')) return;
  for (const index of PANEL_INDEXES) db.prepare(`CREATE INDEX IF NOT EXISTS ${index}`).run();
}

const PANEL_INDEXES = [
  'idx_session_outputs_panel_time ON session_outputs(panel_id, timestamp, id)',
  `idx_session_outputs_plan ON session_outputs(panel_id, type, id) WHERE ${TELLS_OF_PLAN}`,
  `idx_session_outputs_usage ON session_outputs(session_id, type, id) WHERE ${TELLS_OF_USAGE}`,
  'idx_prompt_markers_panel_output ON prompt_markers(panel_id, output_index)',
];

function isRequired(db: DatabaseLike, table: string, column: string): boolean {
  return columnsOf(db, table).some((known) => known.name === column && known.notnull === 1);
}

/** Puts a nullable copy in the column's place. Other columns, rows and the keys that point here stay as they are. */
function makeNullable(db: DatabaseLike, table: string, column: string, value: string): void {
  const copy = `${column}_v2`;
  db.transaction(() => {
    if (hasColumn(db, table, copy)) db.prepare(`ALTER TABLE ${table} DROP COLUMN ${copy}`).run();
    db.prepare(`ALTER TABLE ${table} ADD COLUMN ${copy} TEXT DEFAULT NULL`).run();
    db.prepare(`UPDATE ${table} SET ${copy} = ${value}`).run();
    db.prepare(`ALTER TABLE ${table} DROP COLUMN ${column}`).run();
    db.prepare(`ALTER TABLE ${table} RENAME COLUMN ${copy} TO ${column}`).run();
  })();
}
