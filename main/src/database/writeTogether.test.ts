import Database from 'better-sqlite3';
import { expect, test, vi } from 'vitest';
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
  expect(() => write(() => write(fail))).toThrow('Nobody listens.');
  expect(db.prepare('SELECT count(*) FROM said').pluck().get()).toBe(3);
});
