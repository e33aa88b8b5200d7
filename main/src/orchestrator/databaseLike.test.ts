/*
 * Checks the wrapper on a real SQLite file, above all that transactions can be nested through it.
 */
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/builders';
import { makeDatabaseLike } from './databaseLike';

test('the core writes through the connection, and an inner transaction fails alone', () => {
  const file = join(temporaryFolder(), 'sessions.db');
  const connection = new Database(file);
  const db = makeDatabaseLike({ getDb: () => connection });
  expect(db.name).toBe(file);

  db.prepare('CREATE TABLE notes (text TEXT)').run();
  const add = db.prepare<[string]>('INSERT INTO notes VALUES (?)');
  const addAndFail = db.transaction(() => {
    add.run('inner');
    throw new Error('no');
  });
  // better-sqlite3 turns a transaction within another into a savepoint. The error is caught inside
  // the outer one, so only "inner" is rolled back and "outer" is committed.
  db.transaction(() => {
    add.run('outer');
    expect(addAndFail).toThrow('no');
  })();
  expect(db.prepare('SELECT text FROM notes').all()).toEqual([{ text: 'outer' }]);
  connection.close();
});
