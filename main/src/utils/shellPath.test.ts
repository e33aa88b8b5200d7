/*
 * Runs a real bash against a `.bashrc` that each test writes, and checks which PATH comes out of
 * it. Some tests call `askLoginShell` directly to see one answer; the others go through
 * `shellPathKnown` and `getShellPath`, which share a cache in their module. That state outlives a
 * test, so the cache is cleared before each one and the source of additional paths is reset after
 * it. The Windows rules are checked as a plain function with a made-up environment.
 */
import { chmodSync, existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { eventually, temporaryFolder } from '../../../test/builders';
import { askLoginShell } from './loginShell';
import { escapeShellArg } from './shellEscape';
import {
  clearShellPathCache,
  findExecutableInPath,
  getShellPath,
  setAdditionalPathsSource,
  shellPathKnown,
  windowsPathEntries,
} from './shellPath';

const startFile = () => join(homedir(), '.bashrc');

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.stubEnv('SHELL', '/bin/bash');
  writeFileSync(startFile(), '');
  // This forgets the assembled PATH and the pending question, but not the shell's last answer,
  // which serves until a new one arrives.
  clearShellPathCache();
});

afterEach(() => {
  setAdditionalPathsSource(() => []);
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

test('a tool that only the start-up file of the shell knows is found', async () => {
  const tools = temporaryFolder();
  writeFileSync(join(tools, 'my-agent'), '#!/bin/sh\n');
  chmodSync(join(tools, 'my-agent'), 0o755);
  // Folders usually carry execute bits as well, so the mode alone would not tell this one from a
  // program.
  mkdirSync(join(tools, 'my-folder'));
  // The greeting goes to the same output as the shell's answer and must not end up in the PATH.
  writeFileSync(startFile(), `echo Welcome back!\nexport PATH="${tools}:$PATH"\n`);
  // `findExecutableInPath` does not wait itself; without this the folder could still be missing.
  await shellPathKnown();
  expect(findExecutableInPath('my-agent')).toBe(join(tools, 'my-agent'));
  expect(findExecutableInPath('my-folder')).toBeNull();
  expect(findExecutableInPath('no-such-agent')).toBeNull();
});

const DEBIAN = `if [ -n "$BASH_VERSION" ]; then
    # include .bashrc if it exists
    if [ -f "$HOME/.bashrc" ]; then
\t. "$HOME/.bashrc"
    fi
fi`;

// The profiles read `.bashrc` directly, through a function or only on a terminal, or merely
// mention it in a comment, an alias or a longer file name.
test.each([
  DEBIAN,
  '[[ -r ~/.bashrc ]] && source ~/.bashrc # for tools',
  '# [ -r ~/.bashrc ] && . ~/.bashrc',
  '[ -t 0 ] && . ~/.bashrc',
  'read_it() { . ~/.bashrc; }; read_it; false',
  "alias again='. ~/.bashrc'",
  '[ -r ~/.bashrc.local ] && . ~/.bashrc.local',
  '',
])('the start-up file is read once, whatever the one for logins does: %s', async (profile) => {
  // A bash login shell prefers this file to `.profile`.
  const loginFile = join(homedir(), '.bash_profile');
  writeFileSync(loginFile, profile);
  writeFileSync(startFile(), 'export PATH="/opt/mine:$PATH"\n');
  const path = await askLoginShell(10_000);
  // Removed before the check, so that a failing case does not leave its profile to the next one.
  rmSync(loginFile);
  // Every reading puts the folder in front once more, so the count tells the readings: two would
  // give 2, none 0.
  expect(path?.split(':').filter((folder) => folder === '/opt/mine')).toHaveLength(1);
});

test('a tool of the terminal that started the program is found, after those of the shell', async () => {
  // This replaces the PATH instead of extending it, so `/opt/only-here` can come from the
  // inherited one alone.
  writeFileSync(startFile(), 'export PATH=/usr/bin\n');
  vi.stubEnv('PATH', `/opt/only-here:${process.env.PATH}`);
  expect(getShellPath()).toContain('/opt/only-here'); // nobody waits here for the shell
  await shellPathKnown();
  const folders = getShellPath().split(':');
  // The answer discarded the PATH assembled above; the new one begins with the shell's folders,
  // and duplicates keep their first place.
  expect(folders[0]).toBe('/usr/bin');
  expect(folders).toContain('/opt/only-here');
});

test('a shell that hangs may clean up before it is ended', async () => {
  const lock = join(temporaryFolder(), 'lock');
  writeFileSync(lock, '');
  // The loop never ends, so `.bashrc` does not either and the time limit must strike. SIGKILL
  // would skip the trap and leave the lock behind.
  const tidyTool = `trap 'rm "${lock}"' EXIT; while :; do sleep 0.05; done`;
  writeFileSync(startFile(), `bash -c ${escapeShellArg(tidyTool)}\n`);
  expect(await askLoginShell(1000)).toBeNull();
  await eventually(() => existsSync(lock)).toBe(false);
});

test('nobody waits for a shell that cleans up once it has told its PATH, and it ends by itself', async () => {
  const [lock, go] = ['lock', 'go'].map((name) => join(temporaryFolder(), name)) as [string, string];
  writeFileSync(lock, '');
  // The shell cannot finish exiting before `go` exists, and that is written only after the answer
  // has been checked.
  const cleanUp = `until [ -e "${go}" ]; do sleep 0.1; done; rm "${lock}"`;
  writeFileSync(startFile(), `trap '${cleanUp}' EXIT\nexport PATH="/opt/mine:$PATH"\n`);
  expect(await askLoginShell(10_000)).toMatch(/^\/opt\/mine:/);
  expect(existsSync(lock)).toBe(true);
  writeFileSync(go, '');
  await eventually(() => existsSync(lock)).toBe(false);
});

test('the answer is kept until it is cleared', async () => {
  setAdditionalPathsSource(() => ['~/mine', '/opt/mine']);
  await shellPathKnown();
  const path = getShellPath();
  expect(path.split(':')).toEqual(expect.arrayContaining([join(homedir(), 'mine'), '/opt/mine', '/usr/bin']));
  setAdditionalPathsSource(() => []);
  // A new source alone changes nothing, since the assembled PATH is kept.
  expect(getShellPath()).toBe(path);
  clearShellPathCache();
  expect(getShellPath()).not.toContain('/opt/mine');
});

test('a shell that does not answer costs nothing but its own folders, and is asked again later', async () => {
  // The shell ends here, before it can tell its PATH.
  writeFileSync(startFile(), 'exit 3\n');
  await shellPathKnown();
  expect(getShellPath().split(':')).toEqual(expect.arrayContaining((process.env.PATH ?? '').split(':')));

  writeFileSync(startFile(), 'export PATH="/opt/late:$PATH"\n');
  expect(getShellPath()).not.toContain('/opt/late');
  // A failed question is repeated after 60 seconds at the earliest; 120 are certainly past that.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 120_000);
  // Still returns the old PATH, but starts the new question. Its answer discards the old PATH, so
  // a later call sees the folder.
  getShellPath();
  await eventually(getShellPath).toContain('/opt/late');
});

test('on Windows the inherited PATH is completed', () => {
  // Holds an empty entry and a repeated one; both must vanish.
  const env = { PATH: 'C:\\a;;C:\\b;C:\\a', APPDATA: 'C:\\Roaming' };
  expect(windowsPathEntries(env, ['D:\\mine', ''], () => true)).toEqual([
    'C:\\a',
    'C:\\b',
    'C:\\Roaming\\npm',
    'D:\\mine',
  ]);
  expect(windowsPathEntries(env, [], () => false)).toEqual(['C:\\a', 'C:\\b']);
});
