/**
 * Chats are no workflow runs, yet approvals, questions and the tools that agents are given all ask for a run that
 * is under way. So each session has one of the workflow "__quick__", which has no steps: it idles at "running"
 * between the turns of the chat.
 */
import type { DatabaseLike } from '../../../shared/types/seams';
import { QUICK_WORKFLOW_NAME } from '../../../shared/types/workflows';
import { TERMINAL_RUN_STATUSES_SQL_IN } from '../../../shared/workflows/runStateMachine';
import { readIfThere } from '../database/olderSchema';
import { type DbSession, getSession } from '../database/repositories/sessions';
import { statement } from '../database/statement';
import type { WorkflowRegistry } from './workflowRegistry';

export interface ChatSentinelDeps {
  db: DatabaseLike;
  registry: Pick<WorkflowRegistry, 'ensureQuickWorkflow' | 'createRun'>;
}

/** Answers, for a session, the run on which its next chat turn hangs. */
export function makeChatSentinelProvider({ db, registry }: ChatSentinelDeps): (sessionId: string) => string {
  return (sessionId) => {
    const session = getSession(db, sessionId);
    if (!session) throw new Error(`A chat needs a session, and ${sessionId} does not exist`);
    if (session.chat_run_id) {
      reviveQuickRunToRunning(db, session.chat_run_id);
      if (isUsable(db).get(session.chat_run_id, QUICK_WORKFLOW_NAME)) return session.chat_run_id;
    }
    return mintSentinel({ db, registry }, session);
  };
}

// A run that has ended for good would fail every tool call of the chat.
const isUsable = statement<[runId: string, workflowName: string]>(`
  SELECT 1 FROM workflow_runs JOIN workflows ON workflows.id = workflow_runs.workflow_id
  WHERE workflow_runs.id = ? AND workflows.name = ? AND status NOT IN ${TERMINAL_RUN_STATUSES_SQL_IN}`);

const stampWorktree = statement<[worktreePath: string, runId: string]>(
  'UPDATE workflow_runs SET worktree_path = ? WHERE id = ?',
);

const linkToSession = statement<[runId: string, sessionId: string]>(
  'UPDATE sessions SET chat_run_id = ? WHERE id = ?',
);

/** The session's `run_id` stays: it may name a workflow run that the session hosts, or hosted. */
function mintSentinel({ db, registry }: ChatSentinelDeps, session: DbSession): string {
  return db.transaction(() => {
    const { runId } = registry.createRun(
      registry.ensureQuickWorkflow(session.project_id),
      session.substrate ?? 'sdk',
      session.id,
      session.agent_permission_mode,
      { requestedAgentProvider: session.agent_provider },
    );
    hostChat(db, session, runId);
    return runId;
  })();
}

/** From now on the turns of the session's chat hang on this run. */
export function hostChat(
  db: DatabaseLike,
  session: { id: string; worktree_path: string },
  runId: string,
): void {
  reviveQuickRunToRunning(db, runId);
  stampWorktree(db).run(session.worktree_path, runId);
  linkToSession(db).run(runId, session.id);
}

// The verdict on an experiment has used up the status of its arms.
const isSettledArm = statement<[runId: string]>(`
  SELECT 1 FROM workflow_runs JOIN experiments ON experiments.id = workflow_runs.experiment_id
  WHERE workflow_runs.id = ? AND experiments.status <> 'running'`);

// At "awaiting_review" without an open approval, the run merely rests.
const revive = statement<[runId: string, workflowName: string]>(`
  UPDATE workflow_runs SET
    status = 'running', started_at = COALESCE(started_at, datetime('now')), updated_at = datetime('now'),
    ended_at = NULL, outcome = NULL, error_message = NULL, stuck_reason = NULL, stuck_detected_at = NULL
  WHERE id = ?
    AND workflow_id IN (SELECT id FROM workflows WHERE name = ?)
    AND (
      status IN ('queued', 'starting', 'paused', 'stuck', 'failed')
      OR status = 'awaiting_review' AND NOT EXISTS (
        SELECT 1 FROM approvals WHERE run_id = workflow_runs.id AND status = 'pending'
      )
    )`);

/**
 * Makes the run of a chat usable for its next turn: a new one, and one that a restart or the detector of stuck
 * runs has put aside. Leaves every other run alone.
 */
export function reviveQuickRunToRunning(db: DatabaseLike, runId: string): { revived: boolean } {
  if (readIfThere(() => isSettledArm(db).get(runId))) return { revived: false };
  return { revived: revive(db).run(runId, QUICK_WORKFLOW_NAME).changes === 1 };
}
