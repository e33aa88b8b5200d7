import {
  agentStreamEventToClaudeStreamEvent,
  isAgentStreamEvent,
  MessageProjection,
  TypedEventNarrowing,
} from '../../../shared/streamParser';
import type { LoggerLike } from '../../../shared/types/seams';
import type { Unfinished, UnifiedMessage } from '../../../shared/types/unifiedMessage';
import { parsedJson } from '../../../shared/utils/parsedJson';
import { parseTimestamp } from '../../../shared/utils/timestamps';

export interface StoredEvent {
  payload_json: string;
  created_at: string;
}

/** Turns stored events, in order, into the messages of a chat, with the times at which they were said. */
export class StoredTranscript {
  private readonly narrowing: TypedEventNarrowing;
  private readonly projection: MessageProjection;

  constructor(ownerId: string, logger?: LoggerLike) {
    this.narrowing = new TypedEventNarrowing(logger && { verbose: (message) => logger.debug(message) });
    this.projection = new MessageProjection(ownerId, logger);
  }

  unfinished(): Unfinished {
    return this.projection.unfinished();
  }

  /** Null for an event that adds to an earlier message, or says nothing. */
  project({ payload_json, created_at }: StoredEvent): UnifiedMessage | null {
    const payload = parsedJson(payload_json);
    if (payload === undefined) return null;
    const event = isAgentStreamEvent(payload)
      ? agentStreamEventToClaudeStreamEvent(payload)
      : this.narrowing.narrow(payload);
    const message = this.projection.project(event);
    // The copy shares its segments with the projection's own record, in which later events settle tool calls.
    return message && { ...message, timestamp: parseTimestamp(created_at).toISOString() };
  }
}
