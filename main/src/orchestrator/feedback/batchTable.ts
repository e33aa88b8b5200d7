/*
 * Reads and adds the rows of feedback batches, each being one round of feedback on one document of
 * a run. The lookups share one column list, which renames the columns to the fields of
 * FeedbackBatch. insertBatch numbers a new round from those that listBatches finds for the same
 * document. hasRevision looks outside this table, into the entity history, for signs that a batch
 * was carried out.
 */
import { randomBytes } from 'node:crypto';
import type { FeedbackBatch, FeedbackBatchStatus, FeedbackDocument } from '../../../../shared/types/feedback';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { FeedbackError } from './feedbackOps';

/**
 * Shared by the queries below, which append their own conditions. The aliases must match the
 * fields of FeedbackBatch, as rows are returned as they are read.
 */
const BATCH = `
  SELECT id, project_id AS projectId, run_id AS runId, atype, source_ref AS sourceRef, round, status, error,
    created_at AS createdAt, applied_at AS appliedAt, session_id AS sessionId,
    current_attempt_id AS currentAttemptId, attempt_count AS attemptCount, blocked_reason AS blockedReason,
    dispatched_at AS dispatchedAt, applied_prototype_revision AS appliedPrototypeRevision
  FROM feedback_batches`;

/**
 * A filter that is null falls back to the column itself and so compares it with itself, which lets
 * every value through. The rowid settles the order within a round.
 */
const batchesOf = statement<[Record<string, string | null>], FeedbackBatch>(`
  ${BATCH} WHERE run_id = @runId AND atype = COALESCE(@atype, atype)
    AND source_ref = COALESCE(@sourceRef, source_ref)
  ORDER BY round, rowid`);

/**
 * Filters left out are turned into null, which the query takes as "any".
 */
export function listBatches(
  db: DatabaseLike,
  runId: string,
  atype?: string,
  sourceRef?: string,
): FeedbackBatch[] {
  return batchesOf(db).all({ runId, atype: atype ?? null, sourceRef: sourceRef ?? null });
}

const batchById = statement<[id: string], FeedbackBatch>(`${BATCH} WHERE id = ?`);

export function findBatch(db: DatabaseLike, id: string): FeedbackBatch | undefined {
  return batchById(db).get(id);
}

/**
 * For callers that cannot go on without the batch: an unknown id becomes a "not_found" error,
 * where findBatch answers undefined.
 */
export function requireBatch(db: DatabaseLike, id: string): FeedbackBatch {
  const batch = findBatch(db, id);
  if (batch) return batch;
  throw new FeedbackError('not_found', `feedback batch ${id} not found`);
}

/** What the history of an idea calls the revision of one of its documents. */
export const revisionOf = (atype: string): string => `${atype}-revised`;

/**
 * The times are compared as text, which gives the right order only while both are written in the
 * same ISO format. A revision at the very moment of the batch's creation counts.
 */
const revisedSince = statement<[{ sourceRef: string; runId: string; kind: string; createdAt: string }]>(`
  SELECT 1 FROM entity_events
  WHERE entity_type = 'idea' AND entity_id = @sourceRef AND run_id = @runId AND kind = @kind
    AND created_at >= @createdAt`);

/** Whether the text was written anew, though nobody could say so any more. */
export const hasRevision = (db: DatabaseLike, { atype, ...batch }: FeedbackBatch): boolean =>
  revisedSince(db).get({ ...batch, kind: revisionOf(atype) }) !== undefined;

/**
 * Covers all projects and runs, in no promised order.
 */
export const selectPendingBatches = statement<[], FeedbackBatch>(`${BATCH} WHERE status = 'pending'`);

const insert = statement<[Record<string, string | number | null>]>(`
  INSERT INTO feedback_batches (id, project_id, run_id, atype, source_ref, round, status, session_id, created_at)
  VALUES (@id, @projectId, @runId, @atype, @sourceRef, @round, @status, @sessionId, @now)`);

/** Rounds that came to nothing count, too. */
export function insertBatch(
  db: DatabaseLike,
  projectId: number,
  { runId, atype, sourceRef }: FeedbackDocument,
  given: { status: FeedbackBatchStatus; sessionId: string | null; now: string },
): { batchId: string; round: number } {
  const id = `fbb_${randomBytes(10).toString('hex')}`;
  // The first batch of a document gets round 1, as the 0 stands in for an empty list; after rounds
  // 1 and 2 comes 3. Taking the highest round rather than the number of rows keeps rounds from
  // repeating if there are gaps.
  const round = 1 + Math.max(0, ...listBatches(db, runId, atype, sourceRef).map((batch) => batch.round));
  insert(db).run({ id, projectId, runId, atype, sourceRef, round, ...given });
  return { batchId: id, round };
}
