import type { ArchiveTask } from '../../../shared/types/archiveProgress';
import type { LoggerLike } from '../../../shared/types/seams';
import { errorMessage } from '../utils/errorMessage';

/** Remembers what is still being cleaned up, for the page and for a quit that would cut it off. */
export class ArchiveProgressManager {
  private tasks: ArchiveTask[] = [];
  private lastId = 0;
  private readonly dismissals = new Set<Promise<unknown>>();

  constructor(private readonly logger: LoggerLike) {}

  /** The finished ones stay until something new begins after them. */
  getActiveTasks(): readonly ArchiveTask[] {
    return this.tasks;
  }

  /** Never rejects: the session is archived already, and the task tells how its clean-up ended. */
  async track(session: { id: string; name: string }, cleanUp: () => unknown): Promise<void> {
    if (!this.isBusy()) this.tasks = [];
    const task: ArchiveTask = {
      id: ++this.lastId,
      sessionId: session.id,
      sessionName: session.name,
      status: 'running',
    };
    this.tasks.push(task);
    try {
      await cleanUp();
      task.status = 'completed';
    } catch (error) {
      task.status = 'failed';
      task.error = errorMessage(error);
      this.logger.warn(`[ArchiveProgress] Cleaning up after session ${session.id} failed`, {
        error: task.error,
      });
    }
  }

  /** A quit gives it a moment, see `settled`. */
  async follow<Result>(dismissal: Promise<Result>): Promise<Result> {
    this.dismissals.add(dismissal);
    try {
      return await dismissal;
    } finally {
      this.dismissals.delete(dismissal);
    }
  }

  /** Ends with the last dismissal and its clean-up. */
  async settled(): Promise<void> {
    while (this.dismissals.size > 0) await Promise.allSettled(this.dismissals);
  }

  isBusy(): boolean {
    return this.tasks.some(({ status }) => status === 'running');
  }
}
