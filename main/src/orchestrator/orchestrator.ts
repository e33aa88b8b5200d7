import { EventEmitter } from 'node:events';
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import { every } from '../utils/background';
import { stuckRunEvents } from './rpc/events';
import type { RunQueueRegistry } from './runQueueRegistry';
import { type StuckDetectedEvent, StuckDetector, type StuckDetectorDeps } from './runs/stuckDetector';

const SCAN_INTERVAL_MS = 60_000;

export interface OrchestratorDeps extends Pick<StuckDetectorDeps, 'claudeManager'> {
  db: DatabaseLike;
  logger: LoggerLike;
  runQueues: Pick<RunQueueRegistry, 'drainAll'>;
  /** Whether a drain waits for the run's queue. */
  shouldWait?: (runId: string) => boolean;
}

/** Watches over the runs from the start of the program to its end. Both may be called twice. */
export class Orchestrator {
  /** "detected" with each run that has got stuck. */
  readonly stuckEvents = stuckRunEvents;
  private readonly detector: StuckDetector;
  private stopScanning: (() => void) | undefined;

  constructor(private readonly deps: OrchestratorDeps) {
    const emitter = new EventEmitter();
    emitter.on('runs:stuck', (event: StuckDetectedEvent) => this.stuckEvents.emit('detected', event));
    this.detector = new StuckDetector({ ...deps, emitter });
  }

  start(): void {
    this.stopScanning ??= every(SCAN_INTERVAL_MS, this.deps.logger, () => this.detector.scan());
  }

  /** Resolves when nothing is being written about any run. */
  async stop(): Promise<void> {
    if (!this.stopScanning) return;
    this.stopScanning();
    this.stopScanning = undefined;
    const { runQueues, shouldWait } = this.deps;
    await runQueues.drainAll({ shouldWait });
  }
}
