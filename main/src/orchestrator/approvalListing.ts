/** Open tool calls as their cards show them. */
import { providerForRuntimeValue } from '../../../shared/agents';
import { type PendingApproval, truncatePayloadPreview } from '../../../shared/types/approvals';
import type { DatabaseLike } from '../../../shared/types/seams';
import { parseTimestamp } from '../../../shared/utils/timestamps';
import { hasColumn } from '../database/shape';
import { statement } from '../database/statement';
import type { ApprovalRequest } from './approvalRouter';
import { selectRunWorkflowName } from './workflowStore';

export { PAYLOAD_PREVIEW_MAX_LEN, truncatePayloadPreview } from '../../../shared/types/approvals';

/** Whose call it is. */
export type ApprovalAttribution = Pick<PendingApproval, 'sessionName' | 'worktreeName' | 'agentProvider'>;

/** The page hears of a new call in the record in which it also reads the list. */
export type ApprovalCreatedEvent = PendingApproval;

/**
 * One shared object that several paths return, so callers must copy it and not change it.
 */
export const EMPTY_ATTRIBUTION: ApprovalAttribution = {
  sessionName: null,
  worktreeName: null,
  agentProvider: null,
};

interface ApprovalRow extends RawAttribution {
  id: string;
  run_id: string;
  workflow_name: string;
  tool_name: string;
  tool_input_json: string;
  created_at: string;
}

/**
 * The text of the query depends on the database, because older schemas lack some columns. An
 * approval must have its run and workflow to be listed, while the session is joined loosely, so a
 * run without one still appears. The id settles the order of calls made at the same time.
 */
const pendingApprovals = statement<[], ApprovalRow>(
  (db) => `
  SELECT approvals.id, approvals.run_id, workflows.name AS workflow_name, approvals.tool_name,
    approvals.tool_input_json, approvals.created_at, ${attribution(db).columns}
  FROM approvals
    JOIN workflow_runs runs ON runs.id = approvals.run_id
    JOIN workflows ON workflows.id = runs.workflow_id
    ${attribution(db).join}
  WHERE approvals.status = 'pending'
  ORDER BY approvals.created_at, approvals.id`,
);

/** Of all projects, oldest first. */
export function selectPendingApprovals(db: DatabaseLike): PendingApproval[] {
  return pendingApprovals(db)
    .all()
    .map((row) => ({
      id: row.id,
      runId: row.run_id,
      workflowName: row.workflow_name,
      toolName: row.tool_name,
      payloadPreview: truncatePayloadPreview(row.tool_input_json),
      createdAt: parseTimestamp(row.created_at).toISOString(),
      ...toApprovalAttribution(row.session_name, row.agent_runtime, row.worktree_name),
    }));
}

/** What cannot be looked up is left out: the call waits, and its card must come. */
export function buildApprovalCreatedEvent(request: ApprovalRequest, db: DatabaseLike): ApprovalCreatedEvent {
  // Most of the card comes from the request itself. Only the workflow name and the attribution
  // need the database, and each has its own fallback, so one failing lookup does not cost the
  // other.
  const { id, runId, toolName, input, timestamp } = request;
  return {
    id,
    runId,
    workflowName: orElse('', () => selectRunWorkflowName(db, runId) ?? ''),
    toolName,
    payloadPreview: truncatePayloadPreview(JSON.stringify(input)),
    createdAt: new Date(timestamp).toISOString(),
    ...selectApprovalAttribution(db, runId),
  };
}

/**
 * `runs` must be the alias here as in the list, since the shared columns and join refer to it.
 */
const attributionOfRun = statement<[runId: string], RawAttribution>(
  (db) =>
    `SELECT ${attribution(db).columns} FROM workflow_runs runs ${attribution(db).join} WHERE runs.id = ?`,
);

export function selectApprovalAttribution(db: DatabaseLike, runId: string): ApprovalAttribution {
  return orElse(EMPTY_ATTRIBUTION, () => {
    // With neither a session name nor a runtime in the schema, the query could give nothing but
    // nulls.
    if (!attribution(db).isKnown) return EMPTY_ATTRIBUTION;
    const row = attributionOfRun(db).get(runId);
    return row
      ? toApprovalAttribution(row.session_name, row.agent_runtime, row.worktree_name)
      : EMPTY_ATTRIBUTION;
  });
}

/** A run that recorded no runtime has no provider here, not the usual one. */
export function toApprovalAttribution(
  sessionName: unknown,
  agentRuntime: unknown,
  worktreeName?: unknown,
): ApprovalAttribution {
  const runtime = textOrNull(agentRuntime);
  // Null is settled before the runtime is looked up. "claude-interactive" gives "claude" and
  // "codex-pty" gives "codex".
  return {
    sessionName: textOrNull(sessionName),
    worktreeName: textOrNull(worktreeName),
    agentProvider: runtime === null ? null : providerForRuntimeValue(runtime, 'an open approval'),
  };
}

/**
 * Empty text counts as absent, so a card gets null and not a blank name.
 */
function textOrNull(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null;
}

/**
 * Unknown on purpose: a column may be a literal NULL, and SQLite does not hold a value to its
 * declared type. `textOrNull` narrows them.
 */
interface RawAttribution {
  session_name: unknown;
  agent_runtime: unknown;
  worktree_name: unknown;
}

/** The parts of a query over `workflow_runs runs` that the schema has. */
function attribution(db: DatabaseLike): { isKnown: boolean; columns: string; join: string } {
  const hasSession = columnExists(db, 'workflow_runs', 'session_id') && columnExists(db, 'sessions', 'name');
  // Tied to `hasSession`, because `sessions` is joined only then. Selecting from it without the
  // join would make the whole query fail.
  const hasWorktree = hasSession && columnExists(db, 'sessions', 'worktree_name');
  const hasRuntime = columnExists(db, 'workflow_runs', 'agent_runtime');
  // An absent column becomes NULL under the same alias, so the rows have one shape whatever the
  // schema.
  const columns = [
    `${hasSession ? 'sessions.name' : 'NULL'} AS session_name`,
    `${hasWorktree ? 'sessions.worktree_name' : 'NULL'} AS worktree_name`,
    `${hasRuntime ? 'runs.agent_runtime' : 'NULL'} AS agent_runtime`,
  ];
  return {
    isKnown: hasSession || hasRuntime,
    columns: columns.join(', '),
    join: hasSession ? 'LEFT JOIN sessions ON sessions.id = runs.session_id' : '',
  };
}

/**
 * Keyed weakly by the database object, so the answers can go when it does. They hold for as long
 * as it lives: a column added after the first question is not noticed, so migrations have to come
 * first.
 */
const knownColumns = new WeakMap<DatabaseLike, Map<string, boolean>>();

/** Asked once per column and database. Names come from here, never from outside. */
export function columnExists(db: DatabaseLike, table: string, column: string): boolean {
  const known = knownColumns.get(db) ?? new Map<string, boolean>();
  knownColumns.set(db, known);
  const key = `${table}.${column}`;
  let answer = known.get(key);
  // Undefined means not asked yet. A stored false is an answer too and is not looked up again.
  if (answer === undefined) {
    // A failed lookup counts as an absent column and is remembered as such.
    answer = orElse(false, () => hasColumn(db, table, column));
    known.set(key, answer);
  }
  return answer;
}

/**
 * Swallows what `read` throws, without a log, so it suits only values that a card can do without.
 * `read` must be synchronous, as a rejected promise would not be caught.
 */
function orElse<Result>(fallback: Result, read: () => Result): Result {
  try {
    return read();
  } catch {
    return fallback;
  }
}
