import type {
  CommitHistoryEntry,
  DiffGroupsResult,
  DiffStatsAgainstRef,
  GitDiffResult,
  WorktreeStatusEntry,
} from '../../../shared/types/gitDiff';
import type { LoggerLike } from '../../../shared/types/seams';
import { END_OF_OPTIONS } from '../utils/commandRunner';
import * as git from './git';
import { noChanges, parseNumstat } from './git/gitDiffParsers';
import { countUntrackedAdditions, createDiffForUntrackedFiles } from './git/untrackedFiles';
import { isOperationalFailure } from './gitPlumbingCommands';

export { resolveGitRefToSha } from './git';
export { createUntrackedFileDiffBlock } from './git/untrackedFiles';

const nothing = (): git.Changes => ({ diff: '', changedFiles: [], stats: noChanges() });

/**
 * What changed in a worktree. Where git refuses to compare, nothing changed; a git that did not finish is an error,
 * or a turn that changed plenty would be stored as one that changed nothing.
 */
export class GitDiffManager {
  constructor(private readonly logger: LoggerLike = console) {}

  /** Everything since the last commit. Cumulative until the next one. */
  async captureWorkingDirectoryDiff(worktreePath: string): Promise<GitDiffResult> {
    const beforeHash = await this.getCurrentCommitHash(worktreePath);
    return { ...(await this.captureSince(worktreePath, beforeHash || 'HEAD')), beforeHash };
  }

  /** Everything since `ref`, whether it was committed or not. */
  async captureDiffAgainstRef(worktreePath: string, ref: string): Promise<GitDiffResult> {
    return { ...(await this.captureSince(worktreePath, ref)), beforeHash: ref };
  }

  /** Only what was committed between the two. */
  async captureCommitDiff(
    worktreePath: string,
    fromCommit: string,
    toCommit = 'HEAD',
  ): Promise<GitDiffResult> {
    const isHead = toCommit === '' || toCommit === 'HEAD';
    const afterHash = isHead ? await this.getCurrentCommitHash(worktreePath) : toCommit;
    const changes = await this.capture(worktreePath, () =>
      git.readChanges(worktreePath, ['diff'], `${fromCommit}..${afterHash}`),
    );
    return { ...changes, beforeHash: fromCommit, afterHash };
  }

  async getCommitDiff(worktreePath: string, commitHash: string): Promise<GitDiffResult> {
    try {
      const changes = await git.readChanges(worktreePath, ['show', '--format='], commitHash);
      return { ...changes, beforeHash: `${commitHash}~1`, afterHash: commitHash };
    } catch (error) {
      this.logger.error(`Failed to get commit diff for ${commitHash}`, { error: git.gitErrorText(error) });
      return nothing();
    }
  }

  /** What those commits since `ref` changed whose message names the task, one after the other. */
  async getDiffOfTask(worktreePath: string, ref: string, taskRef: string): Promise<GitDiffResult> {
    const name = taskRef.replace(/[^\w-]/g, '.');
    const hashes = await git.askGit(worktreePath, [
      ...['log', '--format=%H', '--reverse', '--extended-regexp'],
      `--grep=(^|[^[:alnum:]-])${name}($|[^[:alnum:]-])`, // TASK-1 is not TASK-10
      ...[END_OF_OPTIONS, `${ref}..HEAD`],
    ]);
    const commits = await Promise.all(
      hashes.split('\n').flatMap((hash) => (hash ? [this.getCommitDiff(worktreePath, hash)] : [])),
    );
    const stats = noChanges();
    for (const commit of commits) {
      stats.additions += commit.stats.additions;
      stats.deletions += commit.stats.deletions;
    }
    const changedFiles = [...new Set(commits.flatMap((commit) => commit.changedFiles))];
    stats.filesChanged = changedFiles.length;
    return { diff: commits.map(({ diff }) => diff).join(''), stats, changedFiles };
  }

  /** What the branch committed since it left the remote's main branch, or else the uncommitted changes. */
  async getCombinedDiff(worktreePath: string, mainBranch: string): Promise<GitDiffResult> {
    const origin = `origin/${mainBranch}`;
    try {
      const changes = await git.readChanges(worktreePath, ['diff'], `${origin}...HEAD`);
      return { ...changes, beforeHash: origin, afterHash: 'HEAD' };
    } catch (error) {
      this.logger.warn(`Could not get combined diff in ${worktreePath}:`, { error: git.gitErrorText(error) });
      return this.captureWorkingDirectoryDiff(worktreePath);
    }
  }

