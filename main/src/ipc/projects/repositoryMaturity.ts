import { askGit } from '../../services/git/askGit';

/** With fewer commits a repository counts as a fresh start. */
export const ESTABLISHED_COMMITS = 10;
export const RECHECK_MS = 60_000;

const known = new Map<string, { established: boolean; checkedAt: number }>();

/**
 * Whether the repository has a real history. The project list asks this often, so a yes holds for good, and a no
 * for a while.
 */
export async function isEstablishedRepo(projectPath: string, now = Date.now()): Promise<boolean> {
  const earlier = known.get(projectPath);
  if (earlier && (earlier.established || now - earlier.checkedAt < RECHECK_MS)) return earlier.established;
  const established = (await countCommits(projectPath)) >= ESTABLISHED_COMMITS;
  known.set(projectPath, { established, checkedAt: now });
  return established;
}

/** Stops counting where the answer is clear. 0 for what is no repository. */
async function countCommits(projectPath: string): Promise<number> {
  try {
    const question = ['rev-list', '--count', `--max-count=${ESTABLISHED_COMMITS}`, 'HEAD'];
    return Number(await askGit(projectPath, question));
  } catch {
    return 0;
  }
}
