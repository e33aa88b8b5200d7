/*
 * Runs `writeTogether` against real SQLite databases. The tests look at what a second connection
 * or a later query finds, since that shows which rows were really committed.
 */
import Database from 'better-sqlite3';
import { expect, onTestFinished, test, vi } from 'vitest';
import { migratedDatabaseService, recordingLogger } from '../../../test/builders';
import { writeTogether } from './writeTogether';

test('what was written before an error stays, and the error is heard', () => {
  const db = new Database(':memory:');
  db.exec('CREATE TABLE said (words TEXT)');
  const write = (then: () => void) =>
    writeTogether(db, { warn: vi.fn() }, () => {
      db.exec("INSERT INTO said VALUES ('Hello')");
      then();
    });
  const fail = () => {
    throw new Error('Nobody listens.');
  };
  expect(() => write(fail)).toThrow('Nobody listens.');
  // The first line leaves one row. Here an outer and an inner call insert one each before the
  // error passes through both, so three rows stand although no call returned normally.
  expect(() => write(() => write(fail))).toThrow('Nobody listens.');
  expect(db.prepare('SELECT count(*) FROM said').pluck().get()).toBe(3);
});

test('the rows are there at once, and a locked database does not stop the rest of the work', () => {
  const db = migratedDatabaseService().getDb();
  // With a short wait, the locked case below fails after about 10 ms instead of holding up the
  // test.
  db.pragma('busy_timeout = 10');
  const other = new Database(db.name);
  onTestFinished(() => void other.close());
  const logger = recordingLogger();
  const insert = db.prepare('INSERT INTO user_preferences (key, value) VALUES (?, ?)');
  const preferences = other.prepare("SELECT COUNT(*) FROM user_preferences WHERE key LIKE 'tea%'").pluck();

  writeTogether(db, logger, () => {
    insert.run('tea', 'green');
    insert.run('teapot', 'blue');
    // Another connection sees committed rows only, so both inserts stay hidden until the work is
    // over.
    expect(preferences.get()).toBe(0);
  });
  expect([preferences.get(), logger.lines]).toEqual([2, []]);

  other.exec('BEGIN IMMEDIATE');
  const work = vi.fn();
  writeTogether(db, logger, work);
  expect(work).toHaveBeenCalledOnce();
  expect(logger.lines).toEqual([expect.stringContaining('locked')]);
});
