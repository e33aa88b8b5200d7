/*
 * Holds the zod schemas of claudeStreamEvent.ts against two sources: the types that the Agent SDK
 * declares, compared by the compiler, and recorded turns, parsed at run time. The aliases before
 * the first test cut the SDK types down to the part that the schemas accept. The last test covers
 * the error for a switch that misses a variant.
 */
import type {
  SDKAssistantMessage,
  SDKPartialAssistantMessage,
  SDKPermissionDeniedMessage,
  SDKRateLimitEvent,
  SDKResultMessage,
  SDKSystemMessage,
  SDKTaskNotificationMessage,
  SDKTaskStartedMessage,
  SDKTaskUpdatedMessage,
  SDKUserMessage,
} from '@anthropic-ai/claude-agent-sdk';
import type { ToolResultBlockParam } from '@anthropic-ai/sdk/resources';
import type { BetaTextBlock, BetaThinkingBlock, BetaToolUseBlock } from '@anthropic-ai/sdk/resources/beta';
import { expect, expectTypeOf, test } from 'vitest';
import { recordedTurn } from '../../test/turns';
import {
  type AssistantEvent,
  assertNever,
  claudeStreamEventSchema,
  type RateLimitEvent,
  type ResultEvent,
  type StreamEvent,
  type SystemInitEvent,
  type SystemPermissionDeniedEvent,
  type SystemTaskNotificationEvent,
  type SystemTaskStartedEvent,
  type SystemTaskUpdatedEvent,
  type UserEvent,
} from './claudeStreamEvent';

/** The same fields without the interface around them, which no open object type takes. */
type Fields<T> = T extends string | number ? T : { [Field in keyof T]: Fields<T[Field]> };

/**
 * The SDK leaves the input of a call unknown, while contentBlockSchema wants a record; without
 * this narrowing the comparison of AssistantFrame would not compile.
 */
type ToolUse = Omit<BetaToolUseBlock, 'input'> & { input: Record<string, unknown> };
type AssistantFrame = Omit<SDKAssistantMessage, 'message'> & {
  message: Omit<SDKAssistantMessage['message'], 'content'> & {
    /**
     * Just the block kinds of contentBlockSchema. The SDK's union is wider, and one more kind
     * would keep the frame from extending AssistantEvent.
     */
    content: (BetaTextBlock | BetaThinkingBlock | ToolUse)[];
  };
};
/**
 * The SDK also allows a plain string as user content, which userEventSchema rejects, so the form
 * with tool results is compared.
 */
type ToolResultFrame = Omit<SDKUserMessage, 'message'> & {
  message: { role: 'user'; content: ToolResultBlockParam[] };
};

test('the schemas take what the pinned Agent SDK declares', () => {
  // Checked by the compiler: an SDK that says it differently fails the build and not the chat.
  expectTypeOf<Fields<SDKSystemMessage>>().toExtend<SystemInitEvent>();
  // The check runs from the SDK to the schema: an extra SDK field passes, but a required schema
  // field that the SDK drops or retypes does not.
  expectTypeOf<Fields<SDKPermissionDeniedMessage>>().toExtend<SystemPermissionDeniedEvent>();
  expectTypeOf<Fields<SDKTaskStartedMessage>>().toExtend<SystemTaskStartedEvent>();
  expectTypeOf<Fields<SDKTaskUpdatedMessage>>().toExtend<SystemTaskUpdatedEvent>();
  expectTypeOf<Fields<SDKTaskNotificationMessage>>().toExtend<SystemTaskNotificationEvent>();
  expectTypeOf<Fields<AssistantFrame>>().toExtend<AssistantEvent>();
  expectTypeOf<Fields<ToolResultFrame>>().toExtend<UserEvent>();
  expectTypeOf<Fields<SDKResultMessage>>().toExtend<ResultEvent>();
  expectTypeOf<Fields<SDKPartialAssistantMessage>>().toExtend<StreamEvent>();
  expectTypeOf<Fields<SDKRateLimitEvent>>().toExtend<RateLimitEvent>();
});

test('of a real turn only the progress of background work is unknown', () => {
  const frames = [
    ...recordedTurn('claude'),
    ...recordedTurn('claudeStopped'),
    ...recordedTurn('claudeOutOfTurns'),
  ];
  const unknown = frames.filter((frame) => !claudeStreamEventSchema.safeParse(frame).success);
  // A rejected frame without a subtype would add undefined to the set and so break the exact list
  // below.
  const subtypes = new Set(unknown.map((frame) => (frame as { subtype?: string }).subtype));
  expect([...subtypes].sort()).toEqual(['background_tasks_changed', 'task_progress']);
});

test('a reader that forgot a variant says which', () => {
  expect(() => assertNever({ type: 'new_thing' } as never)).toThrow(
    'Unhandled stream event variant: new_thing',
  );
  expect(() => assertNever({} as never)).toThrow('Unhandled stream event variant: <no-type>');
});
