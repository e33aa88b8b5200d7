/** What a quit or a crash has cut off in a repository, and how the next start ends it. */
import { existsSync, readdirSync, realpathSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { isFolderTrusted } from '../../orchestrator/permissionRules';
import { END_OF_OPTIONS } from '../../utils/commandRunner';
import { isAlive } from '../../utils/processTree';
import { askGit } from './askGit';
import { gitFoldersAt, gitFoldersOf, textOf } from './gitFolders';
import { namesOwnPrograms } from './ownPrograms';

/** Lies in git's own folder of a worktree, names the worktree, and goes with it. */
const BEGUN_REMOVAL = 'halvoran-removal';

const LANDING = 'halvoran-landing';

export interface BegunRemoval {
  worktreePath: string;
  /** The message under which what is in it joins its branch first. */
  leftWork?: string;
}

/** Answers the mark. Without one, a worktree that git cannot find any more, nothing is left to be ended. */
export function markBegunRemoval({ worktreePath, leftWork }: BegunRemoval): string | undefined {
  const [folder = '', shared] = gitFoldersAt(worktreePath);
  if (!shared) return undefined;
  const mark = join(folder, BEGUN_REMOVAL);
  try {
    writeFileSync(mark, [worktreePath, leftWork ?? []].flat().join('\0'));
    return mark;
  } catch {
    return undefined; // a full disk is a reason to remove something
  }
}

/** Removals that had begun. The user has agreed to each. */
export function listBegunRemovals(projectPath: string): BegunRemoval[] {
  return worktreeFolders(projectPath).flatMap((folder) => {
    const [worktreePath, leftWork] = textOf(join(folder, BEGUN_REMOVAL))?.split('\0') ?? [];
    if (!worktreePath || (leftWork !== undefined && !mayCommitIn(worktreePath, folder))) return [];
    return { worktreePath, leftWork };
  });
}

/** A repository that was copied may bring such a mark, which names another place, or filters that would run for it. */
function mayCommitIn(worktreePath: string, folder: string): boolean {
  const [records = ''] = gitFoldersAt(worktreePath);
  const isItsOwn = existsSync(records) && realpathSync(records) === realpathSync(folder);
  return isItsOwn && (!namesOwnPrograms(worktreePath) || isFolderTrusted(worktreePath));
}

/** A landing works in a worktree of its own for a moment; its name tells which process that was. */
export const landingFolderPrefix = (): string => `${LANDING}-${process.pid}-`;

export function listAbandonedLandings(projectPath: string): string[] {
  return linkedWorktrees(projectPath).filter((path) => {
    const [, pid] = new RegExp(`^${LANDING}-(\\d+)-`).exec(basename(path)) ?? [];
    return pid && !isAlive(Number(pid));
  });
}

/** What it has committed is either on a branch by now or will be made anew. */
export async function removeLandingPlace(repository: string, place: string): Promise<void> {
  // A git that was killed while it made the worktree has left it locked, and without a commit.
  await rm(place, { recursive: true, force: true });
  await askGit(repository, ['worktree', 'remove', '--force', '--force', END_OF_OPTIONS, place]);
}

export function linkedWorktrees(projectPath: string): string[] {
  return worktreeFolders(projectPath).flatMap((folder) => {
    const link = textOf(join(folder, 'gitdir'))?.trimEnd();
    return link ? dirname(resolve(folder, link)) : [];
  });
}

/** What git keeps for each of them. */
function worktreeFolders(projectPath: string): string[] {
  const folder = join(gitFoldersOf(projectPath).at(-1) ?? projectPath, 'worktrees');
  try {
    return readdirSync(folder).map((name) => join(folder, name));
  } catch {
    return []; // it has none
  }
}
