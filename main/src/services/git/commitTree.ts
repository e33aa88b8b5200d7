import { gitIdentityFallbackArgs } from '../../utils/gitIdentity';
import { askGit } from './askGit';

export async function treeOf(directory: string, commit: string): Promise<string> {
  return (await askGit(directory, ['rev-parse', '--verify', `${commit}^{tree}`])).trim();
}

/** Written directly, so that no hook adds to the message and neither index nor files take part. */
export async function commitTree(
  directory: string,
  tree: string,
  parents: readonly string[],
  message: string,
): Promise<string> {
  const identity = await gitIdentityFallbackArgs(directory);
  const signing = (await isSigningCommits(directory)) ? ['-S'] : [];
  const origins = parents.flatMap((parent) => ['-p', parent]);
  const commit = ['commit-tree', ...signing, ...origins, '-m', message, tree];
  return (await askGit(directory, [...identity, ...commit])).trim();
}

/** `commit-tree` does not look at this setting itself. */
async function isSigningCommits(directory: string): Promise<boolean> {
  const question = ['config', '--type=bool', '--default=false', '--get', 'commit.gpgSign'];
  return (await askGit(directory, question)).trim() === 'true';
}
