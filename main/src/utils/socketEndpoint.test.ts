/*
 * Checks on real folders where a socket is placed and that its folder is closed to others. Long
 * data directories must lead to short, distinct paths.
 */
import { chmodSync, mkdirSync, statSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/builders';
import { MAX_SOCKET_PATH_BYTES, preparePrivateFolder, prepareSocketEndpoint } from './socketEndpoint';

const modeOf = (folder: string) => statSync(folder).mode & 0o777;

test('an endpoint lies in a folder that only its user may enter', () => {
  const data = temporaryFolder();
  mkdirSync(join(data, 'sockets'));
  // Set explicitly, because the umask may narrow the mode given to `mkdir`. Creating an existing
  // folder again does not change its mode, so it must be closed separately.
  chmodSync(join(data, 'sockets'), 0o755);
  expect(prepareSocketEndpoint(data, 'orch.sock')).toBe(join(data, 'sockets/orch.sock'));
  expect(modeOf(join(data, 'sockets'))).toBe(0o700);

  const elsewhere = temporaryFolder();
  // The target is a proper folder of the same user, so only a look at the link itself can refuse
  // it.
  symlinkSync(elsewhere, join(data, 'link'));
  expect(() => preparePrivateFolder(join(data, 'link'))).toThrow('is not a directory');
});

test('a data directory with a long path has its sockets in a short one, apart from others', () => {
  const shortTmpDir = temporaryFolder();
  // The name with `/sockets/orch.sock` has at least 118 bytes, more than the 103 allowed.
  const long = join(temporaryFolder(), 'a'.repeat(100));
  const endpoints = [long, `${long}b`].map((data) =>
    prepareSocketEndpoint(data, 'orch.sock', { shortTmpDir }),
  );
  expect(new Set(endpoints).size).toBe(2);
  for (const endpoint of endpoints) {
    expect(endpoint.length).toBeLessThanOrEqual(MAX_SOCKET_PATH_BYTES);
    expect(modeOf(dirname(endpoint))).toBe(0o700);
  }
  expect(prepareSocketEndpoint(long, 'orch.sock', { platform: 'win32' })).toMatch(/^\\\\\.\\pipe\\halvoran-/);
});
