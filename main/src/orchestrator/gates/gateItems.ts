/**
 * Reads of the inbox items at which runs stand still. An older database has none; a broken one is no answer, or a run
 * would wait for a person who has decided already.
 */
import type { ReviewItemStatus } from '../../../../shared/types/reviews';
import { HUMAN_GATE_SOURCE_PREFIX, SYSTEMIC_PAUSE_SOURCE_PREFIX } from '../../../../shared/types/reviews';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { readIfThere } from '../../database/olderSchema';
import { statement } from '../../database/statement';
import { hasReviewItemsTable } from '../reviewItemListing';

const bySource = statement<[runId: string, source: string], { id: string }>(`
  SELECT id FROM review_items
  WHERE run_id = ? AND source = ? AND kind = 'decision' AND status = 'pending' ORDER BY created_at, id LIMIT 1`);

export function findPendingDecision(db: DatabaseLike, runId: string, source: string): string | null {
  return hasReviewItemsTable(db) ? (bySource(db).get(runId, source)?.id ?? null) : null;
}

export interface PendingSystemicPause {
  reviewItemId: string;
  projectId: number;
  payloadJson: string | null;
}

const pauseOfRun = statement<[runId: string, prefix: string], PendingSystemicPause>(`
  SELECT id AS reviewItemId, project_id AS projectId, payload_json AS payloadJson FROM review_items
  WHERE run_id = ? AND instr(source, ?) = 1 AND kind = 'decision' AND status = 'pending'
  ORDER BY created_at, id LIMIT 1`);

export function findPendingPause(db: DatabaseLike, runId: string): PendingSystemicPause | null {
  const found = hasReviewItemsTable(db) && pauseOfRun(db).get(runId, SYSTEMIC_PAUSE_SOURCE_PREFIX);
  return found && found.reviewItemId && found.projectId ? found : null;
}

const pendingWithPrefix = statement<[runId: string, prefix: string], { id: string; source: string }>(`
  SELECT id, source FROM review_items WHERE run_id = ? AND instr(source, ?) = 1 AND status = 'pending'`);

export function selectPendingWithSource(db: DatabaseLike, runId: string, prefix: string) {
  return hasReviewItemsTable(db) ? pendingWithPrefix(db).all(runId, prefix) : [];
}

export interface GateItem {
  title: string;
  body: string;
  status: ReviewItemStatus;
  resolution: string | null;
}

const gateItem = statement<
  [id: string],
  { title: string | null; body: string | null; status: ReviewItemStatus; resolution: string | null }
>('SELECT title, body, status, resolution FROM review_items WHERE id = ?');

export function readGateItem(db: DatabaseLike, reviewItemId: string): GateItem | null {
  const row = readIfThere(() => gateItem(db).get(reviewItemId));
  return row ? { ...row, title: row.title ?? '', body: row.body ?? '' } : null;
}

const awaitAnswer = statement<[id: string]>('UPDATE review_items SET is_unheard = 1 WHERE id = ?');
const unheardAnswer = statement<[runId: string, source: string], { id: string }>(`
  SELECT id FROM review_items
  WHERE run_id = ? AND source = ? AND is_unheard = 1 AND status = 'resolved'
  ORDER BY created_at DESC, id DESC LIMIT 1`);
const closeAnswers = statement<[runId: string, source: string | null]>(
  'UPDATE review_items SET is_unheard = 0 WHERE run_id = ? AND source = coalesce(?, source) AND is_unheard = 1',
);

/** Part of the transaction that opens the gate. */
export function awaitGateAnswer(db: DatabaseLike, reviewItemId: string): void {
  awaitAnswer(db).run(reviewItemId);
}

/** What a person decided while nobody waited for it: the run had been paused at this gate, or was cut off there. */
export function findUnheardAnswer(db: DatabaseLike, runId: string, stepId: string): string | null {
  const source = HUMAN_GATE_SOURCE_PREFIX + stepId;
  return readIfThere(() => unheardAnswer(db).get(runId, source)?.id) ?? null;
}

/** The run has acted on them, or is asked anew. Without a step those of all its gates. */
export function closeGateAnswers(db: DatabaseLike, runId: string, stepId?: string): void {
  readIfThere(() => closeAnswers(db).run(runId, stepId ? HUMAN_GATE_SOURCE_PREFIX + stepId : null));
}

const latestSettled = statement<
  [runId: string, source: string, gate: string],
  { status: ReviewItemStatus; resolution: unknown }
>(`
  SELECT status, resolution FROM review_items
  WHERE run_id = ? AND kind = 'decision' AND status <> 'pending'
    AND (source = ? OR CASE WHEN json_valid(payload_json) THEN json_extract(payload_json, '$.gate') END = ?)
  ORDER BY created_at DESC, id DESC LIMIT 1`);

/** Of the run's own step, or one that its agent has opened under that name. */
export function findLatestSettledGate(db: DatabaseLike, runId: string, stepId: string) {
  return latestSettled(db).get(runId, HUMAN_GATE_SOURCE_PREFIX + stepId, stepId);
}
