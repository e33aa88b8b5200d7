import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, extname, isAbsolute, join } from 'node:path';

const WINDOWS_ENDINGS = ['.exe', '.cmd', '.bat'];

/** The first executable of this name in the folders of `searchPath`, or null. Starts no process. */
export function findOnPath(name: string, searchPath: string): string | null {
  const names =
    process.platform === 'win32' && !extname(name) ? WINDOWS_ENDINGS.map((ending) => name + ending) : [name];
  for (const folder of searchPath.split(delimiter)) {
    // A relative entry would mean another folder in each child's working directory.
    if (!isAbsolute(folder)) continue;
    const found = names.map((candidate) => join(folder, candidate)).find(isExecutableFile);
    if (found) return found;
  }
  return null;
}

export function isExecutableFile(path: string): boolean {
  try {
    assertExecutableFile(path);
    return true;
  } catch {
    return false;
  }
}

/** Throws for what cannot be run. Folders are "executable" too, so the access check alone does not do. */
export function assertExecutableFile(path: string): void {
  accessSync(path, constants.X_OK);
  if (!statSync(path).isFile()) throw new Error(`${path} is not a file`);
}
