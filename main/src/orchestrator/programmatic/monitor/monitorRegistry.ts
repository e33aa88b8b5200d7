import type { MonitorSession } from './monitorSession';

/** The supervisors of runs. They stay after the walk, so that people can ask why it ended as it did. */
export class MonitorRegistry {
  private static instance: MonitorRegistry | undefined;
  private readonly sessions = new Map<string, MonitorSession>();

  static getInstance(): MonitorRegistry {
    MonitorRegistry.instance ??= new MonitorRegistry();
    return MonitorRegistry.instance;
  }

  /** A run never has two: they would talk at the same time. */
  getOrCreate(runId: string, create: () => MonitorSession): MonitorSession {
    const session = this.sessions.get(runId) ?? create();
    this.sessions.set(runId, session);
    return session;
  }

  get(runId: string): MonitorSession | undefined {
    return this.sessions.get(runId);
  }

  unregister(runId: string): void {
    this.sessions.delete(runId);
  }
}
