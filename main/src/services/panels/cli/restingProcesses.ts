import { maxIdleSessions } from './warmSwitch';

/** Why a process that rested was ended: it had rested too long, or too many did. */
export type EndOfRest = 'ttl-expired' | 'evicted';

/** For a process that was started ahead of its first message, since that may never come. */
export const PREPARED_REST_MS = 120_000;

/** Those agents' processes that stay between two turns of their conversation. */
export class RestingProcesses<Process extends { readonly isAtWork: boolean }> {
  /** The one that has rested longest comes first. */
  private readonly timers = new Map<Process, NodeJS.Timeout>();

  constructor(
    private readonly restMs: number,
    private readonly end: (process: Process, reason: EndOfRest) => void,
  ) {}

  has(process: Process): boolean {
    return this.timers.has(process);
  }

  /** Also for one that rests already, and has just done something by itself. */
  add(process: Process, restMs = this.restMs): void {
    this.remove(process);
    const timer = setTimeout(() => {
      if (process.isAtWork) this.add(process);
      else this.dismiss(process, 'ttl-expired');
    }, restMs);
    this.timers.set(process, timer.unref());
    // A process that still does something takes no place, and nobody may cut it off.
    const idle = [...this.timers.keys()].filter(({ isAtWork }) => !isAtWork);
    for (const oldest of idle.slice(0, -maxIdleSessions())) this.dismiss(oldest, 'evicted');
  }

  remove(process: Process): void {
    clearTimeout(this.timers.get(process));
    this.timers.delete(process);
  }

  private dismiss(process: Process, reason: EndOfRest): void {
    this.remove(process);
    this.end(process, reason);
  }
}
