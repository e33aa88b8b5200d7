/*
 * Checks what the program keeps in its data folder: the settings in config.json and a backup of
 * the database. The first test starts the program three times on the same folder and quits it
 * before each further start, so that what it finds comes from the disk. The second turns on a
 * setting in a development build.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { eventually } from '../builders';
import { startApp } from '.';

test('settings outlive the program, and a first start backs the data up', async () => {
  const app = await startApp();
  const { dataDirectory } = app;
  const file = join(dataDirectory, 'config.json');
  // A first start writes this file unasked, with some id that is not empty.
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({
    telemetry: { installId: expect.stringMatching(/./) },
  });
  expect(await app.rpc.halvoran.config.update.mutate({ theme: 'dark' })).toEqual({ success: true });
  const backups = join(dataDirectory, 'backups');
  const backup = () => readdirSync(backups).find((name) => /^sessions-[\d-]+\.db$/.test(name));
  // The backup is not there at once when the program has started, so it is awaited.
  await eventually(backup).toBeDefined();
  const db = new Database(join(backups, backup() ?? ''));
  // Opening the copy and counting a table shows that it is a database with its schema and not just
  // a file with the right name.
  expect(db.prepare('SELECT count(*) FROM projects').pluck().get()).toBe(0);
  db.close();
  await app.quit();

  const next = await startApp({ dataDirectory });
  expect(await next.rpc.halvoran.config.get.query()).toMatchObject({ data: { theme: 'dark' } });
  await next.quit();

  // The theme, the paths and verbose have values of the wrong kind. The program has to start and
  // quit with them nonetheless, and leave the file as it was, to the letter.
  const edited = '{"theme": 7, "telemetry": {"installId": "me"}, "additionalPaths": "x", "verbose": []}';
  writeFileSync(file, edited);
  await (await startApp({ dataDirectory })).quit();
  expect(readFileSync(file, 'utf8')).toBe(edited);
});

test('a development build offers what is still being developed', async () => {
  const { page, rpc } = await startApp({ isDevelopmentBuild: true });
  const version = await page.evaluate(() => window.desktopApi.app.getVersionInfo());
  expect(version).toMatchObject({ data: { buildVariant: 'dev' } }); // Settings shows the group by this
  await rpc.halvoran.config.update.mutate({ agents: { enabled: true } });
  expect(await rpc.halvoran.config.get.query()).toMatchObject({ data: { agents: { enabled: true } } });
});
