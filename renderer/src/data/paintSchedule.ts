/**
 * How soon a part of the page shows new data: with the next frame, or ten times a second when nobody looks. While the
 * person writes, keys go first (keysFirst.ts).
 */
export type Pace = 'frame' | 'slow';

const SLOW_INTERVAL_MS = 100;

interface PaintClock {
  requestFrame: (callback: () => void) => void;
  after: (delayMs: number, callback: () => void) => void;
}

/**
 * Runs each job at most once per paint, however often it is asked for. Twelve agents that stream at once
 * then cost one rendering a frame, not hundreds.
 */
export class PaintSchedule {
  /** New data then waits for `catchUp`, but no longer than where nobody looks. */
  isWriting = false;
  private readonly waiting: Record<Pace, Set<() => void>> = { frame: new Set(), slow: new Set() };

  constructor(private readonly clock: PaintClock) {}

  request(job: () => void, pace: Pace = 'frame'): void {
    const jobs = this.waiting[pace];
    const isScheduled = jobs.size > 0;
    jobs.add(job);
    if (isScheduled) return;
    const run = () => this.run(pace, jobs);
    if (pace === 'frame' && !this.isWriting) this.clock.requestFrame(run);
    else this.clock.after(SLOW_INTERVAL_MS, run);
  }

  /** Shows at once what waits for the next frame. */
  catchUp(): void {
    this.run('frame', this.waiting.frame);
  }

  private run(pace: Pace, jobs: ReadonlySet<() => void>): void {
    if (this.waiting[pace] !== jobs) return; // they were run earlier
    this.waiting[pace] = new Set();
    for (const job of jobs) job();
  }
}

export const paints = new PaintSchedule({
  requestFrame: (callback) => {
    // A hidden window gets no frames, and its data must not wait until somebody looks.
    const late = setTimeout(() => {
      cancelAnimationFrame(frame);
      callback();
    }, SLOW_INTERVAL_MS);
    const frame = requestAnimationFrame(() => {
      clearTimeout(late);
      callback();
    });
  },
  after: (delayMs, callback) => setTimeout(callback, delayMs),
});
