/** Names the session a development instance was started from, when it runs inside a session's worktree. */
import { realpathSync } from 'node:fs';
import { dirname } from 'node:path';
import type { DatabaseLike } from '../../../shared/types/seams';
import { databaseIn, listDataDirectories, readForeignDatabase } from './dataDirectories';
import { getHalvoranDirectory } from './halvoranDirectory';

interface HostSession {
  name: string;
  worktreePath: string;
}

/** What follows "worktrees/" in the path of the working directory; undefined in a main checkout. */
export function getCurrentWorktreeName(folder?: string): string | undefined {
  try {
    return /worktrees[/\\](.+)$/s.exec(folder ?? process.cwd())?.[1];
  } catch (error) {
    console.log('Could not extract worktree name:', error); // the working directory is gone
    return undefined;
  }
}

/**
 * The name of the session whose worktree holds `folder`. Looks into the databases of all instances, since the one
 * that runs here is rarely the one that made the worktree.
 */
export function resolveHostSessionName(folder = process.cwd()): string | undefined {
  const places = withParents(realpathSync(folder));
  const dataDirectories = new Set([getHalvoranDirectory(), ...listDataDirectories()]);
  const sessions = [...dataDirectories].flatMap((directory) => {
    try {
      return readForeignDatabase(databaseIn(directory), (db) => sessionAt(db, places)) ?? [];
    } catch {
      return []; // no database, a busy one, or one without sessions
    }
  });
  // A worktree may lie inside a project's checkout, which has a session of its own.
  return sessions.sort((a, b) => b.worktreePath.length - a.worktreePath.length)[0]?.name;
}

/** The session of the innermost place; a living one before an archived one, then the latest. */
function sessionAt(db: DatabaseLike, places: readonly string[]): HostSession | undefined {
  const question = db.prepare<[string], HostSession>(`
    SELECT name, worktree_path AS worktreePath FROM sessions
    WHERE worktree_path = ?
    ORDER BY coalesce(archived, 0), updated_at DESC
    LIMIT 1`);
  for (const place of places) {
    const session = question.get(place);
    if (session) return session;
  }
  return undefined;
}

/** The folder and all that hold it, from the inside out. */
function withParents(folder: string): string[] {
  const parent = dirname(folder);
  return parent === folder ? [folder] : [folder, ...withParents(parent)];
}
