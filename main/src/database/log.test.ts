/*
 * Runs `keepLogShort` with the built thread on a database file and watches two sizes. The log
 * first grows to its reserve, then 99 rows of 100 kB reach the database file while small writes
 * continue. In the end the count of rows and the integrity check must agree with what was written.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { builtProgram } from '../../../test/build';
import { eventually, migratedDatabaseService } from '../../../test/builders';
import { keepLogShort } from './log';

test('a thread moves what was written into the file, and work goes on meanwhile', async () => {
  const service = migratedDatabaseService();
  const db = service.getDb();
  const leaveLog = keepLogShort(db, join(await builtProgram(), 'main/logMover.js'));
  db.exec('CREATE TABLE big (data)');
  let rows = 0;
  const write = (bytes: number) => {
    service.transaction(() => db.exec(`INSERT INTO big VALUES (randomblob(${bytes}))`));
    return ++rows;
  };
  write(1);
  await eventually(() => statSync(`${db.name}-wal`).size).toBeGreaterThan(12_000_000); // for a full disk
  while (write(100_000) < 100);
  // Each attempt writes a row, which plans another look at the log. The count is never 0, so `&&`
  // yields the size.
  await eventually(() => write(1) && statSync(db.name).size).toBeGreaterThan(10_000_000);
  await leaveLog();
  expect(db.prepare('SELECT count(*) AS rows FROM big').get()).toEqual({ rows });
  expect(db.pragma('integrity_check', { simple: true })).toBe('ok');
});
