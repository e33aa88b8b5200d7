/*
 * Tries the helpers for SQL text by themselves, then whole starts of `DatabaseService` on a folder
 * of migrations made for the test. Every `start` of a program opens the same database file, so a
 * later start meets the tables and the ledger that an earlier one left. Between starts `write`
 * adds or replaces migration files. Each `start` that succeeds answers the rows of `notes`, so the
 * migrations of a test have to create that table.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { recordingLogger, temporaryFolder } from '../../../test/builders';
import { DatabaseService } from './database';
import {
  isAlreadyAppliedSchemaStatement,
  splitSqlStatements,
  stripLeadingSqlComments,
} from './migrationRunner';

// Semicolons in literals and comments must not split. `'Won''t; do'` is read as `'Won'` followed
// by `'t; do'`, so its semicolon lies within the second literal. What follows the last semicolon
// counts only if more than comments and blanks is left of it.
test.each([
  [
    "INSERT INTO t VALUES ('a;b', 'Won''t; do');SELECT 1",
    ["INSERT INTO t VALUES ('a;b', 'Won''t; do')", 'SELECT 1'],
  ],
  ['-- a; b\nSELECT 1; /* ; */ SELECT 2;', ['-- a; b\nSELECT 1', ' /* ; */ SELECT 2']],
  ["SELECT 4 / 2 - 1, '-- no comment'; -- the end; really", ["SELECT 4 / 2 - 1, '-- no comment'"]],
  ['-- nothing; to do\n/* here */\n', []],
])('the statements of %j', (text, statements) => {
  expect(splitSqlStatements(text)).toEqual(statements);
});

// A comment without an end swallows the rest, so nothing is left that could be taken for a
// keyword. A comment after the first keyword is not touched.
test.each([
  [' -- a\n/* b\n */ ALTER TABLE t', 'ALTER TABLE t'],
  ['-- never ends', ''],
  ['/* never ends', ''],
  ['SELECT 1 -- kept', 'SELECT 1 -- kept'],
])('the first keyword of %j', (statement, rest) => {
  expect(stripLeadingSqlComments(statement)).toBe(rest);
});

// Message and statement have to fit together. `CREATE TABLE t (c, c)` also reports a duplicate
// column, but no earlier run explains that, so the error must come through. The same goes for a
// RENAME whose target exists: only CREATE may pass over "already exists".
test.each([
  [true, '-- why\nalter table t add column c', 'duplicate column name: c'],
  [true, 'CREATE UNIQUE INDEX i ON t(c)', 'index i already exists'],
  [true, 'CREATE TEMP TABLE t (c)', 'table t already exists'],
  [false, 'CREATE TABLE t (c, c)', 'duplicate column name: c'],
  [false, 'ALTER TABLE t RENAME TO u', 'there is already another table or index with this name: u'],
  [false, 'ALTER TABLE t RENAME TO u', 'table u already exists'],
  [false, 'ALTER TABLE t ADD COLUMN c', 'no such table: t'],
  [false, 'INSERT INTO t VALUES (1)', 'UNIQUE constraint failed: t.c'],
])('passed over (%s): %j with "%s"', (expected, statement, message) => {
  expect(isAlreadyAppliedSchemaStatement(statement, new Error(message))).toBe(expected);
});

/** A database whose only migrations are these. Each start is a new one of the program. */
function programWith(files: Record<string, string>) {
  const folder = temporaryFolder();
  const database = join(temporaryFolder(), 'sessions.db');
  const logger = recordingLogger();
  const write = (changed: Record<string, string>) => {
    for (const [name, text] of Object.entries(changed)) writeFileSync(join(folder, name), text);
  };
  write(files);
  const start = () => {
    const service = new DatabaseService(database, logger);
    // Has to be set before `initialize`, which applies what lies in this folder.
    service.migrationsDir = folder;
    try {
      service.initialize();
      return service.getDb().prepare('SELECT name, value FROM notes ORDER BY rowid').raw().all();
    } finally {
      // Also after a failed start, so that the next one opens the file anew. The error still
      // reaches the test.
      service.close();
    }
  };
  return { start, write, logger };
}

test('migrations run in the order of their numbers, once each, and other files never', () => {
  const { start, write, logger } = programWith({
    '010_second.sql': "INSERT INTO notes VALUES ('second', 1)",
    '009_first.sql': 'CREATE TABLE notes (name, value)',
    'notes.sql': "INSERT INTO notes VALUES ('never', 1)",
    'README.md': '',
  });
  expect(start()).toEqual([['second', 1]]);
  expect(logger.lines.filter((line) => line.startsWith('warn'))).toEqual([
    expect.stringContaining('README.md'),
    expect.stringContaining('notes.sql'),
  ]);

  // One that was finished late has a lower number than the newest.
  write({ '008_late.sql': "INSERT INTO notes VALUES ('late', 1)" });
  // The ledger goes by file names and not by the highest number reached, so 008 still runs after
  // 009 and 010. Its row comes last because rows are read in the order of their insertion.
  expect(start()).toEqual([
    ['second', 1],
    ['late', 1],
  ]);
  expect(start()).toHaveLength(2);
});

// `value` exists since 009, so the second ALTER fails and is passed over. The INSERT names
// `after`, which the third ALTER adds, so it would fail if the file ended at the error.
test('a column that is there already does not keep the rest of its file from running', () => {
  const { start } = programWith({
    '009_notes.sql': 'CREATE TABLE notes (name, value)',
    '010_more.sql': `-- Adds; and adds.
      ALTER TABLE notes ADD COLUMN before;
      ALTER TABLE notes ADD COLUMN value;
      ALTER TABLE notes ADD COLUMN after;
      INSERT INTO notes (name, value, before, after) VALUES ('all', 1, 2, 3);`,
  });
  expect(start()).toEqual([['all', 1]]);
});

test('a broken migration stops the start by name, and leaves the data as it was', () => {
  const parents = `
    CREATE TABLE notes (name PRIMARY KEY, value);
    CREATE TABLE lines (note REFERENCES notes(name) ON DELETE CASCADE);
    INSERT INTO notes VALUES ('kept', 1);
    INSERT INTO lines VALUES ('kept');`;
  const rebuild = `
    PRAGMA foreign_keys=OFF;
    CREATE TABLE notes_new (name PRIMARY KEY, value CHECK (value < 9));
    INSERT INTO notes_new SELECT * FROM notes;
    DROP TABLE notes;
    ALTER TABLE notes_new RENAME TO notes;
    PRAGMA foreign_keys=ON;`;
  // The wrong statement stands behind the rebuild: when it fails, `notes` has already been dropped
  // and replaced within the transaction, and all of that has to be undone.
  const { start, write } = programWith({
    '009_notes.sql': parents,
    '010_rebuild.sql': `${rebuild} SELEKT 1;`,
  });
  expect(start).toThrow('Migration 010_rebuild.sql failed: near "SELEKT"');
  // The failed file was not recorded, so a second start tries it again and stops at the same
  // place.
  expect(start).toThrow('010_rebuild.sql');

  // The new value counts the rows of `lines`: one row plus 1 makes 2. Had dropping `notes` deleted
  // the row that refers to it, the value would be 1.
  write({ '010_rebuild.sql': `${rebuild} UPDATE notes SET value = (SELECT COUNT(*) + 1 FROM lines);` });
  expect(start()).toEqual([['kept', 2]]);
});
