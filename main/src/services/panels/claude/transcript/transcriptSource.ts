import type { TranscriptEvent, TurnEndMarker } from './normalizeTranscriptLine';

/**
 * Tells what an agent says in its terminal, as the structured lanes tell it. Callbacks come from timers, at any time
 * until `stop`, and must not throw.
 */
export interface TranscriptSource {
  start(onLine: (event: TranscriptEvent) => void, onTurnEnd: (marker: TurnEndMarker) => void): Promise<void>;
  /** For a conversation that is taken up again: what it holds already is not told. False when it is not there. */
  bindKnownFileFromEnd?(sessionUuid: string): boolean;
  /** Resolves once the conversation is found, and rejects when that takes too long; the search may still go on. */
  waitForFirstLine(timeoutMs: number): Promise<void>;
  /** A turn has begun, so there must be a conversation soon. */
  armDiscoveryDeadline?(): void;
  /** The agent's own id of the conversation; undefined until it is found. */
  getSessionUuid(): string | undefined;
  /** Nothing is told after it returns. */
  stop(): void;
}
