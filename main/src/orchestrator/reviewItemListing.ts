/**
 * Inbox items that belong to somebody else's change: the run that waits and the item that says so are written
 * in one transaction, the caller's. Nothing here announces anything; the caller does so after its commit with
 * `emitReviewItemChangedById`. Also the narrow reads of the inbox, so that nobody writes them twice.
 */

import type { QuestionPayload } from '../../../shared/types/questions';
import {
  ASK_USER_QUESTION_RECOVERY_SOURCE,
  type DecisionPayload,
  type FindingSeverity,
  type PermissionPayload,
  type ReviewItem,
  type ReviewItemKind,
} from '../../../shared/types/reviews';
import type { DatabaseLike } from '../../../shared/types/seams';
import { statement } from '../database/statement';
import { taskOfAsker } from './inbox/askers';
import {
  HUMAN_AUDIENCE_CLAUSE,
  hasReviewItemsTable,
  insertReviewItem,
  type NewReviewItem,
  type ReviewItemRow,
  type Settlement,
  settleReviewItem,
  toReviewItem,
} from './inbox/reviewItemTable';

export * from './inbox/findings';
export { hasReviewItemsTable };

/** Whom the history of these items names, whoever settled them. */
const FOLD_ACTOR = 'orchestrator';

export interface PermissionCoWrite {
  runId: string;
  /** See inbox/askers.ts. */
  asker?: string | null;
  toolName: string;
  input: Record<string, unknown>;
  approvalId: string;
  source: string;
  now: string;
}

/** The new item's id; null where there is no inbox or no project to file it in. */
export function coWritePermissionReviewItem(db: DatabaseLike, ask: PermissionCoWrite): string | null {
  const payload: PermissionPayload = {
    kind: 'permission',
    toolName: ask.toolName,
    toolInput: ask.input,
    approvalId: ask.approvalId,
  };
  const title = `Permission: ${ask.toolName}`;
  const { runId, asker, source, now } = ask;
  return coWrite(db, { kind: 'permission', title, payload, runId, source }, now, asker);
}

export interface DecisionCoWrite {
  runId: string;
  /** The agent that asks, if it is one. */
  asker?: string | null;
  title: string;
  body?: string | null;
  source: string;
  payload?: DecisionPayload | null;
  now: string;
}

export function coWriteDecisionReviewItem(db: DatabaseLike, decision: DecisionCoWrite): string | null {
  const { runId, asker, title, body, source, payload = null, now } = decision;
  return coWrite(db, { kind: 'decision', title, body, payload, runId, source }, now, asker);
}

const projectOfRun = statement<[runId: string], { id: number }>(`
  SELECT projects.id FROM workflow_runs JOIN projects ON projects.id = workflow_runs.project_id
  WHERE workflow_runs.id = ?`);

function coWrite(
  db: DatabaseLike,
  item: Omit<NewReviewItem, 'projectId' | 'blocking'> & { runId: string },
  now: string,
  asker: string | null = null,
): string | null {
  const project = hasReviewItemsTable(db) ? projectOfRun(db).get(item.runId) : undefined;
  if (!project) return null;
  // Of several lanes, the person has to know which one asks.
  const task = taskOfAsker(db, item.runId, asker);
  const payload = task ? { ...item.payload, asker, task } : item.payload;
  return insertReviewItem(db, { ...item, payload, projectId: project.id, blocking: true }, FOLD_ACTOR, now)
    .id;
}

/** For a question whose agent is gone: the item keeps it answerable, and its run from being finished. */
export function buildAskUserQuestionRecoveryGate(
  runId: string,
  questions: QuestionPayload[],
  now: string,
): DecisionCoWrite {
  const [first] = questions;
  return {
    runId,
    title: first ? `Unanswered question: ${first.question}` : 'The agent needs your answer to continue',
    source: ASK_USER_QUESTION_RECOVERY_SOURCE,
    payload: { kind: 'decision', gate: 'ask-user-question-recovery', recoveredQuestions: questions },
    now,
  };
}

