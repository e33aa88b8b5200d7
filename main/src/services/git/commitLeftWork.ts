import { gitIdentityFallbackArgs } from '../../utils/gitIdentity';
import { askAboutFiles } from './askGit';
import { isRepositoryRoot } from './refs';

/**
 * Puts everything in a worktree that was never committed onto its branch, whatever state it is in. Neither hooks nor a
 * signature that somebody would have to type a password for can keep it from that.
 */
export async function commitLeftWork(worktreePath: string, message: string): Promise<void> {
  // Git would answer for the project around a folder that has lost its link.
  if (!(await isRepositoryRoot(worktreePath))) return;
  if (!(await askAboutFiles(worktreePath, ['status', '--porcelain']))) return;
  await askAboutFiles(worktreePath, ['add', '--all']);
  const unattended = ['-c', 'core.hooksPath=/dev/null', '-c', 'commit.gpgSign=false'];
  const identity = await gitIdentityFallbackArgs(worktreePath);
  const commit = ['commit', '--quiet', '--allow-empty', '-m', message];
  await askAboutFiles(worktreePath, [...unattended, ...identity, ...commit]);
}
