import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { CommitHistoryEntry } from '../../../shared/types/gitDiff';
import type { ProjectBranch } from '../../../shared/types/project';
import type { LoggerLike } from '../../../shared/types/seams';
import { errorMessage } from '../utils/errorMessage';
import { withLock } from '../utils/mutex';
import * as git from './git';

export { LandingError, MergeConflictError, PushError } from './git';

export type WorktreeManagerDeps = Partial<git.WorktreeCleanup>;

const laneFolder = (projectPath: string) => join(projectPath, '.halvoran', 'worktrees');

/** Makes, lists, lands and removes the worktrees in which all agent work happens, and their branches. */
export class WorktreeManager {
  private readonly cleanup: git.WorktreeCleanup;
  private readonly logger: LoggerLike;

  constructor(deps: WorktreeManagerDeps = {}) {
    this.logger = deps.logger ?? console;
    this.cleanup = { ...deps, logger: this.logger };
  }

  /** Where the session worktrees of a project lie. */
  getProjectPaths(projectPath: string, worktreeFolder?: string | null): { baseDir: string } {
    const isAbsolute = worktreeFolder?.startsWith('/') || worktreeFolder?.includes(':'); // "C:\trees"
    if (worktreeFolder && isAbsolute) return { baseDir: worktreeFolder };
    return { baseDir: join(projectPath, worktreeFolder || 'worktrees') };
  }

  /** All folders in which the program makes worktrees of a project. */
  getWorktreeFolders(projectPath: string, worktreeFolder?: string | null): string[] {
    return [this.getProjectPaths(projectPath, worktreeFolder).baseDir, laneFolder(projectPath)];
  }

  /**
   * An existing branch is checked out with its commits, unless `baseCommittish` asks for an exact start: then it
   * is an error.
   */
  async createWorktree(
    projectPath: string,
    name: string,
    branch?: string,
    baseBranch?: string,
    worktreeFolder?: string | null,
    baseCommittish?: string,
  ): Promise<git.CreatedWorktree> {
    const worktreePath = git.newPlaceBelow(this.getProjectPaths(projectPath, worktreeFolder).baseDir, name);
    return withLock(`worktree-create-${projectPath}-${name}`, () =>
      this.addWorktree(projectPath, worktreePath, branch || name, { baseBranch, baseCommittish }),
    );
  }

  /** For a lane of a run: the same workflow and run always get the same path and branch. */
  async createDeterministicWorktree(
    projectPath: string,
    workflowName: string,
    runId: string,
    baseBranch?: string,
  ): Promise<git.CreatedWorktree & { branchName: string }> {
    const shortRunId = runId.slice(0, 8);
    const branchName = `halvoran/${workflowName}/${shortRunId}`;
    const folder = git.placeBelow(laneFolder(projectPath), workflowName);
    return withLock(`worktree-create-${projectPath}-${shortRunId}`, async () => {
      await mkdir(folder, { recursive: true });
      const worktreePath = join(folder, shortRunId);
      return {
        ...(await this.addWorktree(projectPath, worktreePath, branchName, { baseBranch })),
        branchName,
      };
    });
  }

  private async addWorktree(
    projectPath: string,
    worktreePath: string,
    branch: string,
    start: { baseBranch?: string; baseCommittish?: string },
  ): Promise<git.CreatedWorktree> {
    const created = await git.addWorktree(projectPath, worktreePath, branch, start, this.logger);
    await git.invalidateDiskUsage(this.cleanup, worktreePath);
    return created;
  }

  /**
   * Does nothing when the worktree is already gone. With `leftWork` as the message, what nobody has committed joins the
   * branch first.
   */
  async removeWorktree(
    projectPath: string,
    name: string,
    worktreeFolder?: string | null,
    leftWork?: string,
  ): Promise<void> {
    const worktreePath = git.placeBelow(this.getProjectPaths(projectPath, worktreeFolder).baseDir, name);
    return withLock(`worktree-remove-${projectPath}-${name}`, () =>
      git.removeWorktree(this.cleanup, projectPath, { worktreePath, leftWork }),
    );
  }

