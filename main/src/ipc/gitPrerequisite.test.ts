import { execFileSync } from 'node:child_process';
import { rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { recordingLogger } from '../../../test/builders';
import { createGitPrerequisiteOps, parseGitVersion, validateGitIdentity } from './gitPrerequisite';

// The played state is read from the environment at each call, so a value left behind would make
// later calls answer with a fake.
afterEach(() => vi.unstubAllEnvs());

/**
 * Only the logger is replaced: these operations run the real git and write to the real global
 * config of the home folder.
 */
const ops = createGitPrerequisiteOps({ logger: recordingLogger() });
/**
 * The spaces are there on purpose, as the identity that comes back must be without them.
 */
const ada = { name: ' Ada ', email: ' ada@example.com ' };

test('a new user gives git a name and an address', async () => {
  expect(await ops.detect({ refresh: true })).toMatchObject({
    binary: { found: true, path: expect.stringContaining('git'), version: expect.stringMatching(/^2\./) },
    identity: { name: null, email: null },
    state: 'identity',
  });
  // Git creates this very file while it changes the config and gives up when it exists already. An
  // empty one is therefore enough to make the write fail.
  const lock = join(homedir(), '.gitconfig.lock');
  writeFileSync(lock, '');
  expect(await ops.setIdentity(ada)).toEqual({
    success: false,
    error: expect.stringMatching(/^Could not write your git identity: .*could not lock config file/s),
  });
  // Has to go before the second attempt, which would otherwise fail in the same way.
  rmSync(lock);
  const identity = { name: 'Ada', email: 'ada@example.com' };
  expect(await ops.setIdentity(ada)).toMatchObject({ success: true, data: { identity, state: 'ready' } });
});

test('a git that does not run is a missing one, until it is looked for again', async () => {
  const refreshCaches = vi.fn();
  const runGit = vi.fn().mockRejectedValue(new Error('ENOENT'));
  // A platform other than macOS and Windows is reported as linux, which the expected answer below
  // shows.
  const broken = createGitPrerequisiteOps({
    runGit,
    refreshCaches,
    platform: 'freebsd',
    logger: recordingLogger(),
  });
  expect(await broken.detect({ refresh: false })).toEqual({
    platform: 'linux',
    binary: { found: false, path: null, version: null },
    identity: { name: null, email: null },
    state: 'missing',
  });
  expect(refreshCaches).not.toHaveBeenCalled();
  // One call means that the version was asked and the two settings were not, as there is no git to
  // ask.
  expect(runGit).toHaveBeenCalledOnce();
  await broken.detect({ refresh: true });
  expect(refreshCaches).toHaveBeenCalledOnce();
});

test('a developer can play a computer without git, and nothing is written', async () => {
  const before = execFileSync('git', ['config', '--global', '--list'], { encoding: 'utf8' });
  vi.stubEnv('HALVORAN_FAKE_GIT_PREREQ', 'missing');
  expect(await ops.detect({ refresh: false })).toMatchObject({ state: 'missing', binary: { found: false } });
  // The address has no @, so it is refused even though nothing would be written.
  expect(await ops.setIdentity({ name: 'Eve', email: 'x' })).toMatchObject({ success: false });
  expect(await ops.setIdentity({ name: 'Eve', email: 'eve@example.com' })).toMatchObject({
    data: { state: 'ready', binary: { found: true }, identity: { name: 'Eve' } },
  });
  // The same text as before shows that the identity accepted above never reached git.
  expect(execFileSync('git', ['config', '--global', '--list'], { encoding: 'utf8' })).toBe(before);
});

test.each([
  [null, 'Expected { name, email }.'],
  [{ name: '  ', email: 'a@b' }, 'Enter the name git should sign commits with.'],
  [{ name: 'Ada', email: 'ada' }, 'Enter a valid email address.'],
  [{ name: 'Ada', email: 'a da@b' }, 'Enter a valid email address.'],
])('the identity %j is refused', (input, error) => {
  expect(validateGitIdentity(input)).toEqual({ ok: false, error });
});

// The version ends at the first white space, so the line break is left out and the Windows suffix
// is kept.
test.each([
  ['git version 2.45.2\n', '2.45.2'],
  ['git version 2.47.0.windows.1', '2.47.0.windows.1'],
  ['not git', null],
])('%j names the version %s', (output, version) => {
  expect(parseGitVersion(output)).toBe(version);
});
