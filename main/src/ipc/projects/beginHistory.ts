import { askGit } from '../../services/git';
import { gitIdentityFallbackArgs } from '../../utils/gitIdentity';

/** What hardly anybody wants in a history, also where no .gitignore says so: installed packages and secrets of the machine. */
const LEFT_OUT = ['node_modules/**', '.venv/**', '.env', '.env.*'].map((path) => `:(exclude,glob)**/${path}`);

/**
 * Makes a repository of a folder, with a first commit of what is there: agents work on copies of that, and would
 * find them empty.
 */
export async function beginHistory(folder: string): Promise<void> {
  await askGit(folder, ['init']);
  await askGit(folder, ['add', '--all', '--', '.', ...LEFT_OUT]);
  const identity = await gitIdentityFallbackArgs(folder);
  await askGit(folder, [...identity, 'commit', '--allow-empty', '-m', 'Initial commit']);
}
