import { resolve } from 'node:path';
import { type ReapResult, reapTargetKey, type WorktreeReapTarget } from '../../../../shared/types/reaping';
import { errorMessage } from '../../utils/errorMessage';
import type { WorktreeManager } from '../worktreeManager';

export interface ReapOptions {
  alsoDeleteBranch: boolean;
  projectId?: number;
}

export interface WorktreePrunerDeps {
  worktreeManager: Pick<WorktreeManager, 'removeWorktreeByPath' | 'deleteBranch'>;
  resolveProjectPath: (projectId: number) => string | null;
  clearGitStatusCache: (sessionId: string) => void;
}

export type PruneWorktree = (target: WorktreeReapTarget, options: ReapOptions) => Promise<ReapResult>;

/** Removes a worktree for good, and its branch when asked. Whoever owned it keeps their history. Never rejects. */
export function createWorktreePruner({
  worktreeManager,
  resolveProjectPath,
  clearGitStatusCache,
}: WorktreePrunerDeps): PruneWorktree {
  return async (target, { alsoDeleteBranch, projectId }) => {
    const targetId = reapTargetKey(target);
    const failed = (error: string): ReapResult => ({ targetId, kind: 'failed', error });
    if (projectId === undefined) return failed('Cannot prune a worktree without its project.');
    const projectPath = resolveProjectPath(projectId);
    if (!projectPath) return failed(`Unknown project ${projectId}; worktree not pruned.`);
    if (resolve(target.path) === resolve(projectPath))
      return failed('Refusing to prune the project checkout.');
    try {
      await worktreeManager.removeWorktreeByPath(projectPath, target.path);
    } catch (error) {
      return failed(errorMessage(error));
    }
    if (target.sessionId) clearGitStatusCache(target.sessionId);
    const branch = target.branch?.trim();
    if (alsoDeleteBranch && branch) {
      try {
        await worktreeManager.deleteBranch(projectPath, branch, { force: true });
      } catch (error) {
        return failed(`Worktree removed, but deleting branch '${branch}' failed: ${errorMessage(error)}`);
      }
    }
    return { targetId, kind: 'pruned' };
  };
}
