import type { SecretStore } from '../shell';

/** The system has no place that protects a secret. Callers keep what they have stored and try again later. */
export class SecretsUnavailableError extends Error {
  override name = 'SecretsUnavailableError';

  constructor() {
    super('The secret storage of the operating system is unavailable.');
  }
}

/**
 * Makes bytes of a secret that only this user on this computer can read, and the secret of them. Nothing else
 * may be stored: there is no fallback to a weaker form.
 */
export function createSafeStorageSecret(store: SecretStore): SecretStore {
  const whileAvailable = <Result>(use: () => Result): Result => {
    if (!store.isAvailable()) throw new SecretsUnavailableError();
    return use();
  };
  return {
    loadKey: (options) => store.loadKey(options),
    isAvailable: () => store.isAvailable(),
    encrypt: (text) => whileAvailable(() => store.encrypt(text)),
    decrypt: (encrypted) => whileAvailable(() => store.decrypt(encrypted)),
  };
}
