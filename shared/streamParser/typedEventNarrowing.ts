import { type AgentStreamEvent, isAgentStreamEvent } from './agentStreamEvent';
import {
  type ClaudeStreamEvent,
  claudeStreamEventSchema,
  isUnknownStreamEvent,
  type UnknownStreamEvent,
} from './claudeStreamEvent';

/** Turns whatever an agent said into an event with a type. It never throws. */
export class TypedEventNarrowing {
  constructor(private readonly logger?: { verbose(message: string): void }) {}

  narrow(value: unknown): ClaudeStreamEvent | UnknownStreamEvent {
    const event = claudeStreamEventSchema.safeParse(value);
    if (event.success) return event.data;
    const [problem] = event.error.issues;
    this.logger?.verbose(
      `[TypedEventNarrowing] frame kept as unknown: ${problem?.path.join('.') || 'frame'}: ${problem?.message}`,
    );
    return { kind: '__unknown__', raw: value }; // newer agents say more
  }
}

/** For events that were stored or passed on, which may have their final form already. */
export function narrowStreamPayload(
  value: unknown,
  narrowing = new TypedEventNarrowing(),
): ClaudeStreamEvent | AgentStreamEvent | UnknownStreamEvent {
  return isAgentStreamEvent(value) || isUnknownStreamEvent(value) ? value : narrowing.narrow(value);
}
