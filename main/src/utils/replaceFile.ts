import { randomUUID } from 'node:crypto';
import { closeSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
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

/**
 * For a file that several agents read and write at once: each reader finds one of the texts, whole. A link in the
 * file's place is replaced, and what it leads to stays.
 */
export function replaceSharedFile(path: string, content: string): void {
  const unfinished = `${path}.${process.pid}-${randomUUID()}.tmp`;
  try {
    writeFileSync(unfinished, content);
    renameSync(unfinished, path);
  } catch (error) {
    rmSync(unfinished, { force: true });
    throw error;
  }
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
