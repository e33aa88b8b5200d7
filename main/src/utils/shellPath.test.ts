import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { eventually, temporaryFolder } from '../../../test/builders';
import {
  clearShellPathCache,
  findExecutableInPath,
  getShellPath,
  loadShellPath,
  setAdditionalPathsSource,
  windowsPathEntries,
} from './shellPath';

const startFile = () => join(homedir(), '.bashrc');

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.stubEnv('SHELL', '/bin/bash');
  writeFileSync(startFile(), '');
  clearShellPathCache();
});

afterEach(() => {
  setAdditionalPathsSource(() => []);
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

test.each([
  ['blocking', async () => {}],
  ['in the background', loadShellPath],
])('a tool that only the start-up file of the shell knows is found (%s)', async (_, load) => {
  const tools = temporaryFolder();
  writeFileSync(join(tools, 'my-agent'), '#!/bin/sh\n');
  chmodSync(join(tools, 'my-agent'), 0o755);
  mkdirSync(join(tools, 'my-folder'));
  writeFileSync(startFile(), `echo Welcome back!\nexport PATH="${tools}:$PATH"\n`);
  await load();
  expect(findExecutableInPath('my-agent')).toBe(join(tools, 'my-agent'));
  expect(findExecutableInPath('my-folder')).toBeNull();
  expect(findExecutableInPath('no-such-agent')).toBeNull();
});

test('a tool of the terminal that started the program is found, after those of the shell', () => {
  writeFileSync(startFile(), 'export PATH=/usr/bin\n');
  vi.stubEnv('PATH', `/opt/only-here:${process.env.PATH}`);
  const folders = getShellPath().split(':');
  expect(folders[0]).toBe('/usr/bin');
  expect(folders).toContain('/opt/only-here');
});

test('the answer is kept until it is cleared', () => {
  setAdditionalPathsSource(() => ['~/mine', '/opt/mine']);
  const path = getShellPath();
  expect(path.split(':')).toEqual(expect.arrayContaining([join(homedir(), 'mine'), '/opt/mine', '/usr/bin']));
  setAdditionalPathsSource(() => []);
  expect(getShellPath()).toBe(path);
  clearShellPathCache();
  expect(getShellPath()).not.toContain('/opt/mine');
});

test('a shell that does not answer costs nothing but its own folders, and is asked again later', async () => {
  writeFileSync(startFile(), 'exit 3\n');
  expect(getShellPath().split(':')).toEqual(expect.arrayContaining((process.env.PATH ?? '').split(':')));

  writeFileSync(startFile(), 'export PATH="/opt/late:$PATH"\n');
  expect(getShellPath()).not.toContain('/opt/late');
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 120_000);
  getShellPath();
  await eventually(getShellPath).toContain('/opt/late');
});

test('on Windows the inherited PATH is completed', () => {
  const env = { PATH: 'C:\\a;;C:\\b;C:\\a', APPDATA: 'C:\\Roaming' };
  expect(windowsPathEntries(env, ['D:\\mine', ''], () => true)).toEqual([
    'C:\\a',
    'C:\\b',
    'C:\\Roaming\\npm',
    'D:\\mine',
  ]);
  expect(windowsPathEntries(env, [], () => false)).toEqual(['C:\\a', 'C:\\b']);
});
