import { spawn } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { getHalvoranSubdirectory } from './halvoranDirectory';
import { forgetCrashes, writeInstanceRecord } from './instanceRecord';
import { getInstanceId } from './spawnMarker';

test('a running instance has a record, one that ended cleanly has none', () => {
  const folder = getHalvoranSubdirectory('instances');
  const remove = writeInstanceRecord();
  expect(readdirSync(folder)).toEqual([`${getInstanceId()}.json`]);
  expect(JSON.parse(readFileSync(join(folder, `${getInstanceId()}.json`), 'utf8'))).toEqual({
    instanceId: getInstanceId(),
    pid: process.pid,
    startedAt: expect.stringMatching(/^\d{4}-.*Z$/),
  });
  remove();
  remove();
  expect(readdirSync(folder)).toEqual([]);
});

test('a crashed instance is remembered for as long as something of it runs', async () => {
  const folder = getHalvoranSubdirectory('instances');
  mkdirSync(folder, { recursive: true });
  for (const name of ['crashed', 'left-something']) writeFileSync(join(folder, `${name}.json`), '{}');
  const env = { PATH: process.env.PATH, HALVORAN_INSTANCE: 'left-something' };
  const left = spawn('sleep', ['60'], { env, stdio: 'ignore' });
  onTestFinished(() => void left.kill());
  await forgetCrashes();
  expect(readdirSync(folder)).toEqual(['left-something.json']);
});
