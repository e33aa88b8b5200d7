/** What a quit or a crash has cut off in a repository, and how the next start ends it. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { isAlive } from '../../utils/processTree';
import { askGit } from './askGit';
import { readWorktrees } from './worktreeReads';

/** Lies in git's own folder of a worktree, names the worktree, and goes with it. */
const BEGUN_REMOVAL = 'halvoran-removal';

const LANDING = 'halvoran-landing';

/** Answers the mark. Without one, a worktree that git cannot find any more, nothing is left to be ended. */
export function markBegunRemoval(worktreePath: string): string | undefined {
  try {
    const [, folder] = /^gitdir: (.+)$/m.exec(readFileSync(join(worktreePath, '.git'), 'utf8')) ?? [];
    if (!folder) return undefined;
    const mark = resolve(worktreePath, folder, BEGUN_REMOVAL);
    writeFileSync(mark, worktreePath);
    return mark;
  } catch {
    return undefined;
  }
}

/** Removals that had begun. The user has agreed to each. */
export async function listBegunRemovals(projectPath: string): Promise<string[]> {
  const gitFolder = (await askGit(projectPath, ['rev-parse', '--git-common-dir'])).trimEnd();
  const worktrees = resolve(projectPath, gitFolder, 'worktrees');
  const names = await readdir(worktrees).catch(() => []);
  const marks = names.map((name) => join(worktrees, name, BEGUN_REMOVAL)).filter((mark) => existsSync(mark));
  return marks.map((mark) => readFileSync(mark, 'utf8'));
}

/** A landing works in a worktree of its own for a moment; its name tells which process that was. */
export const landingFolderPrefix = (): string => `${LANDING}-${process.pid}-`;

export async function listAbandonedLandings(projectPath: string): Promise<string[]> {
  const worktrees = await readWorktrees(projectPath);
  return worktrees.flatMap(({ path }) => {
    const [, pid] = new RegExp(`^${LANDING}-(\\d+)-`).exec(basename(path)) ?? [];
    return pid && !isAlive(Number(pid)) ? path : [];
  });
}
