import type { CommitHistoryEntry } from '../../../../shared/types/gitDiff';
import { END_OF_OPTIONS } from '../../utils/commandRunner';
import { askGit } from './askGit';
import { parseNumstatOutput } from './gitDiffParsers';

/** NUL is the one character that no message can hold. */
const FORMAT = '%x00%H%x00%an%x00%aI%x00%s';
const FIELDS = 4;

/** The commits of a range such as "main..HEAD", newest first, each with what it changed. */
export async function readCommitLog(
  worktreePath: string,
  range: string,
  limit: number,
): Promise<CommitHistoryEntry[]> {
  const question = ['log', `--max-count=${limit}`, '--numstat', `--format=${FORMAT}`, END_OF_OPTIONS, range];
  return parseCommitLog(await askGit(worktreePath, question));
}

function parseCommitLog(output: string): CommitHistoryEntry[] {
  const fields = output.split('\0').slice(1);
  const commits: CommitHistoryEntry[] = [];
  for (let start = 0; start + FIELDS <= fields.length; start += FIELDS) {
    const [hash = '', author = '', date = '', rest = ''] = fields.slice(start, start + FIELDS);
    const [message = '', ...numstat] = rest.split('\n');
    commits.push({ hash, message, author, date, stats: parseNumstatOutput(numstat) });
  }
  return commits;
}
