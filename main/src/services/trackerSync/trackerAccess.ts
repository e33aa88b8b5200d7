/** How the program gets at a tracker: stored keys, keys that were just entered, and folders the user has picked. */
import { randomUUID } from 'node:crypto';
import type { DatabaseLike } from '../../../../shared/types/seams';
import {
  type CredentialSource,
  type KeylessCredentials,
  providerNeedsSecret,
  type TrackerCredentials,
  type TrackerProvider,
} from '../../../../shared/types/trackerSync';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import type { SecretStore } from '../../shell';
import { errorMessage } from '../../utils/errorMessage';
import type { TrackerAdapter } from './adapterTypes';
import { TrackerConnectionNotFoundError, TrackerCredentialsError, TrackerKeychainError } from './errors';
import { type ConnectionRow, getConnection, readSecret } from './store';
import type { AdapterFactory, TrackerPlace } from './trackerClients';

export interface TrackerAccessDeps {
  db: DatabaseLike;
  secrets: SecretStore;
  adapterFactory: AdapterFactory;
  resolveProjectPath?: (projectId: number) => string | null;
  /** Null when the user picked none. */
  pickWorkspaceDirectory?: () => Promise<string | null>;
  /** Makes a workspace for a tracker without keys. */
  initializeWorkspace?: (folder: string) => Promise<void>;
}

/**
 * One folder more pushes out the oldest, whose token is refused from then on.
 */
export const MAX_PICKED_WORKSPACE_PATHS = 20;

/**
 * A stored connection goes to the adapter directly through `buildAdapter`. A `CredentialSource` is
 * first made into credentials, in which a folder appears only as a token. Tokens live in the
 * memory of this one instance, so another instance does not know them.
 */
export class TrackerAccess {
  /** By the token that the page has for each. It never sends a path. */
  private readonly pickedWorkspacePaths = new Map<string, string>();

  constructor(private readonly deps: TrackerAccessDeps) {}

  /** With `askAgain`, a keychain that stayed locked asks the user once more. */
  async buildAdapter(connection: ConnectionRow, askAgain = false): Promise<TrackerAdapter> {
    // A tracker without keys gets an empty secret and never causes the keychain to be opened.
    const isKeyed = providerNeedsSecret(connection.provider);
    const secret = isKeyed ? await this.decryptedKey(connection, askAgain) : '';
    return this.deps.adapterFactory(connection, secret);
  }

  adapterForCredentials(credentials: TrackerCredentials): TrackerAdapter {
    // Entered credentials need not belong to a stored connection, so an empty id and null stand in
    // for what only a row would have.
    const place = { id: '', provider: credentials.provider, workspace_name: null };
    if (!isKeyless(credentials)) {
      const { apiKey, baseUrl = null, workspaceSlug = null } = credentials;
      const about = { workspace_id: workspaceSlug, base_url: baseUrl, source_json: null };
      return this.deps.adapterFactory({ ...place, ...about }, apiKey);
    }
    // Packs the folder the way a stored connection holds it, so that `beadsWorkspacePath` can read
    // both alike.
    const source_json = JSON.stringify({ workspacePath: this.workspacePathForCredentials(credentials) });
    return this.deps.adapterFactory({ ...place, workspace_id: null, base_url: null, source_json }, '');
  }

  async adapterForSource(source: CredentialSource): Promise<TrackerAdapter> {
    return this.adapterForCredentials(await this.credentialsFromSource(source));
  }

  async credentialsFromSource({ credentials, connectionId }: CredentialSource): Promise<TrackerCredentials> {
    // The two sides are equal when both are missing and also when both are given, so one
    // comparison refuses either case.
    if ((credentials === undefined) === (connectionId === undefined))
      throw new Error('exactly one of credentials / connectionId');
    return credentials ?? (await this.credentialsForConnection(connectionId!));
  }

  async credentialsForConnection(connectionId: string): Promise<TrackerCredentials> {
    const connection = getConnection(this.deps.db, connectionId);
    if (!connection) throw new TrackerConnectionNotFoundError(connectionId);
    const { provider, project_id: projectId, base_url, workspace_id } = connection;
    // The path is exchanged for a token, because credentials can leave this class and a path
    // should not go with them. `workspacePathForCredentials` turns it back.
    if (provider === 'beads')
      return { provider, projectId, workspaceDirToken: this.tokenOf(requiredWorkspacePath(connection)) };
    // Asks the user again if need be, unlike `buildAdapter`, which does so only on request. What
    // is null in the row is left out, and only plane gets its workspace as a slug.
    return {
      ...{ provider, apiKey: await this.decryptedKey(connection, true) },
      ...(base_url !== null && { baseUrl: base_url }),
      ...(provider === 'plane' && workspace_id !== null && { workspaceSlug: workspace_id }),
    };
  }

  /** The only place where credentials become a folder. */
  workspacePathForCredentials({ projectId, workspaceDirToken }: KeylessCredentials): string {
    // An unknown token is an error even though the project may have a folder: falling back to it
    // would silently work in another place than the one picked.
    if (workspaceDirToken !== undefined) {
      const picked = this.pickedWorkspacePaths.get(workspaceDirToken);
      if (picked === undefined) throw new TrackerCredentialsError('Pick the folder again.');
      return picked;
    }
    // A missing resolver, null and an empty path all end in the same error.
    const path = this.deps.resolveProjectPath?.(projectId);
    if (!path) throw new TrackerCredentialsError(`Project ${projectId} has no folder.`);
    return path;
  }

