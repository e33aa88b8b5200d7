import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../builders';
import { startApp } from '.';

test('a demonstration shows the sample project and leaves the own data of the user alone', async () => {
  const dataDirectory = temporaryFolder();
  writeFileSync(join(dataDirectory, 'config.json'), '{"demoMode": true}');
  const app = await startApp({ dataDirectory });
  const projects = await app.page.evaluate(() => window.desktopApi.projects.getAll());
  expect(projects).toMatchObject({ success: true, data: [{ name: 'Acme Habits' }] });
  expect(await app.quit()).toBe(0);
  expect(existsSync(join(dataDirectory, 'sessions.db'))).toBe(false);
});
