/*
 * Makes a filled, current database forget migrations that it has already run, starts it again and
 * expects the same contents as before. `WORK` supplies the rows, `contents` takes the snapshots on
 * both sides, and the cases differ in how much of the ledger is deleted. The snapshot must be
 * taken after the rows are stored and before the ledger is touched.
 */
import type Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { insertFullRow, migratedDatabaseService } from '../../../test/builders';

/**
 * In this file the run is itself one of the rows of `WORK`, so its children refer to 'a id' and
 * not to a name of their own.
 */
const run = { run_id: 'a id' };
const agent = { agent_provider: 'pi', agent_runtime: 'pi-sdk' };
const entity = { project_id: 1, board_id: 'a id', stage_id: 'a id', experiment_arm: 'B', priority: 'P6' };
const heldBack = { status_sync_mode: 'manual', pull_mode: 'manual', push_mode: 'manual' };
const forMachines = {
  kind: 'notification',
  severity: 'info',
  priority: 'P1',
  selected: 1,
  audience: 'machine',
};

/** A row of each kind that a migration could harm by running a second time. The other columns are filled. */
const WORK: Record<string, Record<string, unknown>> = {
  projects: { id: 1, solution_thoroughness: 'v1' },
  sessions: { ...agent, project_id: 1, folder_id: null, is_main_repo: 0, is_quick: 0, run_id: null },
  tool_panels: { session_id: 'a id', substrate: 'sdk' },
  workflows: { project_id: 1, name: 'sprint', spec_json: '{}' },
  workflow_variants: { ...agent, workflow_id: 'a id', tuning_level: 'efficient' },
  workflow_runs: {
    ...agent,
    workflow_id: 'a id',
    status: 'paused',
    substrate: 'sdk',
    execution_model: 'programmatic',
  },
  agent_invocations: { ...run, ...agent },
  boards: { project_id: 1, kind: 'custom' },
  board_stages: { board_id: 'a id', position: 7, write_policy: 'derived' },
  ideas: { ...entity, scope: 'small', category: 'bug' },
  epics: { ...entity, originating_idea_id: 'a id', category: 'bug', approved_at: null },
  tasks: { ...entity, originating_idea_id: 'a id', parent_epic_id: 'a id', category: 'bug' },
  entity_events: { ...run, entity_type: 'artifact' },
  review_items: { ...run, project_id: 1, entity_type: 'task', status: 'resolved', ...forMachines },
  artifacts: { ...run, atype: 'adversarial-review', mode: 'template' },
  experiments: { kind: 'rotation', status: 'superseded', winner_arm: 'A', promoted_arm: 'A' },
  agent_threads: {},
  agent_proposals: { thread_id: 'a id', kind: 'start-quick-session', status: 'executed' },
  widget_action_log: { proposal_id: 'a id' },
  tracker_connections: {
    ...heldBack,
    project_id: 1,
    provider: 'beads',
    status: 'paused',
    selection_mode: 'manual',
    conflict_mode: 'manual',
    content_sync_mode: 'auto',
    archive_sync_mode: 'auto',
  },
  entity_external_links: { connection_id: 'a id', entity_type: 'task', provider: 'beads' },
  tracker_outbox: { connection_id: 'a id', kind: 'archive_issue', state: 'failed' },
  approved_designs: { superseded_at: null },
};

/** Every row of every table but the settings, which hold the list of applied migrations. */
function contents(db: Database.Database): Record<string, unknown[]> {
  // The settings are left out because the test itself deletes from them. `sqlite_sequence` is
  // SQLite's own list of AUTOINCREMENT counters and holds no work of the user.
  const tables = db.prepare<[], { name: string }>(`
    SELECT name FROM sqlite_schema
    WHERE type = 'table' AND name NOT IN ('user_preferences', 'sqlite_sequence')`);
  // Keyed by table name and read with all columns, the snapshot also differs when a table or
  // column appears or vanishes, not just when a row does.
  return Object.fromEntries(
    tables.all().map(({ name }) => [name, db.prepare(`SELECT * FROM ${name}`).all()]),
  );
}

// '%' matches each key and so empties the settings altogether. The other patterns match the entry
// of a single file, which then runs again on a schema that already has the later migrations behind
// it. Rows with the provider 'pi' would reveal a list of allowed values that has become narrower.
test.each([
  ['the list of applied migrations is gone', '%'],
  ['the providers are widened after pi was', '%:103_widen_provider_checks.sql'],
  ['the runtimes are widened after pi was', '%:122_agent_runtime_omp_fleet.sql'],
])('nothing is lost when %s', (_, forgotten) => {
  const service = migratedDatabaseService();
  const db = service.getDb();
  // Objects keep the order of their string keys, so `WORK` is also the order of insertion, and
  // parents must stay above the rows that refer to them.
  for (const [table, given] of Object.entries(WORK)) insertFullRow(db, table, given);
  const before = contents(db);

  db.prepare('DELETE FROM user_preferences WHERE key LIKE ?').run(forgotten);
  // The second start on the same open database finds the entries missing and has to cope with
  // tables that are already in their final shape.
  service.initialize();
  expect(contents(db)).toEqual(before);
});
