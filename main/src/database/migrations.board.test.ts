/*
 * Follows ideas, epics and tasks through the migrations that change the stages of a board.
 * `twoBoards` brings two projects up to a chosen migration, `add` places entities by the position
 * of their stage, and `upgrade` then goes to a given migration or, without a number, through all
 * that remain. Stopping at a number matters where a later migration would move the same entities
 * again. Two projects are used because ids of stages contain the project, so an entity that ended
 * up on the wrong board would show.
 */
import type Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { insertRow, olderDatabase } from '../../../test/builders';

/**
 * Every entity gets this as its `updated_at`. A date that equals it after an upgrade was therefore
 * taken from the entity, and is not the time of the upgrade.
 */
const LAST_CHANGE = '2026-01-01 10:00:00';
/**
 * For project 2 and position 6 this gives `stage-board-2-default-6`, the form in which the
 * migrations name the stages of a default board.
 */
const stage = (project: number, position: number) => `stage-board-${project}-default-${position}`;

/** Two projects, with the boards that the migrations up to `newest` gave them. */
function twoBoards(newest: number) {
  // The projects have to be there before the upgrade to `newest`, since it is the migrations on
  // the way that give them their boards.
  const older = olderDatabase(13);
  older.db.exec("INSERT INTO projects (id, name, path) VALUES (1, 'Ada', '/ada'), (2, 'Bea', '/bea')");
  older.upgrade(newest);
  return older;
}

type Entity = Record<string, unknown> & { id: string; position: number; project?: number };

function add(
  db: Database.Database,
  table: 'ideas' | 'epics' | 'tasks',
  { position, project = 1, ...columns }: Entity,
): void {
  // `columns` comes last, so a test can add columns such as `archived_at` or replace one of the
  // values above it.
  insertRow(db, table, {
    project_id: project,
    ref: columns.id,
    title: columns.id,
    board_id: `board-${project}-default`,
    stage_id: stage(project, position),
    updated_at: LAST_CHANGE,
    ...columns,
  });
}

test('what stood in the archive returns to its first stage and keeps its date', () => {
  const { db, upgrade } = twoBoards(23);
  add(db, 'ideas', { id: 'idea', position: 11 });
  add(db, 'epics', { id: 'epic', position: 11 });
  add(db, 'tasks', { id: 'task', position: 11, entry_stage_id: stage(1, 11) });
  add(db, 'tasks', { id: 'active task', position: 5, entry_stage_id: stage(1, 6) });

  // Goes no further than 24, since migration 42 moves entities to other stages once more.
  upgrade(24);

  // Ideas and epics have no entry stage, so NULL fills that place and the three selects have
  // equally many columns. The entry stage of a task must not go on pointing to position 11; one
  // that points elsewhere, as with `active task`, stays.
  const entities = db.prepare(`
    SELECT id, stage_id, archived_at, NULL AS entry_stage_id FROM ideas
    UNION ALL SELECT id, stage_id, archived_at, NULL FROM epics
    UNION ALL SELECT id, stage_id, archived_at, entry_stage_id FROM tasks`);
  expect(entities.raw().all()).toEqual([
    ['idea', stage(1, 1), LAST_CHANGE, null],
    ['epic', stage(1, 4), LAST_CHANGE, null],
    ['task', stage(1, 5), LAST_CHANGE, null],
    ['active task', stage(1, 5), null, stage(1, 6)],
  ]);
});

// Maps old positions to new ones. An idea at 7 goes back to 1, while a task at 7 goes to 6; 9 and
// 10 stay what they are for all three tables. Position 11 is left out, because migration 24 has
// already emptied the archive.
test.each([
  ['ideas', { 1: 1, 2: 1, 3: 1, 4: 1, 5: 1, 6: 6, 7: 1, 8: 1, 9: 9, 10: 10, 12: 1 }],
  ['epics', { 1: 1, 2: 6, 3: 6, 4: 6, 5: 6, 6: 6, 7: 6, 8: 6, 9: 9, 10: 10, 12: 6 }],
  ['tasks', { 1: 1, 2: 6, 3: 6, 4: 6, 5: 6, 6: 6, 7: 6, 8: 6, 9: 9, 10: 10, 12: 6 }],
] as const)('the collapsed board keeps %s, each on the board of its project', (table, moves) => {
  const { db, upgrade } = twoBoards(41);
  // Inserts the entities while it builds the expectation, so reading them by rowid gives the same
  // order. `2 at 7` among the ideas, for example, is expected at `stage-board-2-default-1`.
  const expected = [1, 2].flatMap((project) =>
    Object.entries(moves).map(([from, to]) => {
      const id = `${project} at ${from}`;
      add(db, table, { id, project, position: Number(from) });
      return [id, stage(project, to)];
    }),
  );

  upgrade(42);

  expect(db.prepare(`SELECT id, stage_id FROM ${table} ORDER BY rowid`).raw().all()).toEqual(expected);
  expect(db.prepare('SELECT DISTINCT position FROM board_stages').pluck().all()).toEqual([1, 6, 9, 10]);
});

