/*
 * These tests run `KeychainSecrets` against a scripted keychain program that the stubbed `PATH`
 * leads to. Each `newStart` acts as a restart: the new store holds no key in memory, so a key that
 * it finds has come through the keychain. `become` changes the keychain's mood between two starts,
 * while `storedKey` and `timesAsked` show what it holds and how often it was asked.
 */
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../../test/builders';
import { type KeychainMood, scriptedKeychain } from '../../../test/stand-ins/scriptedKeychain';
import { KeychainSecrets } from './secrets';

const newStart = () => new KeychainSecrets({ platform: 'linux', windowsKeyFile: '' });

function keychain(mood?: KeychainMood) {
  const scripted = scriptedKeychain(mood);
  vi.stubEnv('PATH', scripted.path);
  return scripted;
}

test('a secret can be read after a restart, and by nobody who changed it', async () => {
  const { storedKey } = keychain();
  const first = newStart();
  expect(() => first.encrypt('tök en')).toThrow('not loaded');
  // The second call comes while the first still waits, and joins its search.
  expect(await Promise.all([first.loadKey(), first.loadKey()])).toEqual(['found', 'found']);
  const encrypted = first.encrypt('tök en');
  // A fresh nonce for each call makes equal texts encrypt differently.
  expect(first.encrypt('tök en').equals(encrypted)).toBe(false);
  expect(encrypted.toString('latin1')).not.toContain('en');

  const second = newStart();
  await second.loadKey();
  expect(second.decrypt(encrypted)).toBe('tök en');
  // 64 hex digits are the 32 bytes that AES-256 needs.
  expect(storedKey()).toMatch(/^[0-9a-f]{64}$/);
  // Nonce and tag come first, so the last byte is ciphertext; one flipped bit there fails the tag
  // check.
  encrypted[encrypted.length - 1]! ^= 1;
  expect(() => second.decrypt(encrypted)).toThrow('authenticate');
  // All five bytes go to the nonce, the tag stays empty, and `setAuthTag` rejects its length.
  expect(() => second.decrypt(Buffer.from('short'))).toThrow('Invalid');
});

test('a dismissed prompt keeps the key, and stands again only when a person wants it', async () => {
  const { become, storedKey, timesAsked } = keychain();
  await newStart().loadKey();
  const key = storedKey();
  become('dismissed');
  const secrets = newStart();
  expect(await secrets.loadKey()).toBe('refused');

  const asked = timesAsked();
  expect(await secrets.loadKey()).toBe('refused');
  // Only the answer 'none' makes the store unavailable; a refusal may still be reversed.
  expect(secrets.isAvailable()).toBe(true);
  expect(() => secrets.encrypt('token')).toThrow('no key');
  expect(timesAsked()).toBe(asked);

  become('open');
  expect(await secrets.loadKey({ askAgain: true })).toBe('found');
  expect(storedKey()).toBe(key);
});

test('a keychain that hides its items while it is locked keeps the key when it opens', async () => {
  const { become, storedKey } = keychain();
  await newStart().loadKey();
  const key = storedKey();
  become('hidden');
  expect(await newStart().loadKey()).toBe('found');
  // A new key in its place would make everything encrypted so far unreadable.
  expect(storedKey()).toBe(key);
});

test.each([
  ['secret-tool: Cannot get secret of a locked object', 'refused'],
  ['Cannot autolaunch D-Bus without X11', 'none'],
])('a keychain that says "%s" is %s, and nothing is stored in it', async (failure, answer) => {
  const { storedKey } = keychain(failure);
  const secrets = newStart();
  expect(await secrets.loadKey()).toBe(answer);
  expect(secrets.isAvailable()).toBe(answer !== 'none');
  // A failure must not pass for an empty keychain, which would get a new key.
  expect(storedKey()).toBeUndefined();
});

test('a system without a keychain program has no secrets', async () => {
  vi.stubEnv('PATH', temporaryFolder());
  const secrets = newStart();
  expect(await secrets.loadKey()).toBe('none');
  expect(secrets.isAvailable()).toBe(false);
});
