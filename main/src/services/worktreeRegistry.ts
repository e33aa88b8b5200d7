import { realpath } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { WorktreeRegistryEntry, WorktreeTag } from '../../../shared/types/systemSnapshot';
import type { DatabaseService } from '../database';
import { isWithin } from '../utils/isWithin';
import type { WorktreeManager } from './worktreeManager';

/** What the other instances of the program on this machine say. */
export interface SiblingClaims {
  claimedPaths: ReadonlyMap<string, unknown>;
  unreadableDataDirs: readonly string[];
}

export interface WorktreeRegistryDeps {
  database: Pick<DatabaseService, 'getAllProjects' | 'getSessionWorktreeRefs' | 'getRunWorktreeRefs'>;
  worktreeManager: Pick<WorktreeManager, 'listWorktrees' | 'getRepositoryCheckout' | 'getWorktreeFolders'>;
  readSiblingClaims?: () => Promise<SiblingClaims>;
}

/** Every worktree that git lists for the project, with its owner. Stored nowhere. */
export async function loadWorktreeRegistry(
  { database, worktreeManager, readSiblingClaims }: WorktreeRegistryDeps,
  project: { id: number; path: string; worktree_folder: string | null },
): Promise<WorktreeRegistryEntry[]> {
  const [worktrees, repository, claims] = await Promise.all([
    worktreeManager.listWorktrees(project.path),
    worktreeManager.getRepositoryCheckout(project.path),
    readSiblingClaims?.(),
  ]);
  const pathsOf = (rows: { worktree_path: string }[]) => rows.map((row) => row.worktree_path);
  // Git lists all worktrees of a repository, in which several projects may lie.
  const ofOtherProjects = database
    .getAllProjects()
    .filter(({ id }) => id !== project.id)
    .flatMap(({ id, path }) => [
      path,
      ...pathsOf(database.getSessionWorktreeRefs(id)),
      ...pathsOf(database.getRunWorktreeRefs(id)),
    ]);
  const sessions = database.getSessionWorktreeRefs(project.id);
  const runs = database.getRunWorktreeRefs(project.id);

  const ownFolders = worktreeManager.getWorktreeFolders(project.path, project.worktree_folder);

  const placeOf = await resolvePlaces([
    project.path,
    repository.path,
    ...ownFolders,
    ...worktrees.map(({ path }) => path),
    ...ofOtherProjects,
    ...pathsOf(sessions),
    ...pathsOf(runs),
    ...(claims?.claimedPaths.keys() ?? []),
  ]);
  const sessionAt = new Map(sessions.map(({ id, worktree_path }) => [placeOf(worktree_path), id]));
  const runAt = new Map(runs.map(({ id, worktree_path }) => [placeOf(worktree_path), id]));
  const otherProjectPlaces = new Set(ofOtherProjects.map(placeOf));
  const claimedPlaces = new Set([...(claims?.claimedPaths.keys() ?? [])].map(placeOf));

  const checkouts = [project.path, repository.path].map(placeOf);
  const claimedTag = (place: string): WorktreeTag | undefined => {
    if (place === checkouts[0]) return 'project-checkout';
    if (sessionAt.has(place)) return 'session-owned';
    if (runAt.has(place)) return 'run-owned';
    if (otherProjectPlaces.has(place)) return 'other-project';
    if (checkouts.includes(place)) return 'project-checkout'; // the project is one of its worktrees
    return claimedPlaces.has(place) ? 'sibling-owned' : undefined;
  };
  const unclaimedTag = (place: string): WorktreeTag => {
    if (!ownFolders.some((folder) => isWithin(place, placeOf(folder)))) return 'made-elsewhere';
    return claims?.unreadableDataDirs.length ? 'unknown-owner' : 'orphaned';
  };
  const workplaces = worktrees
    .map(({ path }) => placeOf(path))
    .filter((place) => !checkouts.includes(place) && claimedTag(place));
  /** What an agent has made inside its worktree belongs to its work. */
  const ownerPlaceOf = (place: string) =>
    claimedTag(place) ? place : (workplaces.find((around) => isWithin(place, around)) ?? place);

  return worktrees.map((worktree) => {
    const place = ownerPlaceOf(placeOf(worktree.path));
    const owner = { sessionId: sessionAt.get(place) ?? null, runId: runAt.get(place) ?? null };
    return { ...worktree, tag: claimedTag(place) ?? unclaimedTag(place), ...owner };
  });
}

/** Equal for two spellings of one path. Links are not followed. */
export function worktreePathKey(path: string): string {
  const absolute = resolve(path);
  return process.platform === 'win32' ? absolute.replaceAll('\\', '/').toLowerCase() : absolute;
}

/** Git names a worktree by its real path, the database by the one through which the user opened the project. */
async function resolvePlaces(paths: readonly string[]): Promise<(path: string) => string> {
  const places = new Map<string, string>();
  await Promise.all(
    [...new Set(paths)].map(async (path) => {
      places.set(path, worktreePathKey(await realpath(path).catch(() => path)));
    }),
  );
  return (path) => places.get(path) ?? worktreePathKey(path);
}
