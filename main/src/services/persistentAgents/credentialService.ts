import { createHash } from 'node:crypto';
import {
  type CredentialVendor,
  PERSISTENT_AGENT_MAX_DISPLAY_NAME,
} from '../../../../shared/types/persistentAgents';
import {
  CredentialNotFoundError,
  type CredentialReference,
  type CredentialRow,
  type ForgetResult,
  InvalidAgentInputError,
  type PersistentAgentStore,
} from '../../orchestrator/persistentAgents';

export interface CredentialServiceDeps {
  store: PersistentAgentStore;
  /** With the secret storage of the operating system. */
  encrypt: (secret: string) => Promise<Buffer>;
  decrypt: (cipher: Buffer) => Promise<string>;
}

/** Keeps the user's keys to the interfaces of vendors. They leave it only for the call that needs them. */
export class CredentialService {
  constructor(private readonly deps: CredentialServiceDeps) {}

  async add(vendor: CredentialVendor, label: string, secret: string): Promise<{ id: string }> {
    const name = label.trim();
    if (name === '' || name.length > PERSISTENT_AGENT_MAX_DISPLAY_NAME) {
      throw new InvalidAgentInputError('Give the key a name of up to 80 characters.', { field: 'label' });
    }
    const sealed = await this.seal(secret);
    return this.deps.store.insertCredential({ vendor, label: name, ...sealed });
  }

  /** Connections that failed with the old key are tried once more. */
  async rotate(id: string, secret: string): Promise<{ version: number; reopenedConnectionIds: string[] }> {
    const { cipher, fingerprint } = await this.seal(secret);
    return this.deps.store.rotateCredential(id, cipher, fingerprint);
  }

  /** Refuses while agents use the key, unless they shall be left without it. */
  forget(id: string, detach: boolean): Promise<ForgetResult> {
    return this.deps.store.forgetCredential(id, detach);
  }

  require(id: string): CredentialRow {
    const row = this.deps.store.getCredentialRow(id);
    if (row) return row;
    throw new CredentialNotFoundError(id);
  }

  /** For a connector, during a call. */
  async reveal({ id }: CredentialReference): Promise<string> {
    return this.deps.decrypt(this.require(id).secret_ciphertext);
  }

  private async seal(secret: string): Promise<{ cipher: Buffer; fingerprint: string }> {
    const key = secret.trim();
    if (key === '') throw new InvalidAgentInputError('Paste the key first.', { field: 'secret' });
    const fingerprint = createHash('sha256').update(key).digest('hex').slice(0, 8);
    return { cipher: await this.deps.encrypt(key), fingerprint };
  }
}
