import type { SDKUserMessage } from '@anthropic-ai/claude-agent-sdk';
import type { PromptImage } from '../cli/AbstractCliManager';

export type MessageId = NonNullable<SDKUserMessage['uuid']>;

export interface PushOptions {
  /** The agent takes the message into the turn that is running. */
  steering?: boolean;
  /** Comes back with the result of the turn that answered the message. */
  id?: MessageId;
  images?: readonly PromptImage[];
}

/**
 * What an agent process reads. It stays open between messages, because permission requests of a running turn
 * are answered on the same channel.
 */
export interface PromptInput {
  readonly stream: AsyncIterableIterator<SDKUserMessage>;
  /** False when the input is closed and the message was not taken. */
  push(text: string, options?: PushOptions): boolean;
  close(): void;
}

/** For one turn: whoever drives it closes the input at the turn's result. */
export function createStreamingPromptInput(
  text: string,
  images?: readonly PromptImage[],
  id?: MessageId,
): PromptInput {
  return createPushablePromptInput(text, images, id);
}

/** For all turns of a conversation: each push is the next one. Without a text the first push begins it. */
export function createPersistentPromptInput(
  initialText?: string,
  images?: readonly PromptImage[],
  id?: MessageId,
): PromptInput {
  return createPushablePromptInput(initialText, images, id);
}

export function createPushablePromptInput(
  text?: string,
  images?: readonly PromptImage[],
  id?: MessageId,
): PromptInput {
  const waiting = text === undefined ? [] : [toMessage(text, { images, id })];
  let isClosed = false;
  let wakeReader = () => {};

  const close = () => {
    isClosed = true;
    wakeReader();
  };
  const stream: AsyncIterableIterator<SDKUserMessage> = {
    [Symbol.asyncIterator]: () => stream,
    async next() {
      while (waiting.length === 0 && !isClosed) {
        await new Promise<void>((resolve) => {
          wakeReader = resolve;
        });
      }
      const value = waiting.shift();
      return value ? { done: false, value } : { done: true, value: undefined };
    },
    async return() {
      close();
      return { done: true, value: undefined };
    },
  };
  return {
    stream,
    close,
    push(text, options = {}) {
      if (isClosed) return false;
      waiting.push(toMessage(text, options));
      wakeReader();
      return true;
    },
  };
}

function toMessage(text: string, { steering, id, images = [] }: PushOptions): SDKUserMessage {
  const pictures = images.map(({ mediaType, data }) => ({
    type: 'image' as const,
    source: { type: 'base64' as const, media_type: mediaType, data },
  }));
  return {
    type: 'user',
    message: { role: 'user', content: pictures.length > 0 ? [{ type: 'text', text }, ...pictures] : text },
    parent_tool_use_id: null,
    // Without it the agent takes the message for one that another agent has sent.
    origin: { kind: 'human' },
    ...(steering ? { priority: 'now' } : {}),
    ...(id ? { uuid: id } : {}),
  };
}
