import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { findKey, type KeychainAnswer, type KeychainOptions } from './keychain';

/** Encrypts short texts with a key that the operating system's keychain keeps. */
export interface SecretStore {
  /**
   * Fetches the key, which the others need: await it before them. Only this one asks the keychain, and a keychain
   * may ask the user, so it can take minutes. It asks once. `askAgain` is for a person who wants another try.
   */
  loadKey(options?: { askAgain?: boolean }): Promise<KeychainAnswer['kind']>;
  /** False when `loadKey` found no keychain that protects the key. */
  isAvailable(): boolean;
  encrypt(text: string): Buffer;
  decrypt(encrypted: Buffer): string;
}

const CIPHER = 'aes-256-gcm';
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

export class KeychainSecrets implements SecretStore {
  private answer: KeychainAnswer | undefined;
  private asking: Promise<KeychainAnswer> | undefined;

  constructor(private readonly keychain: KeychainOptions) {}

  async loadKey({ askAgain = false } = {}): Promise<KeychainAnswer['kind']> {
    const isSettled = this.answer && (this.answer.kind === 'found' || !askAgain);
    if (!isSettled) {
      // Two first searches at once would each make a key.
      this.asking ??= findKey(this.keychain).finally(() => {
        this.asking = undefined;
      });
      this.answer = await this.asking;
    }
    return this.answer!.kind;
  }

  isAvailable(): boolean {
    return this.answer?.kind !== 'none';
  }

  encrypt(text: string): Buffer {
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv(CIPHER, this.loadedKey(), nonce);
    const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([nonce, cipher.getAuthTag(), encrypted]);
  }

  decrypt(encrypted: Buffer): string {
    const nonce = encrypted.subarray(0, NONCE_BYTES);
    const decipher = createDecipheriv(CIPHER, this.loadedKey(), nonce, { authTagLength: TAG_BYTES });
    decipher.setAuthTag(encrypted.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
    const text = decipher.update(encrypted.subarray(NONCE_BYTES + TAG_BYTES));
    return Buffer.concat([text, decipher.final()]).toString('utf8');
  }

  private loadedKey(): Buffer {
    if (this.answer?.kind === 'found') return this.answer.key;
    throw new Error(this.answer ? 'The keychain gives no key.' : 'The key of the secrets is not loaded yet.');
  }
}
