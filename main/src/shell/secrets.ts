import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { findKey, findKeyNow, type KeychainOptions } from './keychain';

/** Encrypts short texts with a key that the operating system's keychain keeps. */
export interface SecretStore {
  /** Fetches the key. A keychain may ask the user first, so this can take minutes. */
  loadKey(): Promise<void>;
  /** False when the system has no keychain that protects the key. Blocks while the key is not loaded. */
  isAvailable(): boolean;
  encrypt(text: string): Buffer;
  decrypt(encrypted: Buffer): string;
}

const CIPHER = 'aes-256-gcm';
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

export class KeychainSecrets implements SecretStore {
  private key: Buffer | null = null;
  private loading: Promise<Buffer | null> | null = null;

  constructor(private readonly keychain: KeychainOptions) {}

  async loadKey(): Promise<void> {
    // Two first searches at once would each make a key.
    this.loading ??= this.key ? Promise.resolve(this.key) : findKey(this.keychain);
    const found = await this.loading;
    this.loading = null;
    this.key ??= found;
  }

  isAvailable(): boolean {
    this.key ??= findKeyNow(this.keychain);
    return this.key !== null;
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
    if (!this.isAvailable() || !this.key) throw new Error('The keychain gives no key.');
    return this.key;
  }
}