  /**
   * The numbers of `captureDiffAgainstRef` without its text, for those who ask every few seconds. Rejects when git
   * cannot count.
   */
  async getDiffStatsAgainstRef(worktreePath: string, ref = 'HEAD'): Promise<DiffStatsAgainstRef> {
    const commit = await git.findCommit(worktreePath, ref);
    if (!commit) {
      this.logger.warn(`Could not resolve ref "${ref}" for diff stats in ${worktreePath}`);
      return { stats: noChanges(), changedFiles: [] };
    }
    const [numstat, untracked] = await Promise.all([
      git.askAboutFiles(worktreePath, ['diff', '--numstat', END_OF_OPTIONS, commit]),
      this.getUntrackedFiles(worktreePath),
    ]);
    const { files, additions, deletions } = parseNumstat(numstat);
    const changedFiles = [...files, ...untracked];
    const untrackedAdditions = await countUntrackedAdditions(worktreePath, untracked);
    const stats = { additions: additions + untrackedAdditions, deletions, filesChanged: changedFiles.length };
    return { stats, changedFiles };
  }

  /** The changes by where they stand: unstaged, staged, untracked, and committed since `resolvedBase`. */
  getDiffGroups(worktreePath: string, resolvedBase: string | null): Promise<DiffGroupsResult> {
    return git.getDiffGroups(worktreePath, this.getUntrackedFiles(worktreePath), resolvedBase);
  }

  getWorktreeStatus(worktreePath: string): Promise<WorktreeStatusEntry[]> {
    return git.getWorktreeStatus(worktreePath);
  }

  /** The commits that the main branch lacks, newest first. Rejects when there is no such branch. */
  getCommitHistory(worktreePath: string, limit: number, mainBranch: string): Promise<CommitHistoryEntry[]> {
    return git.readCommitLog(worktreePath, `${mainBranch}..HEAD`, limit);
  }

  /** Empty before the first commit. */
  async getCurrentCommitHash(worktreePath: string): Promise<string> {
    return (await git.resolveGitRefToSha(worktreePath, 'HEAD')) ?? '';
  }

  async hasChanges(worktreePath: string): Promise<boolean> {
    try {
      return (await git.getWorktreeStatus(worktreePath)).length > 0;
    } catch (error) {
      this.logger.warn(`Could not check git status in ${worktreePath}`, { error: git.gitErrorText(error) });
      return false;
    }
  }

  async getUntrackedFiles(worktreePath: string): Promise<string[]> {
    try {
      return await git.listUntrackedFiles(worktreePath);
    } catch (error) {
      this.logger.warn(`Could not get untracked files in ${worktreePath}`, {
        error: git.gitErrorText(error),
      });
      return [];
    }
  }

  private captureSince(worktreePath: string, ref: string): Promise<git.Changes> {
    return this.capture(worktreePath, async () => {
      const commit = await git.commitOf(worktreePath, ref);
      const [tracked, untracked] = await Promise.all([
        git.readChanges(worktreePath, ['diff'], commit),
        this.getUntrackedFiles(worktreePath),
      ]);
      const { additions, deletions, filesChanged } = tracked.stats;
      return {
        diff: [tracked.diff, await createDiffForUntrackedFiles(worktreePath, untracked)]
          .filter(Boolean)
          .join('\n'),
        changedFiles: [...tracked.changedFiles, ...untracked],
        stats: {
          additions: additions + (await countUntrackedAdditions(worktreePath, untracked)),
          deletions,
          filesChanged: filesChanged + untracked.length,
        },
      };
    });
  }

  private async capture(worktreePath: string, read: () => Promise<git.Changes>): Promise<git.Changes> {
    try {
      return await read();
    } catch (error) {
      const reason = { error: git.gitErrorText(error) };
      if (isOperationalFailure(error)) {
        this.logger.error(`Failed to capture git diff in ${worktreePath}:`, reason);
        throw error;
      }
      this.logger.warn(`Could not get git diff in ${worktreePath}`, reason);
      return nothing();
    }
  }
}
