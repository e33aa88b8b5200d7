import type PQueue from 'p-queue';
import {
  type BacklogEntityType,
  ORCHESTRATOR_ACTOR,
  REMOTE_ACTOR,
  TaskChangeError,
} from '../../../shared/types/backlog';
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import { SerialQueues } from '../utils/serialQueues';
import { announce, selectAnnouncedItem } from './backlog/announcements';
import type { DeleteEntity, TaskChange, TaskChangeResult, WrittenChange } from './backlog/changes';
import { deleteWithFamily, type WrittenDeletion } from './backlog/deletion';
import { approvePlan, rejectedDrafts } from './backlog/drafts';
import { findEntityById } from './backlog/entityTable';
import { isLiveExperimentSeed } from './backlog/experimentSandbox';
import { type ArmEntities, sweepArm } from './backlog/experimentSweep';
import { attempt, followChange, followDeletion } from './backlog/followUps';
import { hasLiveRun, isRunLive } from './backlog/liveRuns';
import type { BacklogNeighbours } from './backlog/neighbours';
import { deviceRefCode } from './backlog/refs';
import {
  type RefRename,
  refuseMalformedRemoteDelete,
  remoteRetireBlocker,
  renameRefs,
} from './backlog/remoteApply';
import {
  captureEntryStage,
  recomputeBatch,
  recomputeEpic,
  recomputeStage,
  sweepStages,
} from './backlog/stageDeriver';
import { writeChange } from './backlog/writeChange';
import { makeLoggerLike } from './loggerLike';

export { TASK_ALL_CHANNEL, taskChangeEvents, taskProjectChannel } from './backlog/announcements';
export type {
  CreateEntity,
  DeleteEntity,
  TaskChange,
  TaskChangeResult,
  UpdateEntity,
} from './backlog/changes';
export type { BacklogNeighbours } from './backlog/neighbours';

type CommittedDeletion = WrittenDeletion & { request: DeleteEntity };

/**
 * The one writer of ideas, epics and tasks, whoever asks. The changes of a project run one after the other; each is
 * written whole, then told to everybody, and only then followed by what it brings about.
 */
export class TaskChangeRouter {
  private static instance: TaskChangeRouter | undefined;
  private readonly queues = new SerialQueues<number>();
  readonly logger: LoggerLike;

  constructor(
    readonly db: DatabaseLike,
    readonly neighbours: BacklogNeighbours = {},
  ) {
    this.logger = neighbours.logger ?? makeLoggerLike();
  }

  static initialize(db: DatabaseLike, neighbours?: BacklogNeighbours): TaskChangeRouter {
    TaskChangeRouter.instance = new TaskChangeRouter(db, neighbours);
    return TaskChangeRouter.instance;
  }

  static getInstance(): TaskChangeRouter {
    if (TaskChangeRouter.instance) return TaskChangeRouter.instance;
    throw new Error('TaskChangeRouter has not been initialized.');
  }

  /** When it resolves, the change is stored, every listener has seen it, and what follows from it is done. */
  async applyChange(projectId: number, change: TaskChange): Promise<TaskChangeResult> {
    const [written] = await this.write(projectId, change.actor, () => [
      writeChange(this.db, projectId, change),
    ]);
    return written!.result;
  }

  /**
   * Puts the plan of a run on the board or takes it away, as part of the transaction that stores what the person has
   * answered. Call what this answers after the commit. It resolves once what follows is done.
   */
  decidePlan(projectId: number, runId: string, verdict: 'approve' | 'reject'): () => Promise<void> {
    if (verdict === 'reject') {
      const deleted = this.deleteNow(projectId, this.draftsOf(runId));
      return () => this.tellOfDeletions(projectId, deleted);
    }
    const written = approvePlan(this.db, projectId, runId);
    return async () => {
      for (const one of written) this.announceChange(projectId, ORCHESTRATOR_ACTOR, one);
      await this.follow(projectId, written);
    };
  }

  private async write(
    projectId: number,
    actor: string,
    change: () => WrittenChange[],
  ): Promise<WrittenChange[]> {
    const written = await this.inProjectOrder(projectId, () => {
      const committed = this.db.transaction(change)();
      for (const one of committed) this.announceChange(projectId, actor, one);
      return committed;
    });
    await this.follow(projectId, written);
    return written;
  }

  private async follow(projectId: number, written: readonly WrittenChange[]): Promise<void> {
    for (const one of written) {
      if (!one.action) continue;
      await attempt(this, `what follows from a change of ${one.result.taskId}`, () =>
        followChange(this, projectId, one),
      );
    }
  }

  /** Takes everything below the entity with it. `deletedIds` names children before their parents. */
  async applyDelete(
    projectId: number,
    request: DeleteEntity,
  ): Promise<{ taskId: string; deletedIds: string[] }> {
    refuseMalformedRemoteDelete(request);
    return { taskId: request.taskId, deletedIds: await this.deleteAll(projectId, () => [request]) };
  }

  private async deleteAll(projectId: number, collect: () => DeleteEntity[]): Promise<string[]> {
    const { written, told } = await this.inProjectOrder(projectId, () => {
      const written = this.db.transaction(() => this.deleteNow(projectId, collect()))();
      return { written, told: this.tellOfDeletions(projectId, written) };
    });
    await told;
    return written.flatMap(({ deleted }) => deleted.map(({ id }) => id));
  }

