import type { MonitorSession } from './monitorSession';

/** The supervisors of runs. They stay after the walk, so that people can ask why it ended as it did. */
export class MonitorRegistry {
  private static instance: MonitorRegistry | undefined;
  private readonly sessions = new Map<string, MonitorSession>();

  static getInstance(): MonitorRegistry {
    MonitorRegistry.instance ??= new MonitorRegistry();
    return MonitorRegistry.instance;
  }

  register(runId: string, session: MonitorSession): void {
    this.sessions.set(runId, session);
  }

  get(runId: string): MonitorSession | undefined {
    return this.sessions.get(runId);
  }

  unregister(runId: string): void {
    this.sessions.delete(runId);
  }
}
