import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { gitIdentityFallbackArgs } from '../../utils/gitIdentity';
import { askAboutFiles, askGit } from './askGit';
import { gitFoldersAt } from './gitFolders';
import { committingEnv } from './ownPrograms';
import { isRepositoryRoot } from './refs';

/** Installed packages can be had again, and git leaves them alone only where a .gitignore says so. */
const LEFT_OUT = ['node_modules', '.venv'].map((folder) => `:(exclude,glob)**/${folder}/**`);
const INSTALLED = /^\?\? (.*\/)?(node_modules|\.venv)\/$/;

/**
 * Puts everything in a worktree that was never committed onto its branch, whatever state it is in. Neither hooks nor a
 * signature that somebody would have to type a password for can keep it from that. Rejects when it holds a repository
 * of its own: of that, a branch keeps only the name. Nobody may work there any more.
 */
export async function commitLeftWork(worktreePath: string, message: string): Promise<void> {
  // Git would answer for the project around a folder that has lost its link.
  if (!(await isRepositoryRoot(worktreePath))) return;
  const status = await askAboutFiles(worktreePath, ['status', '--porcelain']);
  if (status.split('\n').every((line) => !line || INSTALLED.test(line))) return;
  const [folder = ''] = gitFoldersAt(worktreePath);
  rmSync(join(folder, 'index.lock'), { force: true }); // of an agent that was ended in the middle of its git
  const env = committingEnv(worktreePath);
  await askGit(worktreePath, ['add', '--update'], { env });
  await askGit(worktreePath, ['add', '--all', '--', '.', ...LEFT_OUT], { env });
  const added = await askAboutFiles(worktreePath, ['diff', '--cached', '--raw', '-z', '--diff-filter=A']);
  const inner = [...added.matchAll(/:0+ 160000 [^\0]*\0([^\0]+)/g)].map(([, path = '']) => path);
  // Or whoever removes the worktree later would find nothing left in it.
  await askGit(worktreePath, ['update-index', '--force-remove', '--', ...inner]);
  const unattended = ['-c', 'core.hooksPath=/dev/null', '-c', 'commit.gpgSign=false'];
  const identity = await gitIdentityFallbackArgs(worktreePath);
  const commit = ['commit', '--quiet', '--allow-empty', '-m', message];
  await askGit(worktreePath, [...unattended, ...identity, ...commit], { env: committingEnv(worktreePath) });
  if (inner[0]) throw new Error(`${inner[0]} is a repository of its own, which is on no branch of this one`);
}