// Every item has one of these two values; naming them lets the index on (blocking, status) find the few open ones.
const permissionOfApproval = statement<[approvalId: string], { id: string; run_id: string | null }>(`
  SELECT id, run_id FROM review_items
  WHERE blocking IN (0, 1) AND status = 'pending' AND kind = 'permission'
    AND CASE WHEN json_valid(payload_json) THEN json_extract(payload_json, '$.approvalId') END = ?`);

/** These three answer the item's id, or null when nothing was pending: settling twice is no error. */
export function resolvePermissionReviewItem(
  db: DatabaseLike,
  approvalId: string,
  resolvedBy: string,
  resolution: string,
  now: string,
  runId?: string,
): string | null {
  const item = hasReviewItemsTable(db) ? permissionOfApproval(db).get(approvalId) : undefined;
  if (!item) return null;
  return resolveReviewItemById(db, item.id, resolvedBy, resolution, now, runId ?? item.run_id);
}

export const resolveReviewItemById = settlingAs('resolved');
export const dismissReviewItemById = settlingAs('dismissed');

function settlingAs(status: Settlement['status']) {
  return (
    db: DatabaseLike,
    reviewItemId: string,
    resolvedBy: string,
    resolution: string | null,
    now: string,
    runId: string | null = null,
  ): string | null => {
    if (!hasReviewItemsTable(db)) return null;
    const settlement = { status, resolvedBy, resolution, actor: FOLD_ACTOR, runId, now };
    return settleReviewItem(db, reviewItemId, settlement) && reviewItemId;
  };
}

const PENDING_BLOCKING = `run_id = ? AND blocking = 1 AND status = 'pending'`;

const countBlocking = statement<[runId: string], { count: number }>(`
  SELECT COUNT(*) AS count FROM review_items WHERE ${PENDING_BLOCKING} AND ${HUMAN_AUDIENCE_CLAUSE}`);

/** A run that stands still may go on only when this is 0. */
export function countPendingBlockingReviewItems(db: DatabaseLike, runId: string): number {
  return hasReviewItemsTable(db) ? countBlocking(db).get(runId)!.count : 0;
}

export interface PendingBlockingRow {
  id: string;
  kind: ReviewItemKind;
  source: string | null;
  severity: FindingSeverity | null;
  title: string;
  body: string;
}

const blockingForPeople = statement<[runId: string], ReviewItemRow>(`
  SELECT * FROM review_items WHERE ${PENDING_BLOCKING} AND ${HUMAN_AUDIENCE_CLAUSE} ORDER BY created_at, id`);

/** The items behind that number, oldest first. */
export function selectPendingBlockingItemRows(db: DatabaseLike, runId: string): PendingBlockingRow[] {
  if (!hasReviewItemsTable(db)) return [];
  return blockingForPeople(db)
    .all(runId)
    .map(({ id, kind, source, severity, title, body }) => ({
      id,
      kind,
      source: source || null,
      severity: severity || null,
      title,
      body: body ?? '',
    }));
}

const blockingOfAnyAudience = statement<[runId: string], ReviewItemRow>(`
  SELECT * FROM review_items WHERE ${PENDING_BLOCKING} ORDER BY created_at, id`);

/** Whoever has to act on them, the machine included. */
export function selectPendingBlockingReviewItems(db: DatabaseLike, runId: string): ReviewItem[] {
  return hasReviewItemsTable(db) ? blockingOfAnyAudience(db).all(runId).map(toReviewItem) : [];
}

const questionRecovery = statement<[runId: string]>(`
  SELECT 1 FROM review_items WHERE ${PENDING_BLOCKING} AND source = '${ASK_USER_QUESTION_RECOVERY_SOURCE}'`);

/** Whether a question of an agent that has gone still waits for its answer. */
export function hasPendingQuestionRecovery(db: DatabaseLike, runId: string): boolean {
  return hasReviewItemsTable(db) && questionRecovery(db).get(runId) !== undefined;
}
