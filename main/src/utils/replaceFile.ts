import { closeSync, fsyncSync, mkdirSync, openSync, renameSync, writeFileSync } from 'node:fs';
import { mkdir, open, rename } from 'node:fs/promises';
import { dirname } from 'node:path';
import { OWNER_ONLY_FILE, OWNER_ONLY_FOLDER } from './ownerOnly';

/** The file holds either its old or its new content, whenever the process or the computer stops. */
export async function replaceFile(path: string, content: string | Uint8Array): Promise<void> {
  const unfinished = `${path}.tmp`;
  await mkdir(dirname(path), OWNER_ONLY_FOLDER);
  const file = await open(unfinished, 'w', OWNER_ONLY_FILE);
  try {
    await file.writeFile(content);
    await file.sync();
  } finally {
    await file.close();
  }
  await rename(unfinished, path);
}

/** The same for a worker or a start that has nothing else to do meanwhile. */
export function replaceFileSync(path: string, content: string): void {
  const unfinished = `${path}.tmp`;
  mkdirSync(dirname(path), OWNER_ONLY_FOLDER);
  writeFileSync(unfinished, content, { mode: OWNER_ONLY_FILE });
  syncFile(unfinished);
  renameSync(unfinished, path);
}

/** Waits until the disk holds the file, however it was written. */
export function syncFile(path: string): void {
  const file = openSync(path, 'r+');
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}
