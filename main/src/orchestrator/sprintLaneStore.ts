import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import type { CliSubstrate } from '../../../shared/types/executionModel';
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import {
  AWAITING_VERIFY_STEP,
  SPRINT_LANE_STEP_IDS,
  type SprintBatchEnd,
  type SprintLane,
  type SprintLaneChangedEvent,
} from '../../../shared/types/sprintBatch';
import { statement } from '../database/statement';
import { inBackground } from '../utils/background';
import { resolveTaskByRefOrId } from './backlog/dependencies';
import { makeLoggerLike } from './loggerLike';
import { emitGuarded } from './rpc/events';
import {
  filterEligibleTaskIds,
  findActiveRuns,
  findExperimentTagged,
  findHumanTasks,
  findLiveExperimentSeeds,
} from './sprintLanes/eligibility';
import { laneStepOfAgent, mentions, readDispatch, type ToolUse } from './sprintLanes/laneDispatch';
import {
  countOpenLanes,
  deleteLane,
  endBatch,
  findBatch,
  insertBatch,
  insertLane,
  type LaneFields,
  requeueFailedLanes,
  reviveBatch,
  selectBlockedByRefs,
  selectLaneRows,
  selectLanes,
  selectRunIdsOfBatch,
  writeLane,
} from './sprintLanes/laneTable';

/** One channel per run, with every change of its lanes. */
export const sprintLaneEvents = new EventEmitter().setMaxListeners(0);

export function sprintLaneChannel(runId: string): string {
  return `sprint-lane-${runId}`;
}

export type SprintLaneErrorCode = 'bad_request' | 'not_found' | 'duplicate' | 'not_eligible';

export class SprintLaneError extends Error {
  override readonly name = 'SprintLaneError';

  constructor(
    readonly code: SprintLaneErrorCode,
    message: string,
  ) {
    super(message);
  }
}

export interface SprintLaneStoreOptions {
  logger?: LoggerLike;
  /** Hears of a new sprint after it is stored. */
  onBatchMinted?: (batch: { projectId: number; batchId: string; taskIds: string[] }) => void;
  /** Lanes that begin anew must not get the verdict on their old work. Part of the caller's transaction. */
  retireLaneRequests?: (runId: string, taskIds: string[]) => void;
}

export interface LaneUpdate extends LaneFields {
  runId: string;
  batchId: string;
  /** The id or the ref. */
  taskId: string;
  /** The steps of the run's own chain; without them those of the usual one. */
  allowedStepIds?: readonly string[];
}

/** The one writer of sprints and their lanes, one lane for each task. */
export class SprintLaneStore {
  private static instance: SprintLaneStore | undefined;
  readonly logger: LoggerLike;

  constructor(
    readonly db: DatabaseLike,
    private readonly options: SprintLaneStoreOptions = {},
  ) {
    this.logger = options.logger ?? makeLoggerLike();
  }

  static initialize(db: DatabaseLike, options?: SprintLaneStoreOptions): SprintLaneStore {
    SprintLaneStore.instance = new SprintLaneStore(db, options);
    return SprintLaneStore.instance;
  }

  static getInstance(): SprintLaneStore {
    if (SprintLaneStore.instance) return SprintLaneStore.instance;
    throw new Error('SprintLaneStore has not been initialized.');
  }

  /** A sprint on those of the tasks that may go into one. The caller links its run to it. */
  createForRun(
    projectId: number,
    substrate: CliSubstrate,
    identifiers: readonly string[],
  ): { batchId: string } {
    const named = identifiers.flatMap((identifier) => this.resolveTaskId(projectId, identifier) ?? []);
    const taskIds = this.filterEligibleTaskIds(projectId, named);
    if (taskIds.length === 0) {
      const rule = `each must be approved + at 'Ready for development' or later, not archived/done`;
      throw new SprintLaneError('not_eligible', `None of these tasks can go into a sprint: ${rule}.`);
    }
    const batchId = randomUUID().replaceAll('-', '');
    this.db.transaction(() => {
      insertBatch(this.db, batchId, projectId, substrate);
      for (const taskId of taskIds) insertLane(this.db, batchId, taskId);
    })();
    try {
      this.options.onBatchMinted?.({ projectId, batchId, taskIds });
    } catch (error) {
      this.logger.warn('[SprintLaneStore] onBatchMinted failed', { batchId, error: String(error) });
    }
    return { batchId };
  }

