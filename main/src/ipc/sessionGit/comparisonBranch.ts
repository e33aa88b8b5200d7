import type { Session } from '../../../../shared/types/session';
import type { WorktreeManager } from '../../services/worktreeManager';

/**
 * The branch that a session's work is compared with: the project's main branch. Work in the project's own checkout
 * moves that branch along, so there the remote's copy of it counts, where there is one.
 */
export async function findComparisonBranch(
  worktreeManager: Pick<WorktreeManager, 'getProjectMainBranch' | 'getOriginBranch'>,
  session: Pick<Session, 'isMainRepo' | 'inPlace' | 'worktreePath'>,
  project: { path: string },
): Promise<string> {
  const mainBranch = await worktreeManager.getProjectMainBranch(project.path);
  if (!session.isMainRepo && !session.inPlace) return mainBranch;
  return (await worktreeManager.getOriginBranch(session.worktreePath, mainBranch)) ?? mainBranch;
}
