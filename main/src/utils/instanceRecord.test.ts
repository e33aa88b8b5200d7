/*
 * Checks the life of instance records: written at start, removed on a clean exit, and otherwise
 * kept while a marked process still runs. Real processes stand in for what a crash leaves behind.
 */
import { spawn } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { eventually } from '../../../test/builders';
import { getHalvoranSubdirectory } from './halvoranDirectory';
import { endLeftAgents, forgetCrashes, writeInstanceRecord } from './instanceRecord';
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
  // A second removal must do no harm.
  remove();
  expect(readdirSync(folder)).toEqual([]);
});

test('a crashed instance is remembered for as long as something of it runs, and its agents end', async () => {
  const folder = getHalvoranSubdirectory('instances');
  mkdirSync(folder, { recursive: true });
  // Only the file names are read as instance ids, so empty records suffice.
  for (const name of ['left-agent', 'left-server']) writeFileSync(join(folder, `${name}.json`), '{}');
  const leave = (instance: string, ...args: string[]) => {
    const env = { PATH: process.env.PATH, HALVORAN_INSTANCE: instance };
    // Runs until it is killed. What follows "--" is a file name to `tail`, yet makes its command
    // line look like an agent's.
    const left = spawn('tail', ['-f', '/dev/null', ...args], { env, stdio: 'ignore' });
    onTestFinished(() => void left.kill());
    return left;
  };
  const agent = leave('left-agent', '--', '--output-format stream-json');
  // One has a crashed instance but no agent's command line, the other the reverse; both must
  // survive.
  const others = [leave('left-server'), leave('somebody-else', '--', '--output-format stream-json')];
  await endLeftAgents();
  // While the agent still runs, its record would be kept, so its end is awaited first.
  await eventually(() => agent.signalCode).toBe('SIGTERM');
  await forgetCrashes();
  expect(others.map(({ signalCode }) => signalCode)).toEqual([null, null]);
  expect(readdirSync(folder)).toEqual(['left-server.json']);
});
