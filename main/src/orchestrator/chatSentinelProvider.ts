/**
 * Chats are no workflow runs, yet approvals, questions and the tools that agents are given all ask for a run that
 * is under way. So each session has one of the workflow "__quick__", which has no steps: it idles at "running"
 * between the turns of the chat.
 */
import type { DatabaseLike } from '../../../shared/types/seams';
import { QUICK_WORKFLOW_NAME } from '../../../shared/types/workflows';
import { type RunStatus, TERMINAL_RUN_STATUSES_SQL_IN } from '../../../shared/workflows/runStateMachine';
import { readIfThere } from '../database/olderSchema';
import { type DbSession, getSession } from '../database/repositories/sessions';
import { statement } from '../database/statement';
import { isChatRun } from './inbox/gateRunStatus';
import { announceRun, moveRun, type RunMove } from './runs/transitions';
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
  const { runId, move } = db.transaction(() => {
    const { runId } = registry.createRun(
      registry.ensureQuickWorkflow(session.project_id),
      session.substrate ?? 'sdk',
      session.id,
      session.agent_permission_mode,
      { requestedAgentProvider: session.agent_provider },
    );
    return { runId, move: hostChat(db, session, runId) };
  })();
  announceRun(db, move);
  return runId;
}

/** From now on the turns of the session's chat hang on this run. Announce what it answers after the commit. */
export function hostChat(
  db: DatabaseLike,
  session: { id: string; worktree_path: string },
  runId: string,
): RunMove | null {
  const move = reviveChatRun(db, runId);
  stampWorktree(db).run(session.worktree_path, runId);
  linkToSession(db).run(runId, session.id);
  return move;
}

// The verdict on an experiment has used up the status of its arms.
const isSettledArm = statement<[runId: string]>(`
  SELECT 1 FROM workflow_runs JOIN experiments ON experiments.id = workflow_runs.experiment_id
  WHERE workflow_runs.id = ? AND experiments.status <> 'running'`);

const hasOpenApproval = statement<[runId: string]>(
  "SELECT 1 FROM approvals WHERE run_id = ? AND status = 'pending'",
);

/**
 * Makes the run of a chat usable for its next turn: a new one, and one that a restart or the detector of stuck
 * runs has put aside. Leaves every other run alone.
 */
export function reviveQuickRunToRunning(db: DatabaseLike, runId: string): { revived: boolean } {
  const move = reviveChatRun(db, runId);
  announceRun(db, move);
  return { revived: move !== null };
}

/** For a transaction. Whoever commits it announces what has changed. */
function reviveChatRun(db: DatabaseLike, runId: string): RunMove | null {
  if (!isChatRun(db, runId) || readIfThere(() => isSettledArm(db).get(runId))) return null;
  const from: RunStatus[] = ['queued', 'starting', 'paused', 'stuck', 'failed'];
  if (!hasOpenApproval(db).get(runId)) from.push('awaiting_review'); // it merely rests there
  return moveRun(db, runId, { from, to: 'running', isRevival: true });
}
