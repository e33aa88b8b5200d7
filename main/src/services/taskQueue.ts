import type { LoggerLike } from '../../../shared/types/seams';
import type { Session } from '../../../shared/types/session';
import { createRequestedSession, type SessionJobData, type SessionJobDeps } from './sessions/sessionJob';
import { generateWorktreeNameFromPrompt } from './sessions/sessionNames';
import { type QueuedJob, SimpleQueue } from './simpleTaskQueue';

export type { SessionJobData } from './sessions/sessionJob';
export { generateSessionNameFromPrompt, generateWorktreeNameFromPrompt } from './sessions/sessionNames';

export interface TaskQueueOptions extends SessionJobDeps {
  platform?: NodeJS.Platform;
}

export type SessionJob = QueuedJob<SessionJobData>;

/**
 * Makes sessions in the background. `createSession` ends as soon as the job is queued, and "session-created" or
 * `onSessionJobFailed` tell of its end; whoever needs that very session calls `createSessionAndWait`.
 */
export class TaskQueue {
  private readonly sessionQueue: SimpleQueue<SessionJobData, Session>;
  private readonly logger: LoggerLike;

  constructor(private readonly options: TaskQueueOptions) {
    const { logger, platform = process.platform } = options;
    this.logger = logger;
    logger.info('[TaskQueue] Initializing task queue...');
    const sessionConcurrency = platform === 'linux' ? 1 : 5; // Linux is short of terminals and file handles
    logger.info(`[TaskQueue] Platform: ${platform}, Session concurrency: ${sessionConcurrency}`);

    this.sessionQueue = new SimpleQueue('session-creation', sessionConcurrency);
    this.sessionQueue.on('failed', (job, error) =>
      logger.error(`[TaskQueue] Job ${job.id} failed:`, { error: String(error) }),
    );
    this.sessionQueue.on('error', (error) =>
      logger.error('[TaskQueue] Queue error:', { error: String(error) }),
    );
    this.setupProcessors();
    logger.info('[TaskQueue] Task queue initialized');
  }

  createSession(data: SessionJobData): Promise<SessionJob> {
    return this.sessionQueue.add(data);
  }

  /** Rejects when the session cannot be made. */
  async createSessionAndWait(data: SessionJobData): Promise<Session> {
    const { id } = await this.createSession(data); // begins only after the listeners below are there
    return new Promise((resolve, reject) => {
      const finish = (job: SessionJob, settle: () => void) => {
        if (job.id !== id) return;
        this.sessionQueue.off('completed', succeed).off('failed', fail);
        settle();
      };
      const succeed = (job: SessionJob, session: Session) => finish(job, () => resolve(session));
      const fail = (job: SessionJob, error: unknown) => finish(job, () => reject(error));
      this.sessionQueue.on('completed', succeed).on('failed', fail);
    });
  }

  /** The same session several times over, each with a worktree of its own. */
  async createMultipleSessions(
    request: Omit<SessionJobData, 'index'> & { count: number },
  ): Promise<SessionJob[]> {
    const { count, ...data } = request;
    const worktreeTemplate = data.worktreeTemplate.trim()
      ? data.worktreeTemplate
      : generateWorktreeNameFromPrompt(data.prompt);
    const jobs: SessionJob[] = [];
    for (let index = 0; index < count; index++) {
      jobs.push(await this.createSession({ ...data, worktreeTemplate, index }));
    }
    return jobs;
  }

  /** Answers the function that ends the subscription. */
  onSessionJobFailed(listener: (jobId: string, error: Error) => void): () => void {
    const hear = (job: SessionJob, error: unknown) =>
      listener(String(job.id), error instanceof Error ? error : new Error(String(error)));
    this.sessionQueue.on('failed', hear);
    return () => void this.sessionQueue.off('failed', hear);
  }

  close(): Promise<void> {
    return this.sessionQueue.close();
  }

  private setupProcessors(): void {
    this.logger.info('[TaskQueue] Setting up processors...');
    this.sessionQueue.process(({ data }) => createRequestedSession(this.options, data));
  }
}