  filterEligibleTaskIds(projectId: number, taskIds: readonly string[]): string[] {
    return filterEligibleTaskIds(this.db, projectId, taskIds);
  }

  // The reasons for which a person may not take a task into a sprint. Each answers those of the tasks that have it.

  findExperimentTaggedTaskIds(projectId: number, taskIds: readonly string[]): string[] {
    return findExperimentTagged(this, projectId, taskIds);
  }

  findLiveExperimentSeedTaskIds(projectId: number, taskIds: readonly string[]): string[] {
    return findLiveExperimentSeeds(this, projectId, taskIds);
  }

  findActiveRunTaskIds(projectId: number, taskIds: readonly string[]): string[] {
    return findActiveRuns(this, projectId, taskIds);
  }

  findHumanTaskIds(projectId: number, taskIds: readonly string[]): string[] {
    return findHumanTasks(this, projectId, taskIds);
  }

  resolveTaskId(projectId: number, identifier: string): string | null {
    return resolveTaskByRefOrId(this.db, projectId, identifier)?.id ?? null;
  }

  /** In the order in which the tasks came into the sprint. */
  listLanes(batchId: string): SprintLane[] {
    return selectLanes(this.db, batchId);
  }

  readLane(batchId: string, taskId: string): SprintLane | null {
    return this.listLanes(batchId).find((lane) => lane.taskId === taskId) ?? null;
  }

  listLaneTaskIds(batchId: string): string[] {
    return selectLaneRows(this.db, batchId).map(({ taskId }) => taskId);
  }

  blockedByRefsForBatch(batchId: string): Map<string, string[]> {
    return selectBlockedByRefs(this.db, batchId);
  }

  /** How many lanes another walk through the sprint would take up. */
  countRedispatchableLanes(batchId: string): number {
    return countOpenLanes(this.db, batchId);
  }

  /** Writes only the given fields. */
  updateLane({ runId, batchId, taskId: identifier, allowedStepIds, ...fields }: LaneUpdate): SprintLane {
    const { currentStepId } = fields;
    const stepIds: readonly string[] = allowedStepIds ?? SPRINT_LANE_STEP_IDS;
    if (currentStepId !== undefined && ![...stepIds, AWAITING_VERIFY_STEP].includes(currentStepId)) {
      const reason = `"${currentStepId}" is no step of a lane; it is one of ${stepIds.join(', ')}`;
      throw new SprintLaneError('bad_request', reason);
    }
    const found = this.findLane(batchId, identifier);
    if (!found) throw new SprintLaneError('not_found', `${identifier} has no lane in this sprint`);
    writeLane(this.db, batchId, found.taskId, fields);
    return this.announceLane(runId, batchId, found.taskId)!;
  }

  /** Takes a task into a sprint that is under way. */
  addLane(batchId: string, identifier: string): SprintLane {
    const batch = findBatch(this.db, batchId);
    if (batch?.status !== 'running') throw new SprintLaneError('not_found', 'this sprint is not under way');
    const taskId = this.resolveTaskId(batch.project_id, identifier);
    if (!taskId) throw new SprintLaneError('not_found', `${identifier} is no task of this project`);
    if (this.listLaneTaskIds(batchId).includes(taskId))
      throw new SprintLaneError('duplicate', `${identifier} is in this sprint already`);
    if (this.filterEligibleTaskIds(batch.project_id, [taskId]).length === 0)
      throw new SprintLaneError('not_eligible', `${identifier} cannot go into a sprint`);
    insertLane(this.db, batchId, taskId);
    this.announceToRuns(batchId, [taskId]);
    return this.readLane(batchId, taskId)!;
  }

