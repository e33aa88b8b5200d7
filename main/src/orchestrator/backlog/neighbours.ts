import type { IdeaComponentChange, IdeaComponentState } from '../../../../shared/types/ideaComponents';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import type { DismissReviewItem } from '../inbox/reviewItemChanges';

/**
 * Other subsystems that a committed change concerns. Any of them may be missing, and none can undo the change: what
 * fails there is logged.
 */
export interface BacklogNeighbours {
  logger?: LoggerLike;
  dismissReviewItem?: (projectId: number, change: DismissReviewItem) => Promise<unknown>;
  /** Removes what a run has produced and nobody kept. */
  reapArtifactsOfRun?: (projectId: number, runId: string) => Promise<unknown>;
  markIdeaComponentsStale?: (projectId: number, mark: IdeaComponentChange) => Promise<unknown>;
  resolveIdeaComponents?: (db: DatabaseLike, ideaId: string) => IdeaComponentState[];
}
