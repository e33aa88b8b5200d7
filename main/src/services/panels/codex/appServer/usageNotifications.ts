/*
 * Turns notifications of the Codex app server into signals about token use and about agents that
 * start or end. `parseCodexUsageSignals` picks a reader by the method name, and the reader checks
 * the params with a zod schema; params that do not fit give an empty list instead of an exception.
 * Items are split once more by their type, and one item can yield both a spawn and the states of
 * agents. Nothing is kept between calls, so relating one signal to another is left to the
 * receiver.
 */
import { z } from 'zod';
import { isRecord } from '../../../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../../../shared/utils/parsedJson';
import type { ServerNotification } from './frames';
import {
  parseThreadTokenUsageUpdated,
  parseTokenUsageBreakdown,
  type ThreadTokenUsageUpdated,
  type TokenUsageBreakdown,
} from './protocol';

/** One request to the model. */
export interface RawResponseCompleted {
  threadId: string;
  turnId: string;
  responseId: string;
  /** Null when Codex has told none. */
  usage: TokenUsageBreakdown | null;
}

/**
 * Carries neither thread nor turn, since `parseSpawnCall` reads nothing but the item; `callId` is
 * all that ties it to anything else.
 */
interface SpawnCall {
  callId: string;
  agentType: string | null;
  model: string | null;
}

/** What a notification says about who has used tokens, and about who is at work. */
export type CodexUsageSignal =
  | { kind: 'response'; notification: RawResponseCompleted }
  | { kind: 'tokenUsage'; notification: ThreadTokenUsageUpdated }
  | {
      kind: 'spawn';
      senderThreadId: string;
      turnId: string;
      receiverThreadIds: string[];
      model: string | null;
    }
  | ({ kind: 'spawnCall' } & SpawnCall)
  /** `threadId` is that of the agent that has sent the other one off. */
  | { kind: 'subAgentStarted'; threadId: string; turnId: string; agentThreadId: string; callId: string }
  | { kind: 'agentStates'; states: { threadId: string; terminal: boolean }[] }
  | { kind: 'turnStarted' | 'turnCompleted'; threadId: string; turnId: string }
  | { kind: 'threadActive' | 'threadIdle' | 'compaction'; threadId: string };

/** Whatever cannot be read tells nothing. */
export function parseCodexUsageSignals({ method, params }: ServerNotification): CodexUsageSignal[] {
  return readers[method]?.(params) ?? [];
}

/**
 * Compared letter by letter. A status outside this list yields no state at all, so agents are
 * reported here as ended but not as running.
 */
export const TERMINAL_AGENT_STATUSES = ['interrupted', 'completed', 'errored', 'shutdown', 'notFound'];
export const TERMINAL_ACTIVITY_KINDS = ['interrupted', 'completed'];

const text = z.string();
const ofThread = z.object({ threadId: text });

/**
 * `readItem` can stand here by name because function declarations are hoisted. The schemas further
 * down are constants, so they may be used only inside the functions, which run after the module
 * has loaded.
 */
const readers: Record<string, (params: unknown) => CodexUsageSignal[]> = {
  'rawResponse/completed': (params) => {
    const notification = parseRawResponseCompleted(params);
    return notification ? [{ kind: 'response', notification }] : [];
  },
  'thread/tokenUsage/updated': (params) => {
    const notification = parseThreadTokenUsageUpdated(params);
    return notification ? [{ kind: 'tokenUsage', notification }] : [];
  },
  'item/started': readItem,
  'item/completed': readItem,
  'rawResponseItem/completed': (params) => {
    const call = parseSpawnCall(params);
    return call ? [{ kind: 'spawnCall', ...call }] : [];
  },
  'turn/started': (params) => readTurn('turnStarted', params),
  'turn/completed': (params) => readTurn('turnCompleted', params),
  'thread/closed': (params) => readThread('threadIdle', params),
  'thread/status/changed': (params) => {
    const status = changedStatus.safeParse(params).data?.status;
    // Whatever is not 'active' counts as idle, even a status without a type. A status that is no
    // object fails the schema and gives no signal.
    return status ? readThread(status['type'] === 'active' ? 'threadActive' : 'threadIdle', params) : [];
  },
  'thread/compacted': (params) => readThread('compaction', params),
};

const changedStatus = z.object({ status: z.record(text, z.unknown()) });
const turn = z.object({ threadId: text, turn: z.object({ id: text }) });

function readTurn(kind: 'turnStarted' | 'turnCompleted', params: unknown): CodexUsageSignal[] {
  const told = turn.safeParse(params).data;
  return told ? [{ kind, threadId: told.threadId, turnId: told.turn.id }] : [];
}

