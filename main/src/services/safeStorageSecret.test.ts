/*
 * Checks the wrapper around the system's secret store with a fake keychain, which marks text with
 * a prefix instead of encrypting it.
 */
import { expect, test } from 'vitest';
import type { SecretStore } from '../shell';
import { createSafeStorageSecret } from './safeStorageSecret';

function keychain(isAvailable: boolean): SecretStore {
  return {
    loadKey: async () => (isAvailable ? 'found' : 'none'),
    isAvailable: () => isAvailable,
    encrypt: (text) => Buffer.from(`locked:${text}`),
    decrypt: (encrypted) => {
      const [mark, text] = encrypted.toString().split(':');
      if (mark !== 'locked' || !text) throw new Error('These bytes are not mine.');
      return text;
    },
  };
}

test('a secret comes back as it went in, and foreign bytes are an ordinary error', () => {
  const secret = createSafeStorageSecret(keychain(true));
  expect(secret.decrypt(secret.encrypt('my key'))).toBe('my key');
  // The plain name `Error` matters: foreign bytes must not look like a keychain that is missing
  // for the moment.
  expect(() => secret.decrypt(Buffer.from('x'))).toThrow(expect.objectContaining({ name: 'Error' }));
});

test('without a keychain nothing is encrypted in a weaker way', () => {
  const secret = createSafeStorageSecret(keychain(false));
  const unavailable = expect.objectContaining({ name: 'SecretsUnavailableError' });
  expect(() => secret.encrypt('my key')).toThrow(unavailable);
  // The fake could read these bytes, so the refusal comes from the availability check alone.
  expect(() => secret.decrypt(Buffer.from('locked:my key'))).toThrow(unavailable);
});
