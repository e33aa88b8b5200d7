import type { DiffGroup, DiffGroupsResult, DiffScope, FileCounts } from '../../../../shared/types/gitDiff';
import { END_OF_OPTIONS } from '../../utils/commandRunner';
import { askAboutFiles, askGit } from './askGit';
import { parseNumstatZ } from './gitDiffParsers';
import { countRows, readUntrackedFiles } from './untrackedFiles';

/** Asks git once for each scope: one diff cannot hold two versions of the same file. */
export async function getDiffGroups(
  worktreePath: string,
  untrackedFiles: Promise<string[]>,
  resolvedBase: string | null,
): Promise<DiffGroupsResult> {
  const [unstaged, staged, untracked, committed] = await Promise.all([
    trackedGroup(worktreePath, 'unstaged', []),
    // An unmerged file belongs to the unstaged ones only.
    trackedGroup(worktreePath, 'staged', ['--cached', '--diff-filter=u']),
    untrackedFiles.then((files) => untrackedGroup(worktreePath, files)),
    resolvedBase ? committedGroup(worktreePath, resolvedBase) : null,
  ]);
  return {
    groups: [unstaged, staged, untracked, committed ?? emptyGroup('committed')],
    committedUnavailable: committed === null,
  };
}

/**
 * Null without a common ancestor. Compared with the base itself, a base that moved on would show its own changes
 * backwards.
 */
async function committedGroup(worktreePath: string, base: string): Promise<DiffGroup | null> {
  try {
    const ancestor = await askGit(worktreePath, ['merge-base', END_OF_OPTIONS, base, 'HEAD']);
    return await trackedGroup(worktreePath, 'committed', [END_OF_OPTIONS, ancestor.trim(), 'HEAD']);
  } catch {
    return null;
  }
}

async function trackedGroup(
  worktreePath: string,
  scope: DiffScope,
  comparison: readonly string[],
): Promise<DiffGroup> {
  const output = await askAboutFiles(worktreePath, ['diff', '--numstat', '-z', ...comparison]);
  return { scope, ...parseNumstatZ(output) };
}

async function untrackedGroup(worktreePath: string, files: string[]): Promise<DiffGroup> {
  const fileStats = new Map<string, FileCounts>();
  let additions = 0;
  for await (const { file, content } of readUntrackedFiles(worktreePath, files)) {
    const rows = countRows(content);
    fileStats.set(file, {
      additions: rows,
      deletions: 0,
      ...((content === '' || content.endsWith('\n')) && { hasEmptyLastRow: true }),
    });
    additions += rows;
  }
  const scope = 'untracked';
  return { scope, files, additions, deletions: 0, fileStats: Object.fromEntries(fileStats) };
}

const emptyGroup = (scope: DiffScope): DiffGroup => ({
  scope,
  files: [],
  additions: 0,
  deletions: 0,
  fileStats: {},
});