  async pickWorkspace(provider: TrackerProvider): Promise<{ token: string; path: string } | null> {
    if (providerNeedsSecret(provider))
      throw new TrackerCredentialsError(
        `${provider} connections are keyed — there is no workspace folder to pick`,
      );
    const { pickWorkspaceDirectory } = this.deps;
    if (!pickWorkspaceDirectory)
      throw new TrackerCredentialsError(
        `${provider} connections need a folder picker, and this service was built without one`,
      );
    // Both checks come before this, so no dialog opens for a tracker that could not use the
    // answer. Blanks around the path are cut off, and if nothing remains, no token is made.
    const path = (await pickWorkspaceDirectory())?.trim();
    return path ? { token: this.mintWorkspaceDirToken(path), path } : null;
  }

  async initWorkspace(credentials: TrackerCredentials): Promise<void> {
    if (!isKeyless(credentials))
      throw new TrackerCredentialsError(
        `${credentials.provider} connections are keyed — there is no local workspace to initialize`,
      );
    const { initializeWorkspace } = this.deps;
    if (!initializeWorkspace)
      throw new TrackerCredentialsError('This service was built without a way to make a workspace.');
    // The folder is resolved first, so an expired token throws before anything is created.
    await initializeWorkspace(this.workspacePathForCredentials(credentials));
  }

  mintWorkspaceDirToken(path: string): string {
    // A Map lists its keys in the order they were added, so the first is the oldest. Using a token
    // does not renew it. With 20 entries, one is deleted before the new one is set, and the size
    // stays at 20.
    const [oldest] = this.pickedWorkspacePaths.keys();
    if (oldest !== undefined && this.pickedWorkspacePaths.size >= MAX_PICKED_WORKSPACE_PATHS)
      this.pickedWorkspacePaths.delete(oldest);
    const token = randomUUID();
    this.pickedWorkspacePaths.set(token, path);
    return token;
  }

  /** What is stored of a key: null for a tracker that has none. Only for what a person has started. */
  async encryptedKey(credentials: TrackerCredentials): Promise<Buffer | null> {
    if (isKeyless(credentials)) return null;
    const { secrets } = this.deps;
    // Any answer but "found" stops here, before the key is encrypted, so the caller gets nothing
    // that it could store.
    if ((await secrets.loadKey({ askAgain: true })) !== 'found')
      throw new TrackerKeychainError('The keychain gives no key, and nothing weaker may hold yours.');
    return secrets.encrypt(credentials.apiKey);
  }

  /** Asking for the same folder again and again leaves the others in the map. */
  private tokenOf(path: string): string {
    // Searches by folder, though the map is keyed by token. Minting on each call would push out
    // the folders the user picked after 20 calls.
    const known = [...this.pickedWorkspacePaths].find(([, picked]) => picked === path);
    return known?.[0] ?? this.mintWorkspaceDirToken(path);
  }

  private async decryptedKey({ id }: ConnectionRow, askAgain: boolean): Promise<string> {
    const { db, secrets } = this.deps;
    const stored = readSecret(db, id);
    // Null and an empty buffer both mean that there is no key. This is settled before the keychain
    // is touched, so nobody is asked to unlock it in vain.
    if (!stored?.length) throw new TrackerCredentialsError(`connection ${id} has no stored API key`);
    // Loading and decrypting share one `try`, so that a failure of either names the connection and
    // keeps the original error as its cause.
    try {
      await secrets.loadKey({ askAgain });
      return secrets.decrypt(stored);
    } catch (error) {
      const reason = `connection ${id}: stored API key could not be decrypted · ${errorMessage(error)}`;
      throw new TrackerCredentialsError(reason, { cause: error });
    }
  }
}

/**
 * The compiler takes this answer on trust: where it is false, callers read `apiKey`. It has to
 * stay in step with which providers have credentials without a key.
 */
function isKeyless(credentials: TrackerCredentials): credentials is KeylessCredentials {
  return !providerNeedsSecret(credentials.provider);
}

/** The folder of a connection to a tracker without keys. */
export function beadsWorkspacePath({ source_json }: Pick<TrackerPlace, 'source_json'>): string | null {
  // Whatever is not a record with a non-empty text under `workspacePath` gives null, so callers
  // have one case to handle.
  const source = parsedJson(source_json);
  const { workspacePath } = isRecord(source) ? source : {};
  return typeof workspacePath === 'string' && workspacePath !== '' ? workspacePath : null;
}

/**
 * For callers that cannot go on without a folder. The id is needed only for the message.
 */
export function requiredWorkspacePath(place: Pick<TrackerPlace, 'id' | 'source_json'>): string {
  const path = beadsWorkspacePath(place);
  if (path === null)
    throw new TrackerCredentialsError(`connection ${place.id} records no workspace: re-detect it`);
  return path;
}
