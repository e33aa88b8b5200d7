import { EventRouter, type PersistedEvent, RawEventsSink } from '../../../../../shared/streamParser';
import type { FanOutDispatch } from '../../../../../shared/types/executionModel';
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { errorMessage } from '../../../utils/errorMessage';
import { withLock } from '../../../utils/mutex';
import type { AgentEventsSink } from '../cli/AbstractCliManager';
import type { ClaudeCollaborators } from './claudeCollaborators';
import type { SpawnIdentity } from './spawnIdentity';
import { installWorkflowBundle } from './workflowBundleInstall';
import { WorkflowBundleWriter } from './workflowBundleWriter';

export interface SpawnPipeline {
  runId: string;
  router: EventRouter<PersistedEvent>;
  sink: AgentEventsSink;
}

/**
 * What the agents of one run share. Each takes its part when it starts and gives it back when it ends; the last
 * one takes the thing itself along.
 */
export class RunResources {
  readonly spawnKeysByRunId = new Map<string, Set<string>>();
  readonly pipelines = new Map<string, SpawnPipeline>();
  readonly trackerRefcountByRunId = new Map<string, number>();
  /** The folder into which a session's agents and commands were written. */
  readonly bundleWorktrees = new Map<string, string>();
  readonly bundleRefcountBySession = new Map<string, number>();
  private readonly bundleWriter: WorkflowBundleWriter;

  constructor(
    private readonly db: DatabaseLike,
    private readonly collaborators: Pick<ClaudeCollaborators, 'isWorktreeInUse' | 'workflowTracker'>,
    private readonly logger: LoggerLike,
  ) {
    this.bundleWriter = new WorkflowBundleWriter(logger);
  }

  register(
    { runId, sessionId, spawnKey, worktreePath }: SpawnIdentity,
    ownSink?: AgentEventsSink,
  ): SpawnPipeline {
    const keys = this.spawnKeysByRunId.get(runId) ?? new Set();
    this.spawnKeysByRunId.set(runId, keys.add(spawnKey));

    const router = new EventRouter<PersistedEvent>();
    const sink = ownSink ?? new RawEventsSink(this.db, this.logger, { skipEventTypes: ['stream_event'] });
    const pipeline = { runId, router, sink };
    sink.attachToRouter(router, runId);
    this.pipelines.set(spawnKey, pipeline);

    const count = this.trackerRefcountByRunId.get(runId) ?? 0;
    this.trackerRefcountByRunId.set(runId, count + 1);
    if (count === 0) {
      this.quietly('workflow tracker', () =>
        this.collaborators.workflowTracker()?.attachToRouter(router, { runId, sessionId, worktreePath }),
      );
    }
    return pipeline;
  }

  /** Only for the end of the stream: whatever arrives afterwards is lost. A second call does nothing. */
  cleanupPipeline(spawnKey: string): void {
    const pipeline = this.pipelines.get(spawnKey);
    if (!pipeline) return;
    const { runId, router, sink } = pipeline;
    const count = (this.trackerRefcountByRunId.get(runId) ?? 1) - 1;
    if (count > 0) this.trackerRefcountByRunId.set(runId, count);
    else {
      this.trackerRefcountByRunId.delete(runId);
      this.quietly('workflow tracker', () => this.collaborators.workflowTracker()?.detachRun(runId));
    }
    this.quietly('event sink', () => sink.dispose(runId));
    router.clearRun(runId);
    this.pipelines.delete(spawnKey);
  }

  removeSpawn({ runId, spawnKey }: SpawnIdentity): void {
    const keys = this.spawnKeysByRunId.get(runId);
    keys?.delete(spawnKey);
    if (keys?.size === 0) this.spawnKeysByRunId.delete(runId);
  }

  /** Writes the run's agents and commands into the worktree. Incomplete files must not stop the agent. */
  async takeBundle(
    { runId, sessionId, worktreePath }: SpawnIdentity,
    dispatch?: FanOutDispatch,
  ): Promise<void> {
    this.bundleWorktrees.set(sessionId, worktreePath);
    this.bundleRefcountBySession.set(sessionId, (this.bundleRefcountBySession.get(sessionId) ?? 0) + 1);
    const { db, bundleWriter, logger } = this;
    await this.writeFiles(worktreePath, () =>
      installWorkflowBundle(db, bundleWriter, runId, worktreePath, logger, dispatch),
    );
  }

  /** For an agent that does not look into its worktree for them. The copy stays for the next one. */
  async copyBundle(runId: string, folder: string): Promise<void> {
    const { db, bundleWriter, logger } = this;
    await this.writeFiles(folder, () => installWorkflowBundle(db, bundleWriter, runId, folder, logger));
  }

  async releaseBundle(sessionId: string): Promise<void> {
    const worktreePath = this.bundleWorktrees.get(sessionId);
    if (worktreePath === undefined) return;
    const count = (this.bundleRefcountBySession.get(sessionId) ?? 1) - 1;
    if (count > 0) {
      this.bundleRefcountBySession.set(sessionId, count);
      return;
    }
    this.bundleRefcountBySession.delete(sessionId);
    this.bundleWorktrees.delete(sessionId);
    await this.writeFiles(worktreePath, () => {
      // Sessions that work in the project's own checkout share one folder, on whatever runtime.
      if (this.usesWorktree(worktreePath) || this.collaborators.isWorktreeInUse(worktreePath)) return;
      this.bundleWriter.remove(worktreePath);
    });
  }

  usesWorktree(worktreePath: string): boolean {
    return [...this.bundleWorktrees.values()].includes(worktreePath);
  }

  /** One after the other, or the end of one agent would take the files of the next. */
  private async writeFiles(worktreePath: string, work: () => unknown): Promise<void> {
    try {
      await withLock(`run-files-${worktreePath}`, work);
    } catch (error) {
      this.logger.warn(`[RunResources] agent files in ${worktreePath}: ${errorMessage(error)}`);
    }
  }

  /** The end of an agent must be complete, whatever fails on the way. */
  private quietly(what: string, work: () => unknown): void {
    try {
      work();
    } catch (error) {
      this.logger.warn(`[RunResources] ${what}: ${errorMessage(error)}`);
    }
  }
}
