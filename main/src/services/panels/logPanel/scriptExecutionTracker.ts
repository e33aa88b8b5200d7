/** A script that somebody started with a button, and where its output shows. */
export interface RunningScript {
  /** "project" for the run script of a project, whose id is `id`. */
  type: 'project';
  id: number;
  sessionId: string;
}

/** Knows the one script that runs in the whole application. */
export class ScriptExecutionTracker {
  private running: (RunningScript & { isClosing: boolean }) | null = null;

  start(script: RunningScript): void {
    this.running = { ...script, isClosing: false };
  }

  getRunningScript(): RunningScript | null {
    return this.running;
  }

  getRunningScriptId(type: RunningScript['type']): number | null {
    return this.running?.type === type ? this.running.id : null;
  }

  isClosing(): boolean {
    return this.running?.isClosing === true;
  }

  markClosing(type: RunningScript['type'], id: number): void {
    if (this.running && this.is(type, id)) this.running.isClosing = true;
  }

  stop(type: RunningScript['type'], id: number): void {
    if (this.is(type, id)) this.running = null;
  }

  private is(type: RunningScript['type'], id: number): boolean {
    return this.running?.type === type && this.running.id === id;
  }
}

export const scriptExecutionTracker = new ScriptExecutionTracker();
