/*
 * Plays the start of the program on different settings files and checks which database it picks,
 * with which arguments it would start anew, and what becomes of the sandbox. The module under test
 * remembers its first answer for good, so every start loads it afresh, as a new process would.
 * Sandboxes are built with real git in temporary folders.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder, useAwkwardGitSettings } from '../../../../test/builders';

useAwkwardGitSettings();

/** The boot of a new process on a data directory whose settings file holds the text. */
async function start(settings: string | null, directory = temporaryFolder()) {
  vi.stubEnv('HALVORAN_DIR', directory);
  onTestFinished(() => void vi.unstubAllEnvs());
  if (settings !== null) writeFileSync(join(directory, 'config.json'), settings);
  // Drops the remembered decision. Without this a second start in the same test would get the
  // answer of the first.
  vi.resetModules();
  const boot = await import('./demoBoot');
  return { ...boot, directory, userDatabase: join(directory, 'sessions.db') };
}

// Only the JSON value `true` asks for a demonstration; the text "true" does not, and is no error.
// A damaged file also leads to the user's own data, but its parse error is kept to be shown.
test.each([
  ['no settings file', null, null],
  ['a text in place of true', '{"demoMode": "true"}', null],
  ['a settings file that cannot be read', '{oops', expect.stringContaining('JSON')],
])('%s means the own data of the user', async (_, settings, error) => {
  const boot = await start(settings);
  expect(boot.getBootDatabasePath()).toBe(boot.userDatabase);
  expect([boot.isDemoBootActive(), boot.getDemoBootError()]).toEqual([false, error]);
});

test('whoever leaves a demonstration returns to their own data directory', async () => {
  const args = ['index.js', '--demo', '--halvoran-dir', '/demo', '--remote-debugging-port=0'];
  expect((await start('{"demoMode": true}')).nextStartArguments(args)).toEqual(args);
  // Now `--demo` goes, and so does `--halvoran-dir` together with the value after it; the other
  // arguments keep their order.
  const left = await start('{"demoMode": false}');
  expect(left.nextStartArguments(args)).toEqual(['index.js', '--remote-debugging-port=0']);
  // Without `--demo` the folder is the user's own choice and must stay.
  const own = ['index.js', '--halvoran-dir', '/mine'];
  expect(left.nextStartArguments(own)).toEqual(own);
});

test('a sandbox that cannot be made leaves the user with their own data', async () => {
  const boot = await start('{"demoMode": true}');
  // Git refuses a count that is no number, so building the sandbox fails. Setting it after the
  // start is early enough, because nothing is decided before the first question.
  vi.stubEnv('GIT_CONFIG_COUNT', 'broken');
  expect(boot.getBootDatabasePath()).toBe(boot.userDatabase);
  expect(boot.getDemoBootError()).toContain('GIT_CONFIG_COUNT');
});

test('a folder that is called like the sandbox keeps what lies in it', async () => {
  const directory = temporaryFolder();
  mkdirSync(join(directory, 'demo'));
  writeFileSync(join(directory, 'demo/slides.md'), 'Mine');
  expect((await start('{"demoMode": true}', directory)).isDemoBootActive()).toBe(true);
  expect(readFileSync(join(directory, 'demo/slides.md'), 'utf8')).toBe('Mine');
});

test('each demonstration begins with the same project, and decides once', async () => {
  const first = await start('{"demoMode": true}');
  const { projectPath = '' } = first.getDemoBootEnvironment() ?? {};
  // Looks into the project of the first start. The second start uses the same data directory, so
  // the path then leads to the renewed project.
  const git = (...args: string[]) => execFileSync('git', ['-C', projectPath, ...args], { encoding: 'utf8' });
  expect(first.getBootDatabasePath()).toMatch(/demo\.db$/);
  expect(first.getBootDatabasePath()).not.toBe(first.userDatabase);
  writeFileSync(join(projectPath, 'own.txt'), '');
  git('add', '-A');
  git('commit', '-qm', 'Of the last time');
  // Asking again must not build the sandbox again, which would wipe the commit.
  expect(first.isDemoBootActive()).toBe(true);
  expect(git('log', '--format=%s')).toContain('Of the last time');

  const second = await start('{"demoMode": true}', first.directory);
  expect(second.isDemoBootActive()).toBe(true);
  // An exact match, so the commit of the last time is gone and a single one is left.
  expect(git('log', '--format=%s %an %ae')).toBe('Track habits Halvoran Demo demo@halvoran.invalid\n');
  // A leftover `own.txt` would be listed here as untracked.
  expect(git('status', '--porcelain')).toBe('');
});
