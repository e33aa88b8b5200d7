import { runGitCapture } from '../../utils/commandRunner';
import { askGit, gitErrorText } from './askGit';
import { GIT_ENV } from './gitEnv';
import { allOutput, PushError } from './landingErrors';
import { checkedOutBranch, isRepositoryRoot } from './refs';

/** Pushes the current branch to the one of the same name on `origin`, and remembers that as its upstream. */
export async function gitPush(worktreePath: string): Promise<{ output: string }> {
  try {
    if (!(await isRepositoryRoot(worktreePath))) throw new Error(`There is no worktree at ${worktreePath}.`);
    const pushed = await runGitCapture(worktreePath, ['push', '-u', 'origin', 'HEAD'], { env: GIT_ENV });
    // With -u, standard output only tells of the upstream; whether anything was sent is on standard error.
    return { output: allOutput(pushed) || 'Push completed successfully' };
  } catch (error) {
    throw new PushError(worktreePath, gitErrorText(error), error);
  }
}

export async function getRemoteUrlAndBranch(
  worktreePath: string,
): Promise<{ remoteUrl: string; branchName: string }> {
  const url = (await askGit(worktreePath, ['remote', 'get-url', 'origin'])).trim();
  return { remoteUrl: withoutCredentials(url), branchName: await checkedOutBranch(worktreePath) };
}

/** Some remotes carry an access token, and this address is shown and opened in a browser. */
function withoutCredentials(url: string): string {
  return url.replace(/^(https?:\/\/)[^/@]*@/, '$1');
}
