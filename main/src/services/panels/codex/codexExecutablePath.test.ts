/*
 * Checks how the native Codex executable is looked up and how its tools get onto the PATH. An
 * installation is played through replaced sources: a resolver that makes up package paths, and a
 * file system that knows a manifest and two entries. The cases begin with a sound installation and
 * spoil one thing at a time, so each refusal can be tied to its own message. The PATH cases call
 * their function directly, with the platform as an argument.
 */
import { posix } from 'node:path';
import { expect, test } from 'vitest';
import { installedCodex } from '../../../../../test/agents';
import {
  CODEX_EXECUTABLE_VERSION,
  prependCodexPathToEnvironment,
  resolveCodexExecutablePath,
} from './codexExecutablePath';

const target = 'aarch64-apple-darwin';
const folder = `/packages/@openai/codex-darwin-arm64/vendor/${target}`;
const manifest = {
  layoutVersion: 1,
  version: CODEX_EXECUTABLE_VERSION,
  target,
  entrypoint: 'bin/codex',
  pathDir: 'codex-path',
};

/** An installation for a Mac; `changes` says what is wrong with it. */
function resolveOnMac(
  changes: { manifest?: string | object; executable?: 'folder' | 'locked'; pathDir?: 'file' } = {},
) {
  // A string stands for the whole text of the manifest, so that it can be broken JSON; an object
  // only replaces fields of the sound one.
  const text =
    typeof changes.manifest === 'string'
      ? changes.manifest
      : JSON.stringify({ ...manifest, ...changes.manifest });
  // A path that is not listed here is neither a file nor a folder.
  const kinds: Record<string, string> = {
    [`${folder}/bin/codex`]: changes.executable === 'folder' ? 'folder' : 'file',
    [`${folder}/codex-path`]: changes.pathDir ?? 'folder',
  };
  return resolveCodexExecutablePath({
    platform: 'darwin',
    arch: 'arm64',
    resolvePackageJson: (name) => posix.join('/packages', name, 'package.json'),
    fileSystem: {
      readText: () => text,
      stat: (path) => ({ isFile: () => kinds[path] === 'file', isDirectory: () => kinds[path] === 'folder' }),
      assertExecutable: (path) => {
        // The tools folder goes through the same check, so only the path of the executable may
        // fail here.
        if (changes.executable === 'locked' && path.endsWith('bin/codex')) throw new Error('EACCES');
      },
    },
  });
}

test('an installation of the right version is found, whatever else its manifest says', () => {
  expect(resolveOnMac({ manifest: { variant: 'other' } })).toEqual({
    executablePath: `${folder}/bin/codex`,
    pathDir: `${folder}/codex-path`,
    version: CODEX_EXECUTABLE_VERSION,
    target,
  });
  expect(installedCodex()).toMatchObject({ version: CODEX_EXECUTABLE_VERSION });
});

// 0.159.20 begins with 0.159.2, so this case fails if versions are ever compared by their
// beginning. The pattern spells the wanted version out and has to change along with the constant.
test.each([
  ['a later release', { manifest: { version: '0.159.20' } }, /json: version must be 0\.159\.2$/],
  ['another layout', { manifest: { layoutVersion: 2 } }, /: layoutVersion must be 1$/],
  ['a damaged manifest', { manifest: '{' }, /: malformed JSON: /],
  ['a manifest that is no object', { manifest: '[]' }, /: expected a JSON object$/],
  ['a folder for an executable', { executable: 'folder' }, /^Codex executable is not a regular file: /],
  [
    'an executable that may not run',
    { executable: 'locked' },
    /^Codex executable is not executable at .*: EACCES$/,
  ],
  ['a file for its tools', { pathDir: 'file' }, /^Codex PATH directory is not a directory: /],
] as const)('%s is refused in words', (_, changes, message) => {
  expect(() => resolveOnMac(changes)).toThrow(message);
});

test('a missing installation names the package', () => {
  // Already the look-up of the main package fails here, yet the message has to name the platform's
  // package as well.
  const resolvePackageJson = () => {
    throw new Error('it is not installed');
  };
  expect(() => resolveCodexExecutablePath({ platform: 'linux', arch: 'x64', resolvePackageJson })).toThrow(
    'Cannot resolve Codex native package @openai/codex-linux-x64 through @openai/codex: it is not installed',
  );
});

// The spelling `Path` has to survive, and an empty environment must not leave a separator at the
// end.
test.each([
  ['linux', { PATH: '/usr/bin', HOME: '/home/u' }, { PATH: '/codex:/usr/bin', HOME: '/home/u' }],
  ['win32', { Path: 'C:\\Windows' }, { Path: '/codex;C:\\Windows' }],
  ['linux', {}, { PATH: '/codex' }],
])('on %s the tools of Codex come first on the PATH of %j', (platform, before, after) => {
  expect(prependCodexPathToEnvironment(before, '/codex', platform)).toEqual(after);
});