function readThread(kind: 'threadActive' | 'threadIdle' | 'compaction', params: unknown): CodexUsageSignal[] {
  const told = ofThread.safeParse(params).data;
  return told ? [{ kind, threadId: told.threadId }] : [];
}

const rawResponse = z.object({ threadId: text, turnId: text, responseId: text, usage: z.unknown() });

/** Null as well for usage that cannot be read: the request then counts by what its thread has used. */
export function parseRawResponseCompleted(params: unknown): RawResponseCompleted | null {
  const told = rawResponse.safeParse(params).data;
  if (!told) return null;
  // The response is still reported here, so that its id becomes known even though it brings no
  // numbers.
  if (told.usage == null) return { ...told, usage: null };
  const usage = parseTokenUsageBreakdown(told.usage);
  // Usage that is there but does not parse makes the whole result null, so no 'response' signal
  // goes out, unlike the case above.
  return usage && { ...told, usage };
}

/**
 * The two literals do the filtering: another raw item, or a call of another function, fails the
 * schema and ends as null.
 */
const spawnCall = z.object({
  item: z.object({
    type: z.literal('function_call'),
    name: z.literal('spawn_agent'),
    call_id: text.min(1),
    arguments: text,
  }),
});
/**
 * A missing, empty or mistyped value becomes null instead of failing the object, so the `parse` in
 * `parseSpawnCall` does not throw for a record. Arguments of {"agent_type": "", "model":
 * "gpt-5.5"} give a null `agentType` and keep the model.
 */
const filled = text.min(1).nullable().catch(null);
const spawnArguments = z.object({ agent_type: filled, model: filled });

/** The only place that names the role of an agent and the model that was asked for. */
export function parseSpawnCall(params: unknown): SpawnCall | null {
  const item = spawnCall.safeParse(params).data?.item;
  const given = item && parsedJson(item.arguments);
  if (!item || !isRecord(given)) return null;
  const { agent_type: agentType, model } = spawnArguments.parse(given);
  return { callId: item.call_id, agentType, model };
}

/**
 * The item has to be loose: a plain `z.object` would strip the keys that it does not name, and
 * `readToolCall` and `readActivity` would find none of theirs.
 */
const ofItem = z.object({ threadId: text, turnId: text, item: z.looseObject({ type: text }) });
/**
 * One entry without a status text fails the whole record, and then none of its states is told.
 */
const agentStates = z.record(text, z.object({ status: text }));
const spawnItem = z.object({
  tool: z.literal('spawnAgent'),
  senderThreadId: text,
  receiverThreadIds: z.array(text),
  model: text.nullable(),
});
const activityItem = z.object({ id: text, kind: text, agentThreadId: text });

/**
 * Serves both the start and the completion of an item, so the same spawn can be told twice.
 * `CodexDescendantRegistry.register` skips threads that it has already.
 */
function readItem(params: unknown): CodexUsageSignal[] {
  const told = ofItem.safeParse(params).data;
  if (told?.item.type === 'collabAgentToolCall') return readToolCall(told);
  if (told?.item.type === 'subAgentActivity') return readActivity(told);
  return [];
}

function readToolCall({ turnId, item }: z.infer<typeof ofItem>): CodexUsageSignal[] {
  const signals: CodexUsageSignal[] = [];
  const spawn = spawnItem.safeParse(item).data;
  if (spawn) {
    const { senderThreadId, receiverThreadIds, model } = spawn;
    // Pushed before the states, so that an agent is told of as sent off before it is told of as
    // ended. The sender comes from the item, not from the thread of the notification.
    signals.push({ kind: 'spawn', senderThreadId, turnId, receiverThreadIds, model });
  }
  // Works for tools other than 'spawnAgent' too. With a as 'completed' and b as 'running', only a
  // is passed on.
  const states = Object.entries(agentStates.safeParse(item['agentsStates']).data ?? {})
    .filter(([, { status }]) => TERMINAL_AGENT_STATUSES.includes(status))
    .map(([threadId]) => ({ threadId, terminal: true }));
  if (states.length > 0) signals.push({ kind: 'agentStates', states });
  return signals;
}

function readActivity({ threadId, turnId, item }: z.infer<typeof ofItem>): CodexUsageSignal[] {
  const activity = activityItem.safeParse(item).data;
  if (!activity) return [];
  const { id: callId, kind, agentThreadId } = activity;
  if (kind === 'started') return [{ kind: 'subAgentStarted', threadId, turnId, agentThreadId, callId }];
  if (!TERMINAL_ACTIVITY_KINDS.includes(kind)) return [];
  // The thread that has ended is the agent's own, not the one in which the activity was told.
  return [{ kind: 'agentStates', states: [{ threadId: agentThreadId, terminal: true }] }];
}
