/** What the page and the watch over live runs ask about them. Nothing here writes. */
import type { DatabaseLike } from '../../../../shared/types/seams';
import type { WorkflowRunRow } from '../../../../shared/types/workflowRows';
import { QUICK_WORKFLOW_NAME } from '../../../../shared/types/workflows';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { primaryModelContextWindow } from '../../../../shared/utils/primaryModelUsage';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import { statement } from '../../database/statement';
import { selectRun } from '../workflowStore';

const ofProject = statement<[projectId: number], WorkflowRunRow>(`
  SELECT run.* FROM workflow_runs run LEFT JOIN workflows ON workflows.id = run.workflow_id
  WHERE run.project_id = ? AND workflows.name IS NOT '${QUICK_WORKFLOW_NAME}'
  ORDER BY run.created_at DESC, run.rowid DESC`);

/** The newest first. The runs on which chats hang are not among them. */
export function listRunsHandler(db: DatabaseLike, projectId: number): WorkflowRunRow[] {
  return ofProject(db).all(projectId);
}

export interface SessionRun {
  runId: string;
  status: string;
  /** Null when the workflow is gone. */
  workflowName: string | null;
}

const newestOfSession = statement<[sessionId: string], SessionRun>(`
  SELECT run.id AS runId, run.status, workflows.name AS workflowName
  FROM workflow_runs run LEFT JOIN workflows ON workflows.id = run.workflow_id
  WHERE run.session_id = ? ORDER BY run.created_at DESC, run.rowid DESC LIMIT 1`);

/** Whatever its status. */
export function resolveSessionRunHandler(db: DatabaseLike, sessionId: string): SessionRun | null {
  return newestOfSession(db).get(sessionId) ?? null;
}

// What is noted after a turn about the turn itself says nothing about the next one.
const newestSign = statement<[runId: string], { type: string }>(`
  SELECT event_type AS type FROM raw_events
  WHERE run_id = ? AND event_type NOT IN ('subagent_usage', 'codex_app_server_notification')
    AND NOT (event_type = 'step_transition' AND payload_json ->> '$.status' <> 'running')
  ORDER BY id DESC LIMIT 1`);

/** Whether the agent that leads the run has ended its turn. Never true for a run that we lead ourselves. */
export function isLatestRunTurnCompleted(db: DatabaseLike, runId: string): boolean {
  if (selectRun(db, runId)?.execution_model === 'programmatic') return false;
  const type = newestSign(db).get(runId)?.type;
  return type === 'result' || type === 'agent_result';
}

export interface StuckInspection {
  reason: string | null;
  /** Milliseconds since 1970. */
  detectedAt: number | null;
  /** The last ten, the newest first. */
  events: { id: number; type: string; payload: unknown; createdAt: string }[];
  /** For which the run has waited longest. */
  pendingApproval: { id: string; toolName: string; createdAt: string } | null;
}

const lastEvents = statement<
  [runId: string],
  { id: number; type: string; payloadJson: string; createdAt: string }
>(`
  SELECT id, event_type AS type, payload_json AS payloadJson, created_at AS createdAt
  FROM raw_events WHERE run_id = ? ORDER BY id DESC LIMIT 10`);

const oldestApproval = statement<[runId: string], NonNullable<StuckInspection['pendingApproval']>>(`
  SELECT id, tool_name AS toolName, created_at AS createdAt
  FROM approvals WHERE run_id = ? AND status = 'pending' ORDER BY created_at, id LIMIT 1`);

/** Null when there is no such run. */
export function getStuckInspectionHandler(db: DatabaseLike, runId: string): StuckInspection | null {
  const run = selectRun(db, runId);
  return (
    run && {
      reason: run.stuck_reason,
      detectedAt: run.stuck_detected_at,
      events: lastEvents(db)
        .all(runId)
        .map(({ payloadJson, ...event }) => ({ ...event, payload: parsedJson(payloadJson) })),
      pendingApproval: oldestApproval(db).get(runId) ?? null,
    }
  );
}

/** In tokens; absent as long as nobody has said it. */
export interface RunContextUsage {
  used?: number;
  window?: number;
}

// A sub-agent has a context of its own.
const lastPrompt = statement<[runId: string], { tokens: number }>(`
  SELECT IFNULL(payload_json ->> '$.message.usage.input_tokens', 0)
    + IFNULL(payload_json ->> '$.message.usage.cache_read_input_tokens', 0)
    + IFNULL(payload_json ->> '$.message.usage.cache_creation_input_tokens', 0) AS tokens
  FROM raw_events
  WHERE run_id = ? AND event_type = 'assistant'
    AND payload_json -> '$.message.usage' IS NOT NULL AND payload_json ->> '$.parent_tool_use_id' IS NULL
  ORDER BY id DESC LIMIT 1`);

const lastResults = statement<[runId: string], { modelUsage: string | null }>(`
  SELECT payload_json -> '$.modelUsage' AS modelUsage FROM raw_events
  WHERE run_id = ? AND event_type = 'result' ORDER BY id DESC LIMIT 20`);

export function selectRunContextUsage(db: DatabaseLike, runId: string): RunContextUsage {
  const windows = lastResults(db)
    .all(runId)
    .map((row) => primaryModelContextWindow(parsedJson(row.modelUsage)));
  return withoutAbsent({
    used: lastPrompt(db).get(runId)?.tokens,
    window: windows.find((tokens) => tokens !== null) ?? undefined,
  });
}
