/*
 * Checks how projects are created, ordered, changed and deleted, through the database service on
 * migrated databases. The board test works on the raw database instead, since it compares a
 * project that went through the migration with one that was seeded afterwards. Several tests read
 * the projects back after a failed call, to show that it left nothing behind.
 */
import { expect, test } from 'vitest';
import { migratedDatabaseService, olderDatabase } from '../../../../test/builders';
import { seedDefaultBoard } from './defaultBoard';

test('projects stand in the order in which they were added, until the user moves one', () => {
  const database = migratedDatabaseService();
  const [first, second] = ['/a', '/b'].map((path) => database.createProject(path, path));
  expect(database.getAllProjects()).toEqual([first, second]);

  database.reorderProjects([
    { id: second!.id, displayOrder: 0 },
    { id: first!.id, displayOrder: 1 },
  ]);
  expect(database.getAllProjects().map((project) => project.path)).toEqual(['/b', '/a']);
});

// The empty strings stand for fields that the user left blank. They must come back as null, except
// the permission mode, which falls back to 'approve'.
test('settings left empty are stored as none, and sessions ask for approval', () => {
  expect(migratedDatabaseService().createProject('Shop', '/shop', '', '', '', '', '')).toMatchObject({
    display_order: 0,
    system_prompt: null,
    run_script: null,
    build_script: null,
    open_ide_command: null,
    default_permission_mode: 'approve',
  });
});

test('new projects get the board that old ones were migrated to', () => {
  const { db, upgrade } = olderDatabase(13);
  db.exec("INSERT INTO projects (id, name, path) VALUES (1, 'Old', '/old')");
  upgrade();
  db.exec("INSERT INTO projects (id, name, path) VALUES (2, 'New', '/new')");
  seedDefaultBoard(db, 2);
  seedDefaultBoard(db, 2); // changes nothing

  // Board ids contain the project's number, so the two boards could not be equal as they are. The
  // row and its stages are turned into text, the id is replaced by the same words wherever it
  // occurs, and what is left can be compared.
  const board = (project: number) => {
    const id = `board-${project}-default`;
    const row = db.prepare('SELECT name, kind, is_default FROM boards WHERE id = ?').get(id);
    const stages = db.prepare('SELECT * FROM board_stages WHERE board_id = ? ORDER BY position').all(id);
    return JSON.parse(JSON.stringify({ row, stages }).replaceAll(id, 'its board'));
  };
  expect(board(2)).toEqual(board(1));
  expect(board(2).stages.map((stage: { label: string }) => stage.label)).toEqual([
    'Idea',
    'Ready for development',
    'In development',
    'Done',
    "Won't do",
  ]);
});

test('a project without a board would be unusable, so it is not created', () => {
  const database = migratedDatabaseService();
  // The trigger makes the first stage fail, at a time when the project's own row has already been
  // inserted. The empty list below therefore shows that the transaction took that row back.
  database
    .getDb()
    .exec("CREATE TRIGGER full BEFORE INSERT ON board_stages BEGIN SELECT RAISE(ABORT, 'full'); END");
  expect(() => database.createProject('Shop', '/shop')).toThrow('full');
  expect(database.getAllProjects()).toEqual([]);
});

test('two projects cannot share a path', () => {
  const database = migratedDatabaseService();
  const shop = database.createProject('Shop', '/shop');
  expect(() => database.createProject('Again', '/shop')).toThrow('UNIQUE constraint failed: projects.path');
  expect(database.getAllProjects()).toEqual([shop]);
});

test('an update writes the given settings only, and none that it does not know', () => {
  const database = migratedDatabaseService();
  const { id } = database.createProject('Shop', '/shop', 'Be brief');
  // An old time makes a write visible: an update that touches the row replaces it, and one that
  // finds nothing to write leaves it.
  database.getDb().exec("UPDATE projects SET updated_at = '2026-01-01 00:00:00'");
  const before = database.getProject(id);

  // Neither key is a column that may be updated. With both dropped there is nothing to assign, so
  // the row comes back unchanged, its old updated_at included.
  const unknown = { id: 9, 'name = 1 --': 'x' } as object;
  expect(database.updateProject(id, unknown)).toEqual(before);

  const updated = database.updateProject(id, {
    system_prompt: null,
    permission_trust: 'trusted',
    active: true,
  });
  expect(updated).toEqual({
    ...before,
    system_prompt: null,
    permission_trust: 'trusted',
    active: 1,
    updated_at: expect.not.stringContaining('2026-01-01'),
  });
  expect(database.updateProject(99, { name: 'Nobody' })).toBeUndefined();
});

test('deleting a project takes its sessions along', () => {
  const database = migratedDatabaseService();
  const { id } = database.createProject('Shop', '/shop');
  const names = { name: 's', initial_prompt: '', worktree_name: 's', worktree_path: '/shop/s' };
  database.createSession({ id: 's', project_id: id, ...names });
  database.addSessionOutput('s', 'stdout', 'hello');

  // The second call finds no row and says so with false.
  expect(database.deleteProject(id)).toBe(true);
  expect(database.deleteProject(id)).toBe(false);
  expect(database.getSession('s')).toBeUndefined();
  expect(database.getSessionOutputs('s')).toEqual([]);
});
