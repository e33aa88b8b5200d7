/*
 * Checks what migrations make of rows that were there before them. Each test takes a database that
 * stands at an earlier migration, inserts rows in the shape of that time, calls `upgrade` and
 * reads the columns or rows that came of it. Rows must go in before `upgrade`, or the migration
 * under test has nothing to convert; where one goes in afterwards, it shows the defaults for new
 * rows. The expectations are mostly kept beside the input, so a case can be added in one place.
 */
import type Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { insertRow, olderRun } from '../../../test/builders';

function addRun(db: Database.Database, id: string, columns: Record<string, unknown> = {}): void {
  insertRow(db, 'workflow_runs', { id, workflow_id: 'flow', project_id: 1, ...columns });
}

function olderRunWithBoard(lastMigration: number) {
  const older = olderRun(lastMigration);
  insertRow(older.db, 'boards', { id: 'board', project_id: 1, name: 'Default board' });
  return older;
}

test('what the arms of an experiment made is told apart', () => {
  const { db, upgrade } = olderRunWithBoard(52);
  const stage = { board_id: 'board', label: 'Idea', color_oklch: '', position: 1, write_policy: 'asserted' };
  insertRow(db, 'board_stages', { id: 'stage', ...stage });
  insertRow(db, 'experiments', {
    id: 'exp',
    project_id: 1,
    workflow_id: 'flow',
    base_branch: 'main',
    base_sha: '1',
    variant_a_id: 'a',
    variant_b_id: 'b',
    seed_idea_clone_a_id: 'seed of A',
    seed_idea_clone_b_id: 'seed of B',
  });
  // Ties the task to arm B without any event, as the two seed ids above do for the ideas.
  const clone = { experiment_id: 'exp', arm: 'B', original_task_id: 'task', clone_task_id: 'clone for B' };
  insertRow(db, 'experiment_seed_tasks', clone);
  addRun(db, 'run of A', { experiment_id: 'exp', experiment_arm: 'A' });
  addRun(db, 'run of B', { experiment_id: 'exp', experiment_arm: 'B' });
  // Its arm is A, but within `other`. It must not decide anything for an entity of `exp`.
  addRun(db, 'run of another experiment', { experiment_id: 'other', experiment_arm: 'A' });

  // Each row gives the runs that changed the entity, earliest first, and the arm expected after
  // the upgrade. What the experiment itself records outweighs the events: `seed of A` was changed
  // by the run of B and still belongs to A. Otherwise the first run of the same experiment
  // decides. For `made by B, then changed by A` the run at 0 belongs to another experiment and is
  // skipped, so the run of B at 1 gives B.
  const entities: [table: string, id: string, runs: string[], arm: string | null, experiment?: null][] = [
    ['ideas', 'seed of A', ['run of B'], 'A'],
    ['ideas', 'seed of B', [], 'B'],
    ['ideas', 'made by B', ['run of B'], 'B'],
    ['epics', 'made by B, then changed by A', ['run of another experiment', 'run of B', 'run of A'], 'B'],
    ['tasks', 'clone for B', [], 'B'],
    ['tasks', 'made by A', ['run of A'], 'A'],
    ['tasks', 'of unknown origin', [], null],
    ['tasks', 'outside the experiment', ['run of A'], null, null],
  ];
  // The default stands in only for a missing fifth element. The last row says null outright, and
  // null stays, which puts that task outside the experiment although a run of arm A changed it.
  for (const [table, id, runs, , experiment = 'exp'] of entities) {
    const place = { project_id: 1, board_id: 'board', stage_id: 'stage' };
    insertRow(db, table, { id, ref: id, title: id, ...place, experiment_id: experiment });
    runs.forEach((run, seq) => {
      // The type of an entity is the name of its table without the final s: `ideas` becomes
      // `idea`.
      const event = { entity_type: table.slice(0, -1), entity_id: id, seq, kind: 'updated', actor: 'user' };
      insertRow(db, 'entity_events', { ...event, run_id: run });
    });
  }

  upgrade();
  const armOf = (table: string, id: string) =>
    db.prepare(`SELECT experiment_arm FROM ${table} WHERE id = ?`).pluck().get(id);
  expect(entities.map(([table, id]) => [id, armOf(table, id)])).toEqual(
    entities.map(([, id, , arm]) => [id, arm]),
  );
});

