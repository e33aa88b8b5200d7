import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';

export interface NewApproval {
  id: string;
  runId: string;
  toolName: string;
  inputJson: string;
  now: string;
}

// The approval's own id stands for the tool call's, which not every agent has.
const insert = statement<string[]>(`
  INSERT INTO approvals (id, run_id, tool_name, tool_input_json, tool_use_id, status, created_at)
  VALUES (?, ?, ?, ?, ?, 'pending', ?)`);

export function insertApproval(db: DatabaseLike, { id, runId, toolName, inputJson, now }: NewApproval): void {
  insert(db).run(id, runId, toolName, inputJson, id, now);
}

const decide = statement<[status: string, by: string, now: string, id: string]>(`
  UPDATE approvals SET status = ?, decided_by = ?, decided_at = ? WHERE id = ? AND status = 'pending'`);

/** False when the approval was settled before. */
export function decideApproval(
  db: DatabaseLike,
  id: string,
  status: 'approved' | 'rejected' | 'timed_out',
  decidedBy: 'user' | 'system',
  now: string,
): boolean {
  return decide(db).run(status, decidedBy, now, id).changes === 1;
}

export interface PendingApprovalRow {
  id: string;
  run_id: string;
  /** 0 once the agent has stopped waiting. The ask stays open, since the agent may come back to it. */
  awaited: 0 | 1;
}

const pendingOfRun = statement<[runId: string], PendingApprovalRow>(`
  SELECT id, run_id, awaited FROM approvals WHERE status = 'pending' AND run_id = ? ORDER BY created_at, id`);

export function pendingApprovalsOfRun(db: DatabaseLike, runId: string): PendingApprovalRow[] {
  return pendingOfRun(db).all(runId);
}

/** From when to when somebody was waited for. */
export interface WaitRow {
  since: string;
  until: string;
}

const decidedOfRun = statement<[runId: string], WaitRow>(`
  SELECT created_at AS since, decided_at AS until FROM approvals
  WHERE run_id = ? AND decided_at IS NOT NULL ORDER BY created_at, id`);

export function waitsForApproval(db: DatabaseLike, runId: string): WaitRow[] {
  return decidedOfRun(db).all(runId);
}

const writeAwaited = statement<[awaited: 0 | 1, id: string]>('UPDATE approvals SET awaited = ? WHERE id = ?');

export function setApprovalAwaited(db: DatabaseLike, id: string, isAwaited: boolean): void {
  writeAwaited(db).run(isAwaited ? 1 : 0, id);
}

const unawaited = statement<[runId: string, toolName: string, inputJson: string], { id: string }>(`
  SELECT id FROM approvals
  WHERE status = 'pending' AND awaited = 0 AND run_id = ? AND tool_name = ? AND tool_input_json = ?
  ORDER BY created_at, id LIMIT 1`);

/** The same ask, still open from before its agent stopped waiting. */
export function findUnawaitedApproval(db: DatabaseLike, ask: NewApproval): string | undefined {
  return unawaited(db).get(ask.runId, ask.toolName, ask.inputJson)?.id;
}
