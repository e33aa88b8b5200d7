import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../../test/builders';
import { KeychainSecrets } from './secrets';

/** A `secret-tool` on PATH that keeps one secret in a file, or fails as the real one does. */
function scriptedKeychain(failure?: string) {
  const folder = temporaryFolder();
  const stored = join(folder, 'stored');
  const tool = join(folder, 'secret-tool');
  const keep = `case "$1" in store) cat > '${stored}' ;; lookup) cat '${stored}' 2>/dev/null || exit 1 ;; esac`;
  writeFileSync(tool, `#!/bin/sh\n${failure ? `echo '${failure}' >&2; exit 1` : keep}\n`);
  chmodSync(tool, 0o755);
  vi.stubEnv('PATH', `${folder}:/usr/bin:/bin`);
  return { stored, secrets: () => new KeychainSecrets({ platform: 'linux', windowsKeyFile: '' }) };
}

test('a secret can be read after a restart, and by nobody who changed it', async () => {
  const { secrets, stored } = scriptedKeychain();
  const first = secrets();
  await first.loadKey();
  const encrypted = first.encrypt('tök en');
  expect(first.encrypt('tök en').equals(encrypted)).toBe(false);
  expect(encrypted.toString('latin1')).not.toContain('en');

  expect(secrets().decrypt(encrypted)).toBe('tök en');
  expect(readFileSync(stored, 'utf8')).toMatch(/^[0-9a-f]{64}$/);
  encrypted[encrypted.length - 1]! ^= 1;
  expect(() => secrets().decrypt(encrypted)).toThrow('authenticate');
  expect(() => secrets().decrypt(Buffer.from('short'))).toThrow('Invalid');
});

test.each(['secret-tool: Cannot get secret of a locked object', 'Cannot autolaunch D-Bus without X11'])(
  'a keychain that says "%s" is not available, and nothing is stored in it',
  async (failure) => {
    const { secrets, stored } = scriptedKeychain(failure);
    const store = secrets();
    await store.loadKey();
    expect(store.isAvailable()).toBe(false);
    expect(() => store.encrypt('token')).toThrow('no key');
    expect(existsSync(stored)).toBe(false);
  },
);

test('a system without a keychain program has no secrets', () => {
  vi.stubEnv('PATH', temporaryFolder());
  expect(new KeychainSecrets({ platform: 'linux', windowsKeyFile: '' }).isAvailable()).toBe(false);
});