  /** The same for a worktree that is known by its path. */
  removeWorktreeByPath(projectPath: string, worktreePath: string, leftWork?: string): Promise<void> {
    return withLock(`worktree-remove-${worktreePath}`, () =>
      git.removeWorktree(this.cleanup, projectPath, { worktreePath, leftWork }),
    );
  }

  /**
   * Ends the removals and landings that a quit or a crash has cut off. A landing that somebody had asked for here may
   * run the project's own filters, as it would have done then.
   */
  async finishCutOffWork(projectPath: string, wasLanding = false): Promise<void> {
    const removals = [
      ...git
        .listBegunRemovals(projectPath)
        .map((begun) => () => this.removeWorktreeByPath(projectPath, begun.worktreePath, begun.leftWork)),
      ...git
        .listAbandonedLandings(projectPath)
        .map((place) => () => git.removeLandingPlace(projectPath, place)),
    ];
    for (const remove of removals) {
      await remove().catch((error: unknown) =>
        this.logger.warn(`[WorktreeManager] A worktree of ${projectPath} stays`, {
          error: errorMessage(error),
        }),
      );
    }
    await git.endCutOffMoves(projectPath, wasLanding);
  }

  /** Its worktree has to go first. Without `force` git keeps a branch that is not merged. */
  async deleteBranch(
    projectPath: string,
    branchName: string,
    options: { force?: boolean } = {},
  ): Promise<void> {
    const branch = branchName.trim();
    if (!branch) return;
    await withLock(`branch-delete-${projectPath}-${branch}`, () =>
      git.deleteBranch(projectPath, branch, options.force === true, this.logger),
    );
  }

  /** A branch without a worktree. One that exists stays where it is. */
  async createBranchRef(
    projectPath: string,
    branchName: string,
    baseBranch: string,
  ): Promise<{ sha: string }> {
    const branch = branchName.trim();
    if (!branch) throw new Error('createBranchRef: branchName is empty');
    return withLock(`branch-create-${projectPath}-${branch}`, () =>
      git.createBranchRef(projectPath, branch, baseBranch),
    );
  }

  listWorktrees = git.listWorktrees;
  getRepositoryCheckout = git.getRepositoryCheckout;
  getProjectMainBranch = git.getProjectMainBranch;
  getHeadCommit = git.getHeadCommit;
  countOwnCommitsFromReflog = git.countOwnCommitsFromReflog;
  getBranchLandingState = git.getBranchLandingState;
  getOriginBranch = git.getOriginBranch;

  /** Never rejects. */
  listBranches(projectPath: string): Promise<ProjectBranch[]> {
    return git.listBranches(projectPath, this.logger);
  }

  /** Never rejects. */
  hasChangesToRebase(worktreePath: string, mainBranch: string): Promise<boolean> {
    return git.hasChangesToRebase(worktreePath, mainBranch, this.logger);
  }

  getLastCommits(worktreePath: string, count: number): Promise<CommitHistoryEntry[]> {
    return git.readCommitLog(worktreePath, 'HEAD', count);
  }

  /** Lands the branch as one commit with exactly this message. Rejects with a LandingError. */
  squashAndMergeWorktreeToMain(
    projectPath: string,
    worktreePath: string,
    mainBranch: string,
    commitMessage: string,
    confirm?: () => void,
  ): Promise<void> {
    const landing = { projectPath, worktreePath, target: mainBranch, confirm };
    return git.squashOntoMain(landing, commitMessage);
  }

  /** Lands the branch with all its commits. Rejects with a LandingError. */
  mergeWorktreeToMain(
    projectPath: string,
    worktreePath: string,
    mainBranch: string,
    confirm?: () => void,
  ): Promise<void> {
    return git.mergeOntoMain({ projectPath, worktreePath, target: mainBranch, confirm });
  }

  /** Adds a lane to a branch that is not checked out. Rejects with a MergeConflictError when they contradict. */
  mergeWorktreeToBranch(projectPath: string, worktreePath: string, targetBranch: string): Promise<void> {
    return git.mergeOntoBranch({ projectPath, worktreePath, target: targetBranch });
  }

  gitPush = git.gitPush;
  getRemoteUrlAndBranch = git.getRemoteUrlAndBranch;
  generateSquashCommands = git.generateSquashCommands;
  generateMergeCommands = git.generateMergeCommands;
}
