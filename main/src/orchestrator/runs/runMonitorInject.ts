import { EventEmitter } from 'node:events';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import type { CliOutputEvent } from '../../services/panels/cli/cliContract';
import { bridgeEvents, type RunEventBridge, type RunStreamPublisher } from './runEventBridge';

type Source = EventEmitter<{ output: [CliOutputEvent] }>;

/**
 * The way of a run's supervisor into the transcript. It belongs to no agent, so nobody else stores what it says. It
 * outlives each walk: people go on talking to it while the run rests.
 */
export class RunMonitorInject {
  private readonly channels = new Map<string, { source: Source; bridge: RunEventBridge }>();

  constructor(
    private readonly deps: { publisher?: RunStreamPublisher; db?: DatabaseLike; logger: LoggerLike },
  ) {}

  /** Answers the function that puts an event into the run's transcript. */
  open(runId: string): (event: object) => void {
    const { publisher, db, logger } = this.deps;
    if (!publisher || !db) return () => {};
    if (!this.channels.has(runId)) {
      const source: Source = new EventEmitter();
      this.channels.set(runId, { source, bridge: bridgeEvents({ runId, source, publisher, db, logger }) });
    }
    return (data) =>
      void this.channels.get(runId)?.source.emit('output', {
        panelId: runId,
        sessionId: runId,
        type: 'json',
        data,
        timestamp: new Date(),
      });
  }

  close(runId: string): void {
    this.channels.get(runId)?.bridge.dispose();
    this.channels.delete(runId);
  }
}
