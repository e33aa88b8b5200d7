import { type Dirent, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';

/**
 * The regular files below a folder; none when there is no such folder. Links are left alone: the frameworks of a
 * macOS bundle are full of links to their own versions.
 */
export function listFiles(folder: string): string[] {
  return readFolder(folder).flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return listFiles(path);
    return entry.isFile() ? [path] : [];
  });
}

function readFolder(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}

export function computeDirectorySize(folder: string): number {
  return listFiles(folder).reduce((bytes, file) => bytes + statSync(file).size, 0);
}
