/*
 * Rebuilds the usage rows of a run's agents from the notifications stored for it. The database
 * supplies the notifications, the root threads with their models, and the threads already counted
 * live. The notifications are parsed into signals, from which one pass registers who sent off whom
 * and another sums the responses by thread. Joining the two gives a row for each agent with usage,
 * under a key made of run, root thread, turn and agent, so that a repeated replay arrives at the
 * same keys.
 */
import type { DatabaseLike } from '../../../../../shared/types/seams';
import { isRecord } from '../../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../../shared/utils/parsedJson';
import { statement } from '../../../database/statement';
import { CODEX_RAW_NOTIFICATION_EVENT_TYPE } from './appServer/rawNotificationSink';
import { CodexUsageTotals, completeUsage } from './appServer/usageAccumulator';
import { type CodexDescendant, CodexDescendantRegistry } from './appServer/usageLedger';
import {
  type CodexUsageSignal,
  parseCodexUsageSignals,
  type RawResponseCompleted,
} from './appServer/usageNotifications';
import { CODEX_DEFAULT_MODEL, type CodexUsagePayload, storeUsageRow } from './codexUsageRows';

/** What a run's Codex has said, as it was stored. */
export interface CodexUsageHistory {
  runId: string;
  /** In the order in which they were stored. */
  notifications: readonly { payloadJson: string; createdAt: string }[];
  /** Their usage stands in the results of their turns. */
  rootThreadIds: readonly string[];
  /** Their usage was counted while they were at work. */
  liveThreadIds: readonly string[];
  /**
   * Null when no model is known for the thread; the rows then fall back to CODEX_DEFAULT_MODEL.
   */
  rootModel: (rootThreadId: string) => string | null;
}

/**
 * `createdAt` is the time of the agent's latest counted response, not that of the replay, so a row
 * is dated by when the work was done and comes out the same each time.
 */
export interface ReplayedUsageRow {
  key: string;
  payload: CodexUsagePayload;
  createdAt: string;
}

/** The turn in which the first agent of a chain was sent off. */
interface Origin {
  rootThreadId: string;
  turnId: string;
}

interface ThreadUsage {
  totals: CodexUsageTotals;
  /** Of the latest response. */
  createdAt: string;
}

/** What the agents have used that other agents had sent off: a row for each. */
export function replayCodexRunNotifications(history: CodexUsageHistory): ReplayedUsageRow[] {
  const { runId, rootModel } = history;
  const rootThreadIds = new Set(history.rootThreadIds);
  // Only a root thread can start a chain. Agents further down carry the origin of their chain,
  // which is why a grandchild's key names the root thread and not its parent.
  const descendants = new CodexDescendantRegistry<Origin>((rootThreadId, turnId) =>
    rootThreadIds.has(rootThreadId) ? { rootThreadId, turnId } : null,
  );
  const signals = readSignals(history);
  // All spawns are registered before any row is made, so a response that was stored ahead of its
  // spawn still finds its agent.
  const agents = signals.flatMap(({ signal }) => registerSentOff(descendants, signal));
  const usageByThread = sumOfResponses(signals, history.liveThreadIds);
  return agents.flatMap(({ threadId, parentThreadId, owner: { rootThreadId, turnId } }) => {
    const used = usageByThread.get(threadId);
    // No row for agents that never reported usage or were counted live. Root threads do have a sum
    // in the map, but as they are not among the agents it is never asked for.
    if (!used) return [];
    const model = descendants.resolveModel(threadId, rootModel(rootThreadId) ?? CODEX_DEFAULT_MODEL);
    const payload: CodexUsagePayload = {
      type: 'subagent_usage',
      provider: 'codex',
      thread_id: threadId,
      parent_thread_id: parentThreadId,
      invocation_id: null,
      model_inferred: model.inferred,
      message: { model: model.model, usage: completeUsage(used.totals.snapshot()) },
    };
    const key = `codex-subagent-run:${runId}:${rootThreadId}:${turnId}:${threadId}`;
    return [{ key, payload, createdAt: used.createdAt }];
  });
}

interface StoredSignal {
  signal: CodexUsageSignal;
  createdAt: string;
}

function readSignals({ notifications }: CodexUsageHistory): StoredSignal[] {
  return notifications.flatMap(({ payloadJson, createdAt }) => {
    const stored = parsedJson(payloadJson);
    // The query has already narrowed the rows, but this function also takes histories from other
    // callers, and a payload that is no object must not stop the rest.
    if (!isRecord(stored) || !REPLAYED_METHODS.includes(String(stored['method']))) return [];
    const notification = { method: String(stored['method']), params: stored['params'] };
    return parseCodexUsageSignals(notification).map((signal) => ({ signal, createdAt }));
  });
}

function registerSentOff(
  descendants: CodexDescendantRegistry<Origin>,
  signal: CodexUsageSignal,
): CodexDescendant<Origin>[] {
  if (signal.kind === 'subAgentStarted') {
    const { threadId, turnId, agentThreadId } = signal;
    // The model stays null because the call that might name it, a rawResponseItem/completed, is
    // not among the replayed methods. The registry then has to resolve it.
    return descendants.register(threadId, turnId, [{ threadId: agentThreadId, model: null }]);
  }
  if (signal.kind !== 'spawn') return [];
  const { senderThreadId, turnId, receiverThreadIds, model } = signal;
  const children = receiverThreadIds.map((threadId) => ({ threadId, model }));
  return descendants.register(senderThreadId, turnId, children);
}

