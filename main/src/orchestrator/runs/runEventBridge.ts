/** Brings what the agents of a run say to the page, and into the database where no lane has stored it already. */
import {
  deriveEventType,
  EventRouter,
  narrowStreamPayload,
  type PersistedEvent,
  RawEventsSink,
  TypedEventNarrowing,
} from '../../../../shared/streamParser';
import type { RunStreamEnvelope } from '../../../../shared/types/runStream';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import type { CliOutputEvent } from '../../services/panels/cli/cliContract';
import { errorMessage } from '../../utils/errorMessage';

export interface RunStreamPublisher {
  publish(runId: string, envelope: RunStreamEnvelope): unknown;
}

/** Tells of every run and chat; a run is the panel of its own agents. */
export interface OutputSource {
  on(name: 'output', listener: (event: CliOutputEvent) => void): unknown;
  off(name: 'output', listener: (event: CliOutputEvent) => void): unknown;
}

export interface RunEventBridge {
  /** Any further call does nothing. */
  dispose(): void;
}

export type BridgeOptions = {
  runId: string;
  source: OutputSource;
  publisher: RunStreamPublisher;
  logger?: LoggerLike;
  /** Called once. */
  onFirstMessage?: () => void;
} & (
  | { skipPersistence: true }
  | {
      skipPersistence?: false;
      db: DatabaseLike;
      /** In place of the bridge's own. */
      router?: EventRouter<PersistedEvent>;
      sink?: RawEventsSink;
    }
);

/** An event is stored before it is published. Neither failing harms the other, or the agent. */
export function bridgeEvents(options: BridgeOptions): RunEventBridge {
  const { runId, source, publisher, logger } = options;
  let { onFirstMessage } = options;
  const narrowing = new TypedEventNarrowing(logger && { verbose: (message) => logger.debug(message) });
  const store = options.skipPersistence ? undefined : openStore(options);

  const forward = ({ panelId, type, data }: CliOutputEvent) => {
    if (panelId !== runId || type !== 'json') return;
    onFirstMessage?.();
    onFirstMessage = undefined;
    const payload = narrowStreamPayload(data, narrowing);
    store?.router.emitForRun(runId, payload);
    try {
      publisher.publish(runId, {
        type: deriveEventType(payload),
        payload,
        timestamp: new Date().toISOString(),
      });
    } catch (error) {
      const context = { runId, error: errorMessage(error) };
      logger?.warn('[runEventBridge] publisher.publish threw unexpectedly', context);
    }
  };
  source.on('output', forward);
  return {
    dispose() {
      source.off('output', forward);
      store?.sink.dispose(runId);
    },
  };
}

function openStore({
  runId,
  logger,
  db,
  router = new EventRouter(),
  // Deltas come again as whole messages.
  sink = new RawEventsSink(db, logger, { skipEventTypes: ['stream_event'] }),
}: Exclude<BridgeOptions, { skipPersistence: true }>) {
  sink.attachToRouter(router, runId);
  return { router, sink };
}