test('the collapsed board hides nothing but the ideas that live on in their tasks', () => {
  const { db, upgrade } = twoBoards(41);
  add(db, 'ideas', { id: 'specified', position: 3 });
  add(db, 'ideas', { id: 'decomposed', position: 12 });
  add(db, 'epics', { id: 'epic', position: 4 });
  // Position 5 disappears with the collapse, so this entry stage becomes null. Position 6 remains,
  // and the task below keeps its reference.
  add(db, 'tasks', { id: 'reverts to a stage that goes', position: 7, entry_stage_id: stage(1, 5) });
  add(db, 'tasks', { id: 'reverts to one that stays', position: 7, entry_stage_id: stage(1, 6) });

  upgrade(42);

  const column = (sql: string) => db.prepare(sql).pluck().all();
  expect(column('SELECT decomposed_at FROM ideas')).toEqual([null, LAST_CHANGE]);
  expect(column('SELECT approved_at FROM epics')).toEqual([LAST_CHANGE]);
  expect(column('SELECT approved_at FROM tasks')).toEqual([LAST_CHANGE, LAST_CHANGE]);
  expect(column('SELECT entry_stage_id FROM tasks')).toEqual([null, stage(1, 6)]);
});

test('a plan is approved when its tasks were on the board before anybody could approve it', () => {
  const { db, upgrade } = twoBoards(41);
  insertRow(db, 'workflows', { id: 'flow', name: 'planner' });
  for (const id of ['planned', 'without tasks']) {
    insertRow(db, 'workflow_runs', { id, workflow_id: 'flow', project_id: 1, status: 'completed' });
  }
  add(db, 'tasks', { id: 'task', position: 6 });
  // The event is what links the task to the run `planned`. Both runs are completed, so without it
  // they could not be told apart. The date of approval can only come from the task, the one row
  // here that carries `LAST_CHANGE`.
  const event = { entity_type: 'task', entity_id: 'task', seq: 1, kind: 'created', actor: 'agent' };
  insertRow(db, 'entity_events', { ...event, run_id: 'planned' });

  upgrade();

  expect(db.prepare('SELECT id, plan_approved_at FROM workflow_runs ORDER BY id').raw().all()).toEqual([
    ['planned', LAST_CHANGE],
    ['without tasks', null],
  ]);
});

/**
 * Named like the column, so that the tasks below can use it in shorthand.
 */
const archived_at = LAST_CHANGE;
// The numbers are the position of the epic before and after. From 4 it goes to 6 with the
// collapse, and on to 9 only if it has tasks that are not archived and all of those stand at 9.
// The archived task at 2 therefore does not hold it back, a task at 10 does, and a single archived
// task is not enough to finish it. An epic at 10 is not moved at all.
test.each([
  ['is done with its last task', 4, [{ position: 9 }, { position: 9 }, { position: 2, archived_at }], 9],
  ['waits for a task', 4, [{ position: 9 }, { position: 10 }], 6],
  ['stays when all its tasks are archived', 4, [{ position: 9, archived_at }], 6],
  ['stays when somebody decided against it', 10, [{ position: 9 }], 10],
])('an epic on the collapsed board %s', (_, position, tasks, expected) => {
  const { db, upgrade } = twoBoards(41);
  add(db, 'epics', { id: 'epic', position });
  tasks.forEach((task, index) => add(db, 'tasks', { id: `task ${index}`, parent_epic_id: 'epic', ...task }));

  upgrade(42);

  expect(db.prepare('SELECT stage_id FROM epics').pluck().get()).toBe(stage(1, expected));
});

test('a project can be deleted together with its backlog', () => {
  const { db, upgrade } = twoBoards(50);
  add(db, 'ideas', { id: 'idea', position: 1 });
  // Epic and task refer to the entities above them as well as to the project, so deleting the
  // project has to cope with these links too.
  add(db, 'epics', { id: 'epic', position: 6, originating_idea_id: 'idea' });
  add(db, 'tasks', { id: 'task', position: 6, parent_epic_id: 'epic' });
  add(db, 'tasks', { id: 'task of another project', position: 6, project: 2 });
  upgrade();

  db.exec('DELETE FROM projects WHERE id = 1');

  expect(db.prepare('SELECT id FROM tasks').pluck().all()).toEqual(['task of another project']);
  // Lists rows whose reference leads nowhere; an empty list means that the deletion left none
  // behind.
  expect(db.pragma('foreign_key_check')).toEqual([]);
});
