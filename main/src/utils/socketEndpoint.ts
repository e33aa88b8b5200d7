/** Where the sockets lie over which processes on this computer reach the program. Nobody else may enter there. */
import { createHash } from 'node:crypto';
import { chmodSync, lstatSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** The shortest limit of all systems, less the closing zero. A longer path would be cut without a word. */
export const MAX_SOCKET_PATH_BYTES = 103;
/** Not the system's own folder for temporary files, whose path can be long itself. */
export const DEFAULT_SHORT_TMP_DIR = '/tmp';

/**
 * The endpoint of this name for one data directory: a socket in its "sockets" folder, or in a short folder of the
 * user's when that path would be too long, or a named pipe on Windows. Its folder is there and private.
 */
export function prepareSocketEndpoint(
  dataDirectory: string,
  name: string,
  { shortTmpDir = DEFAULT_SHORT_TMP_DIR, platform = process.platform as NodeJS.Platform } = {},
): string {
  // Named pipes and the short folder are shared by all data directories of the user.
  const sharedName = `${createHash('sha256').update(dataDirectory).digest('hex').slice(0, 16)}-${name}`;
  if (platform === 'win32') return `\\\\.\\pipe\\halvoran-${sharedName}`;

  const path = join(dataDirectory, 'sockets', name);
  const isTooLong = Buffer.byteLength(path) > MAX_SOCKET_PATH_BYTES;
  const endpoint = isTooLong ? join(socketFallbackRoot(shortTmpDir), sharedName) : path;
  preparePrivateFolder(dirname(endpoint));
  return endpoint;
}

/** The user's own folder for sockets whose path would be too long elsewhere. */
export function socketFallbackRoot(shortTmpDir = DEFAULT_SHORT_TMP_DIR): string {
  return join(shortTmpDir, `halvoran-${process.getuid?.() ?? 'user'}`);
}

/** Creates the folder, or closes an open one. Refuses one that somebody else could have put there. */
export function preparePrivateFolder(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const found = lstatSync(folder);
  if (!found.isDirectory()) throw new Error(`socket dir ${folder} is not a directory`);
  if (process.getuid && found.uid !== process.getuid()) {
    throw new Error(`socket dir ${folder} is not owned by this user`);
  }
  if ((found.mode & 0o077) !== 0) chmodSync(folder, 0o700);
}