  private deleteNow(projectId: number, requests: readonly DeleteEntity[]): CommittedDeletion[] {
    const now = new Date().toISOString();
    return requests.map((request) => ({
      request,
      ...deleteWithFamily(this.db, this.neighbours, projectId, request, now),
    }));
  }

  private async tellOfDeletions(projectId: number, written: readonly CommittedDeletion[]): Promise<void> {
    for (const { request, detached, deleted } of written) {
      const { actor } = request;
      for (const change of detached) this.announceChange(projectId, actor, change);
      for (const { id, item } of deleted) {
        announce({ projectId, taskId: id, action: 'deleted', actor, task: item });
      }
    }
    for (const { request, deleted } of written) {
      await attempt(this, `what follows from the deletion of ${request.taskId}`, () =>
        followDeletion(this, projectId, request, deleted),
      );
    }
  }

  /** Takes an idea off the board once its epics and tasks carry it on. */
  async retireIdeaToDecomposed(projectId: number, ideaId: string): Promise<void> {
    const idea = findEntityById(this.db, ideaId, 'idea')?.row;
    if (idea?.project_id !== projectId || idea.decomposed_at) return;
    await this.applyChange(projectId, {
      actor: ORCHESTRATOR_ACTOR,
      entityType: 'idea',
      taskId: ideaId,
      decomposed: true,
      kind: 'decomposed',
    });
  }

  /** Clears away the drafts of a plan whose run has failed: all of them or none. */
  async deleteRunCreatedEntities(projectId: number, runId: string): Promise<void> {
    await this.deleteAll(projectId, () => this.draftsOf(runId));
  }

  private draftsOf(runId: string): DeleteEntity[] {
    return rejectedDrafts(this.db, runId).map((taskId) => ({ actor: ORCHESTRATOR_ACTOR, taskId, runId }));
  }

  /** Clears away what an arm of an experiment still holds. May be repeated after a failure. */
  deleteExperimentArmEntities(projectId: number, arm: ArmEntities): Promise<void> {
    return sweepArm(this.db, projectId, arm, (taskId) => this.deleteIfThere(projectId, taskId));
  }

  /** An entity may have gone with an earlier one. */
  private async deleteIfThere(projectId: number, taskId: string): Promise<void> {
    try {
      await this.applyDelete(projectId, { actor: ORCHESTRATOR_ACTOR, taskId });
    } catch (error) {
      if (!(error instanceof TaskChangeError && error.code === 'not_found')) throw error;
    }
  }

  recomputeTaskExecutionStage(entityId: string): Promise<void> {
    return recomputeStage(this, entityId);
  }

  recomputeTasksForBatch(batchId: string): Promise<void> {
    return recomputeBatch(this, batchId);
  }

  recomputeEpicStage(epicId: string): Promise<void> {
    return recomputeEpic(this, epicId);
  }

  sweepStaleDerivedStageTasks(): Promise<void> {
    return sweepStages(this);
  }

  captureEntryStageIfUnset(taskId: string, runId?: string): Promise<void> {
    return captureEntryStage(this, taskId, runId);
  }

  hasNonTerminalRun(taskId: string): boolean {
    return hasLiveRun(this.db, taskId);
  }

  isRunNonTerminal(runId: string): boolean {
    return isRunLive(this.db, runId);
  }

  isLiveExperimentSeed(taskId: string): boolean {
    return isLiveExperimentSeed(this.db, taskId);
  }

  deviceRefCode(): string | null {
    return deviceRefCode(this.db);
  }

  remoteRetireBlocker(type: BacklogEntityType, id: string): string | null {
    return remoteRetireBlocker(this.db, type, id);
  }

  applyRemoteRefRenames(
    projectId: number,
    renames: readonly RefRename[],
    { recordAliases = false } = {},
  ): Promise<void> {
    return this.inProjectOrder(projectId, () => {
      const now = new Date().toISOString();
      const written = this.db.transaction(() =>
        renameRefs(this.db, projectId, renames, recordAliases, now),
      )();
      for (const change of written) this.announceChange(projectId, REMOTE_ACTOR, change);
    });
  }

  /** For a body that was written together with something else, outside this router. */
  announceIdeaChange(ideaId: string): void {
    const after = findEntityById(this.db, ideaId, 'idea');
    if (!after) return;
    const change: WrittenChange = { result: { taskId: ideaId }, action: 'updated', before: after, after };
    this.announceChange(after.row.project_id, ORCHESTRATOR_ACTOR, change);
  }

  /** `onIdle` of it waits for every change that the project has been asked for. */
  _queueForProject(projectId: number): PQueue {
    return this.queues.of(projectId);
  }

  /** Work inside must not wait for another change of the same project. */
  private inProjectOrder<Result>(projectId: number, work: () => Result): Promise<Result> {
    return this._queueForProject(projectId).add(work);
  }

  /** The change stands already, so nothing that happens here may look like its failure. */
  private announceChange(projectId: number, actor: string, { action, after }: WrittenChange): void {
    if (!action) return;
    const { type, row } = after;
    try {
      const task = selectAnnouncedItem(this.db, this.neighbours, type, row.id);
      if (task) announce({ projectId, taskId: row.id, action, actor, task });
    } catch (error) {
      this.logger.error(`[TaskChangeRouter] ${type} ${row.id} was changed, but could not be announced`, {
        error: String(error),
      });
    }
  }
}
