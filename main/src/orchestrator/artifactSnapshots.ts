/** Where the committed artifacts of a project lie, and how a prototype's page is read: agents write these files. */
import { constants } from 'node:fs';
import { open, realpath } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { MAX_PROTOTYPE_HTML_BYTES, PROTOTYPE_HTML_RELPATH } from '../../../shared/types/artifacts';
import { isWithin } from '../utils/isWithin';

/** The id as the name of one folder. Ids of our own making stay as they are. */
export function safeRunId(id: string): string {
  return id.replace(/[^A-Za-z0-9_-]/g, '_') || '_';
}

export function resolveArtifactCommitDir(projectPath: string, configuredDir: string): string {
  return resolve(projectPath, configuredDir);
}

export function snapshotDirFor(store: string, runId: string, atype: string): string {
  return join(store, safeRunId(runId), atype);
}

export function loadCommittedHtml(store: string, runId: string, atype: string): Promise<string | null> {
  return readPrototypePage(join(snapshotDirFor(store, runId, atype), 'files'));
}

/** Null for a page that is missing, too large, no plain file, or anywhere else than in the folder. */
export async function readPrototypePage(folder: string): Promise<string | null> {
  try {
    const root = await realpath(folder);
    const page = resolve(root, PROTOTYPE_HTML_RELPATH);
    if (!isWithin(await realpath(dirname(page)), root)) return null;
    // A link is refused by the open itself, and a pipe without a writer must not hold it up.
    const file = await open(page, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
    try {
      const facts = await file.stat(); // of the very file that is read
      if (!facts.isFile() || facts.size > MAX_PROTOTYPE_HTML_BYTES) return null;
      return await file.readFile('utf8');
    } finally {
      await file.close();
    }
  } catch {
    return null;
  }
}
