/** How the named requests of the page are answered. */
import type { Requests } from '../../../shared/bridge';
import type { RequestEnvelope } from '../../../shared/types/requestEnvelope';
import type { LoggerLike } from '../../../shared/types/seams';
import type { Messaging } from '../shell';
import { errorMessage } from '../utils/errorMessage';

export type Refusal = Extract<RequestEnvelope, { success: false }>;

/** Puts a family of handlers behind its channels. */
export function answerRequests(messaging: Pick<Messaging, 'handle'>, handlers: Partial<Requests>): void {
  for (const [channel, handler] of Object.entries(handlers)) {
    const answer = handler as (...args: unknown[]) => unknown;
    messaging.handle(channel, (_event, ...args) => answer(...args));
  }
}

export function refuse(error: string): Refusal {
  return { success: false, error };
}

/** Runs an operation whose failure the page reads as `failure`. The reason goes to the log. */
export function answering<Answer>(
  logger: LoggerLike,
  failure: string,
  operation: () => Answer | Promise<Answer>,
): Promise<Answer | Refusal> {
  return attempt(logger, failure, operation, () => failure);
}

/** The same for operations whose errors tell the user what to do. `failure` stands in for one without a message. */
export function answeringWithReason<Answer>(
  logger: LoggerLike,
  failure: string,
  operation: () => Answer | Promise<Answer>,
): Promise<Answer | Refusal> {
  return attempt(logger, failure, operation, (error) => (error instanceof Error && error.message) || failure);
}

async function attempt<Answer>(
  logger: LoggerLike,
  failure: string,
  operation: () => Answer | Promise<Answer>,
  describe: (error: unknown) => string,
): Promise<Answer | Refusal> {
  try {
    return await operation();
  } catch (error) {
    logger.error(`[IPC] ${failure}`, { error: errorMessage(error) });
    return refuse(describe(error));
  }
}
