/*
 * Follows rows whose meaning changes in a migration: workflows that become shared, runs and
 * sessions that get linked, notices that change their kind. Those tests open a database at one
 * migration, store rows in its old shape and upgrade to a fixed later number, so that later
 * migrations cannot blur the result. The last test works on a fully migrated database and tries
 * which values its columns accept.
 */
import type Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { insertRow, migratedDatabase, olderDatabase } from '../../../test/builders';

function addProjects(db: Database.Database): void {
  for (const id of [1, 2]) insertRow(db, 'projects', { id, name: `Project ${id}`, path: `/${id}` });
}

/**
 * The run belongs to project 1 whatever project its workflow has. `columns` is spread last and can
 * therefore override any of the defaults.
 */
function addRun(db: Database.Database, id: string, workflow_id: string, columns = {}): void {
  insertRow(db, 'workflow_runs', { id, workflow_id, project_id: 1, ...columns });
}

test('projects share the built-in workflows that they never edited', () => {
  const { db, upgrade } = olderDatabase(29);
  addProjects(db);
  const workflows = [
    { id: 'planner of 1', project_id: 1, name: 'planner', spec_json: '{}' },
    { id: 'planner of 2', project_id: 2, name: 'planner', spec_json: '{}' },
    { id: 'edited sprint', project_id: 1, name: 'sprint', spec_json: '{"phases":[]}' },
    { id: 'own', project_id: 1, name: 'own', spec_json: '{}' },
  ];
  for (const workflow of workflows) {
    const { id: workflow_id, spec_json } = workflow;
    insertRow(db, 'workflows', workflow);
    // The spec doubles as its own hash. Both planners thus have a revision with the hash '{}', and
    // these two must end up as one when the workflows are merged.
    insertRow(db, 'workflow_revisions', { workflow_id, spec_json, spec_hash: spec_json });
    addRun(db, `run of ${workflow_id}`, workflow_id);
  }

  upgrade(30);

  const rows = (sql: string) => db.prepare(sql).raw().all();
  // The two untouched planners become one row without a project. The sprint with a changed spec
  // stays with project 1 beside a new shared sprint, and 'own' stays although its spec is '{}'
  // too, because its name is not that of a built-in workflow.
  expect(rows('SELECT id, project_id, spec_json FROM workflows ORDER BY id')).toEqual([
    ['edited sprint', 1, '{"phases":[]}'],
    ['own', 1, '{}'],
    ['wf-global-planner', null, '{}'],
    ['wf-global-sprint', null, '{}'],
  ]);
  // Merging workflows must not cost any run: all four remain, and those of both planners now point
  // to the shared one.
  expect(rows('SELECT id, workflow_id FROM workflow_runs ORDER BY rowid')).toEqual([
    ['run of planner of 1', 'wf-global-planner'],
    ['run of planner of 2', 'wf-global-planner'],
    ['run of edited sprint', 'edited sprint'],
    ['run of own', 'own'],
  ]);
  expect(rows('SELECT workflow_id FROM workflow_revisions ORDER BY rowid')).toEqual([
    ['wf-global-planner'],
    ['edited sprint'],
    ['own'],
  ]);
  expect(db.pragma('foreign_key_check')).toEqual([]);
});

test('runs find their session, and quick sessions their chat', () => {
  const { db, upgrade } = olderDatabase(18);
  const addSession = (id: string, run_id: string | null) =>
    insertRow(db, 'sessions', {
      id,
      run_id,
      name: id,
      initial_prompt: '',
      worktree_name: id,
      worktree_path: id,
    });
  addProjects(db);
  insertRow(db, 'workflows', { id: 'flow', project_id: 1, name: 'own' });
  // The name '__quick__' is what tells a quick session's run from others. In the result, just the
  // sessions of this workflow's runs get a `chat_run_id`.
  insertRow(db, 'workflows', { id: 'quick', project_id: 1, name: '__quick__' });
  addRun(db, 'early', 'flow');
  addSession('flow session', 'early');
  // 'early' and its session go through all migrations after 18, whereas the rows below are added
  // at 39, right before the steps that link them.
  upgrade(39);
  addRun(db, 'late', 'quick');
  addSession('quick session', 'late');
  // This run already names a session, though one that no longer exists. The upgrade must keep that
  // value and not replace it with 'second session', which in turn still gets 'settled' as its
  // chat.
  addRun(db, 'settled', 'quick', { session_id: 'a deleted session' });
  addSession('second session', 'settled');
  addRun(db, 'alone', 'flow');
  addSession('idle session', null);

  upgrade(41);

  expect(db.prepare('SELECT id, session_id FROM workflow_runs ORDER BY rowid').raw().all()).toEqual([
    ['early', 'flow session'],
    ['late', 'quick session'],
    ['settled', 'a deleted session'],
    ['alone', null],
  ]);
  expect(db.prepare('SELECT id, chat_run_id FROM sessions ORDER BY rowid').raw().all()).toEqual([
    ['flow session', null],
    ['quick session', 'late'],
    ['second session', 'settled'],
    ['idle session', null],
  ]);
});

test("notices of an agent's own workflows stop posing as tasks", () => {
  const { db, upgrade } = olderDatabase(45);
  addProjects(db);
  // The source alone decides: 'dynamic_workflow' becomes a notification, a gate stays a task. The
  // row without a source is there because comparing with NULL in SQL yields neither true nor
  // false.
  for (const source of ['dynamic_workflow', 'gate:approve-plan', null]) {
    insertRow(db, 'review_items', {
      id: source ?? 'by hand',
      project_id: 1,
      kind: 'human_task',
      title: '',
      source,
    });
  }

  upgrade(46);

  expect(db.prepare('SELECT kind FROM review_items ORDER BY rowid').pluck().all()).toEqual([
    'notification',
    'human_task',
    'human_task',
  ]);
});

test.each([
  ['workflow_runs', 'status', 'paused', { id: 'run', workflow_id: 'flow', project_id: 1 }],
  ['entity_events', 'entity_type', 'artifact', { entity_id: 'x', seq: 1, kind: 'created', actor: 'user' }],
  ['review_items', 'kind', 'notification', { id: 'item', project_id: 1, title: 'Finished' }],
])('%s takes the %s "%s", and none that nobody knows', (table, column, added, row) => {
  const db = migratedDatabase();
  addProjects(db);
  insertRow(db, 'workflows', { id: 'flow', project_id: 1, name: 'own' });

  // The message is checked because a missing parent or a missing value would throw as well. As the
  // failed insert leaves no row behind, the next line can use the same id, and it passes by not
  // throwing.
  expect(() => insertRow(db, table, { ...row, [column]: 'unheard of' })).toThrow('CHECK constraint failed');
  insertRow(db, table, { ...row, [column]: added });
});
