import { RunFailure, type RunOptions, runGitCapture, runGitExit } from '../../utils/commandRunner';
import { errorMessage } from '../../utils/errorMessage';
import { gitEnvIn, readingEnv } from './ownPrograms';

/** What git prints, untrimmed and free of the user's settings. */
export async function askGit(
  directory: string,
  args: readonly string[],
  options?: RunOptions,
): Promise<string> {
  return (await runGitCapture(directory, args, withGitEnv(directory, options))).stdout;
}

/** For questions about files as they are on disk. No program of the repository's own runs for them unasked. */
export async function askAboutFiles(
  directory: string,
  args: readonly string[],
  options?: RunOptions,
): Promise<string> {
  const env = { ...readingEnv(directory), ...options?.env };
  return (await runGitCapture(directory, args, { ...options, env })).stdout;
}

/** For questions that git answers with its exit status: 0 is yes, 1 is no, anything else has failed. */
export async function askGitWhether(directory: string, args: readonly string[]): Promise<boolean> {
  const { exitCode, stderr } = await runGitExit(directory, args, withGitEnv(directory));
  if (exitCode > 1) throw new Error(stderr.trim() || `git ${args[0]} ended with status ${exitCode}`);
  return exitCode === 0;
}

export function withGitEnv(directory: string, options: RunOptions = {}): RunOptions {
  return { ...options, env: { ...gitEnvIn(directory), ...options.env } };
}

/** Git's own words about a failure, or those of the error when git said nothing. */
export function gitErrorText(error: unknown): string {
  if (error instanceof RunFailure) return (error.stderr || error.stdout || error.message).trim();
  return errorMessage(error);
}
