/** Encrypts short texts with a key that the operating system's keychain keeps. */
export interface SecretStore {
  /** Fetches the key. A keychain may ask the user first, so this can take minutes. */
  loadKey(): Promise<void>;
  /** False when the system has no keychain that protects the key. */
  isAvailable(): boolean;
  encrypt(text: string): Buffer;
  decrypt(encrypted: Buffer): string;
}
