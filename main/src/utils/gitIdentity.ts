import { runGitCapture } from './commandRunner';

/** Git refuses to commit for nobody. The address reaches no mailbox. */
export const FALLBACK_GIT_IDENTITY = { name: 'Halvoran', email: 'halvoran@localhost.invalid' };

/**
 * Arguments that go before `commit` and fill in what git cannot find out about the user. An identity that git
 * knows always wins, and no configuration file changes.
 */
export async function gitIdentityFallbackArgs(directory: string): Promise<string[]> {
  const [hasName, hasEmail] = await Promise.all([
    isConfigured(directory, 'user.name'),
    isConfigured(directory, 'user.email'),
  ]);
  return [
    ...(hasName ? [] : ['-c', `user.name=${FALLBACK_GIT_IDENTITY.name}`]),
    ...(hasEmail ? [] : ['-c', `user.email=${FALLBACK_GIT_IDENTITY.email}`]),
  ];
}

async function isConfigured(directory: string, key: string): Promise<boolean> {
  try {
    const { stdout } = await runGitCapture(directory, ['config', '--get', key]);
    return stdout.trim() !== '';
  } catch {
    return false; // git exits with 1 for a key that is not set
  }
}