  /** Only a task that nobody has begun can leave. */
  removeLane(batchId: string, identifier: string): { removed: boolean } {
    const found = this.findLane(batchId, identifier);
    const removed = found !== undefined && deleteLane(this.db, batchId, found.taskId);
    if (removed) this.announceToRuns(batchId, [found.taskId]);
    return { removed };
  }

  /** Part of the caller's transaction. Answers how many lanes begin anew. */
  resetFailedLanes(batchId: string, { alsoAtWork = false } = {}): number {
    const taskIds = requeueFailedLanes(this.db, batchId, alsoAtWork);
    if (taskIds.length === 0) return 0;
    for (const runId of selectRunIdsOfBatch(this.db, batchId)) {
      this.options.retireLaneRequests?.(runId, taskIds);
    }
    inBackground('[SprintLaneStore] announcing the lanes that begin anew', this.logger, async () => {
      await null; // by then the transaction is over
      this.announceToRuns(batchId, taskIds);
    });
    return taskIds.length;
  }

  /** The first end counts. */
  markBatchTerminal(batchId: string, status: SprintBatchEnd): void {
    if (endBatch(this.db, batchId, status)) {
      this.logger.info('[SprintLaneStore] batch terminal', { batchId, status });
    } else {
      const reason = 'batch missing or already terminal';
      this.logger.debug(`[SprintLaneStore] markBatchTerminal no-op (${reason})`, { batchId, status });
    }
  }

  /** 1 when a failed sprint goes on, else 0. */
  reopenBatch(batchId: string): 0 | 1 {
    try {
      if (reviveBatch(this.db, batchId)) {
        this.logger.info('[SprintLaneStore] batch reopened for retry', { batchId });
        return 1;
      }
      this.logger.debug('[SprintLaneStore] reopenBatch no-op (batch missing or not failed)', { batchId });
    } catch (error) {
      this.logger.warn('[SprintLaneStore] reopenBatch failed (fail-soft)', { batchId, error: String(error) });
    }
    return 0;
  }

  /** Moves the lanes of the tasks that an agent has just handed to another one. */
  deriveLaneFromTaskDispatch({ runId, ...toolUse }: ToolUse & { runId: string }): void {
    const dispatch = readDispatch(toolUse);
    const batchId = dispatch && ledSprint(this.db).get(runId)?.batchId;
    const step = batchId ? laneStepOfAgent(this.db, runId, dispatch.agentName) : null;
    if (!batchId || !step) return;
    const { stepId: currentStepId, stepIds: allowedStepIds } = step;
    for (const { taskId, ref, ...lane } of selectLaneRows(this.db, batchId)) {
      const isNamed = [ref, taskId].some((name) => name && mentions(dispatch.prompt, name));
      const isThere = lane.status === 'running' && lane.currentStepId === currentStepId;
      if (!isNamed || isThere || lane.status === 'integrated') continue;
      this.updateLane({ runId, batchId, taskId, status: 'running', currentStepId, allowedStepIds });
    }
  }

  private findLane(batchId: string, identifier: string) {
    return selectLaneRows(this.db, batchId).find(({ taskId, ref }) => [taskId, ref].includes(identifier));
  }

  private announceToRuns(batchId: string, taskIds: readonly string[]): void {
    for (const runId of selectRunIdsOfBatch(this.db, batchId)) {
      for (const taskId of taskIds) this.announceLane(runId, batchId, taskId);
    }
  }

  private announceLane(runId: string, batchId: string, taskId: string): SprintLane | null {
    const lane = this.readLane(batchId, taskId);
    const event: SprintLaneChangedEvent = { runId, batchId, taskId, lane };
    emitGuarded(sprintLaneEvents, sprintLaneChannel(runId), event);
    return lane;
  }
}

/** Where we walk the steps ourselves, the lanes are ours to write. */
const ledSprint = statement<[runId: string], { batchId: string | null }>(`
  SELECT batch_id AS batchId FROM workflow_runs WHERE id = ? AND execution_model = 'orchestrated'`);