test('sessions and runs keep the runtime that their substrate stood for, and runs can be resumed', () => {
  const { db, upgrade } = olderRun(58);
  const place = { initial_prompt: '', worktree_name: 'w', worktree_path: '/w', project_id: 1 };
  // Null stands for sessions that never had a substrate written down; they count as `sdk`. In the
  // template it turns into the text `null`, which serves as id and name.
  for (const substrate of [null, 'sdk', 'interactive']) {
    insertRow(db, 'sessions', { id: `${substrate}`, name: `${substrate}`, ...place, substrate });
  }
  const createdAt = '2026-07-01T12:00:00.000Z';
  addRun(db, 'begun', {
    substrate: 'interactive',
    claude_session_id: 'claude-1',
    model: 'opus',
    created_at: createdAt,
  });
  // A session id of blanks only is as good as none: there is nothing to resume, so this run must
  // get no invocation.
  addRun(db, 'blank', { claude_session_id: '  ' });

  upgrade();
  const runtimes = (table: string) =>
    db.prepare(`SELECT id, agent_runtime FROM ${table} ORDER BY id`).raw().all();
  expect(runtimes('sessions')).toEqual([
    ['interactive', 'claude-interactive'],
    ['null', 'claude-sdk'],
    ['sdk', 'claude-sdk'],
  ]);
  // `run` was not added above; it comes with `olderRun`. It has no substrate given here and ends
  // up like `blank`.
  expect(runtimes('workflow_runs')).toEqual([
    ['begun', 'claude-interactive'],
    ['blank', 'claude-sdk'],
    ['run', 'claude-sdk'],
  ]);
  // The list is compared as a whole, so `begun` has to be the only run with an invocation. The row
  // takes its time from the run and not from the upgrade, and its id is derived from the run's:
  // `legacy:begun`.
  expect(db.prepare('SELECT * FROM agent_invocations').all()).toEqual([
    expect.objectContaining({
      agent_invocation_id: 'legacy:begun',
      run_id: 'begun',
      step_id: null,
      agent_provider: 'claude',
      agent_runtime: 'claude-interactive',
      model: 'opus',
      external_session_id: 'claude-1',
      created_at: createdAt,
    }),
  ]);
});

test('a board gets the stage of running tasks, unless it has one at that place', () => {
  const { db, upgrade } = olderRunWithBoard(65);
  insertRow(db, 'boards', { id: 'own', project_id: 1, name: 'Own board' });
  // Occupies position 7, where the migration would put its own stage. `own` therefore keeps
  // `Testing` with its write policy, while `board`, which has nothing there, gets `stage-board-7`.
  const stage = { board_id: 'own', label: 'Testing', color_oklch: '', position: 7, write_policy: 'asserted' };
  insertRow(db, 'board_stages', { id: 'testing', ...stage });

  upgrade();
  expect(db.prepare('SELECT id, label, write_policy FROM board_stages ORDER BY id').raw().all()).toEqual([
    ['stage-board-7', 'In development', 'derived'],
    ['testing', 'Testing', 'asserted'],
  ]);
});

test('the event log loses streamed pieces and second copies only, and an unreadable event stops nothing', () => {
  const { db, upgrade } = olderRun(71);
  const codex = 'codex_app_server_notification';
  // The last payload lacks its closing brace. It names a method whose events are deleted, but it
  // cannot be parsed as JSON, so it has to stay, and the upgrade has to get past it.
  const events: [type: string, payload: string, kept: boolean][] = [
    ['assistant', '{}', true],
    ['stream_event', '{}', false],
    ['agent_unknown', '{}', false],
    [codex, '{"method":"item/agentMessage/delta"}', false],
    [codex, '{"method":"item/commandExecution/outputDelta"}', false],
    [codex, '{"method":"item/completed"}', true],
    [codex, '{"method":"item/agentMessage/delta"', true],
  ];
  for (const [event_type, payload_json] of events) {
    insertRow(db, 'raw_events', { run_id: 'run', event_type, payload_json });
  }

  upgrade();
  expect(db.prepare('SELECT event_type, payload_json FROM raw_events ORDER BY id').raw().all()).toEqual(
    events.filter(([, , kept]) => kept).map(([type, payload]) => [type, payload]),
  );
});

test('a tracker connection goes on as before: it sends no new issues, and a one-way one no states', () => {
  const { db, upgrade } = olderRun(93);
  insertRow(db, 'tracker_connections', { id: 'one-way', project_id: 1, provider: 'linear', two_way: 0 });
  // Leaves `two_way` out and so relies on the default of the column, which the upgrade must treat
  // as two-way.
  insertRow(db, 'tracker_connections', { id: 'two-way', project_id: 1, provider: 'plane' });

  upgrade();
  // Comes after the upgrade, so it shows the defaults of the new columns: `auto` three times. The
  // two older connections get `manual` for pushing instead, and the one with `two_way` 0 also for
  // its states.
  insertRow(db, 'tracker_connections', { id: 'new', project_id: 1, provider: 'plane' });
  const modes = 'SELECT id, status_sync_mode, pull_mode, push_mode FROM tracker_connections ORDER BY id';
  expect(db.prepare(modes).raw().all()).toEqual([
    ['new', 'auto', 'auto', 'auto'],
    ['one-way', 'manual', 'auto', 'manual'],
    ['two-way', 'auto', 'auto', 'manual'],
  ]);
});