function sumOfResponses(
  signals: readonly StoredSignal[],
  liveThreadIds: readonly string[],
): Map<string, ThreadUsage> {
  const counted = new Set<string>();
  const usageByThread = new Map<string, ThreadUsage>();
  const count = ({ threadId, responseId, usage }: RawResponseCompleted, createdAt: string) => {
    const response = `${threadId} ${responseId}`;
    // A response without usage is not marked as counted, so a later copy that has it would still
    // count. A live thread is left out entirely, as its tokens already stand in rows of their own.
    if (!usage || liveThreadIds.includes(threadId) || counted.has(response)) return;
    counted.add(response);
    const used = usageByThread.get(threadId) ?? { totals: new CodexUsageTotals(), createdAt };
    used.totals.add(usage);
    // Compared as text, which gives the order in time as long as all stamps have the ISO form of
    // toISOString.
    if (createdAt > used.createdAt) used.createdAt = createdAt;
    usageByThread.set(threadId, used);
  };
  for (const { signal, createdAt } of signals) {
    if (signal.kind === 'response') count(signal.notification, createdAt);
  }
  return usageByThread;
}

/**
 * The query below spells out the same three methods; a method added in only one of the two places
 * is not replayed.
 */
const REPLAYED_METHODS = ['rawResponse/completed', 'item/started', 'item/completed'];

/** What is stored begins with its method, so that nearly all rows are passed over by their first letters. */
const REPLAY_NOTIFICATIONS_SQL = `
  SELECT payload_json AS payloadJson, created_at AS createdAt FROM raw_events
  WHERE run_id = ? AND event_type = '${CODEX_RAW_NOTIFICATION_EVENT_TYPE}' AND created_at < ?
    AND (
      ${beginsWith('rawResponse/completed')}
      OR (${beginsWith('item/started')} OR ${beginsWith('item/completed')})
        AND (instr(payload_json, '"collabAgentToolCall"') OR instr(payload_json, '"subAgentActivity"'))
    )
  ORDER BY id`;

/**
 * Has to remain a function declaration: the SQL constant above calls it while the module loads,
 * before this line is reached, and only a hoisted function exists by then.
 */
function beginsWith(method: string): string {
  // Matches only JSON with `method` as its first key and no spaces. The closing quote makes the
  // name match as a whole; for rawResponse/completed the beginning is 33 characters long.
  const beginning = `{"method":"${method}"`;
  return `substr(payload_json, 1, ${beginning.length}) = '${beginning}'`;
}

const storedNotifications = statement<
  [runId: string, before: string],
  CodexUsageHistory['notifications'][number]
>(REPLAY_NOTIFICATIONS_SQL);

/**
 * Codex threads of the run, oldest invocation first, each with its own model or else that of the
 * run.
 */
const rootThreads = statement<[runId: string], { threadId: string; model: string | null }>(`
  SELECT invocations.external_session_id AS threadId, COALESCE(invocations.model, runs.model) AS model
  FROM agent_invocations invocations JOIN workflow_runs runs ON runs.id = invocations.run_id
  WHERE run_id = ? AND invocations.agent_runtime = 'codex-sdk' AND external_session_id IS NOT NULL
  ORDER BY invocations.id`);

/**
 * Threads with a row from live counting. Rows of an earlier replay are excluded, otherwise a
 * second replay would take its own agents for live ones and find nothing to count.
 */
const liveThreads = statement<[runId: string], { threadId: string }>(`
  SELECT DISTINCT json_extract(payload_json, '$.thread_id') AS threadId FROM raw_events
  WHERE run_id = ? AND event_type = 'subagent_usage' AND dedup_key LIKE 'codex-%'
    AND dedup_key NOT LIKE 'codex-subagent-run:%'`);

/**
 * For runs whose agents worked before their usage was counted. `before` is the start of the program: what has come
 * since is being counted. Doing it again changes nothing.
 */
export function replayCodexRunUsage(
  db: DatabaseLike,
  runId: string,
  before = new Date().toISOString(),
): { hasResponses: boolean; rowsWritten: number } {
  const notifications = storedNotifications(db).all(runId, before);
  // Several invocations can share one thread; the map keeps the model of the last.
  const models = new Map(
    rootThreads(db)
      .all(runId)
      .map(({ threadId, model }) => [threadId, model]),
  );
  const rows = replayCodexRunNotifications({
    runId,
    notifications,
    rootThreadIds: [...models.keys()],
    liveThreadIds: liveThreads(db)
      .all(runId)
      .map(({ threadId }) => threadId),
    rootModel: (threadId) => models.get(threadId) ?? null,
  });
  for (const { key, payload, createdAt } of rows) storeUsageRow(db, runId, key, payload, createdAt);
  // Tells whether the run has stored responses at all, which can be true with no rows written, for
  // example when only the root thread has used tokens.
  const hasResponses = notifications.some(({ payloadJson }) =>
    payloadJson.startsWith('{"method":"rawResponse/completed"'),
  );
  return { hasResponses, rowsWritten: rows.length };
}
