/** Comments and their table. Only drafts can be changed. */
import { randomBytes } from 'node:crypto';
import {
  type FeedbackComment,
  type FeedbackDocument,
  isFeedbackAtype,
} from '../../../../shared/types/feedback';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { assertAnchorMatchesAtype, parseStoredAnchor } from './anchors';
import type { Written } from './feedbackChange';
import { FeedbackError, type FeedbackFields } from './feedbackOps';

/**
 * A row as stored, with its anchor still unparsed. Changes to drafts work on this form, so they do
 * not depend on the anchor being readable.
 */
type CommentRow = Omit<FeedbackComment, 'anchor'> & { anchorJson: string };

const COMMENT = `
  SELECT id, project_id AS projectId, run_id AS runId, atype, source_ref AS sourceRef, batch_id AS batchId,
    anchor_json AS anchorJson, body, status, created_at AS createdAt, updated_at AS updatedAt, sent_at AS sentAt,
    addressed_at AS addressedAt
  FROM feedback_comments`;

/**
 * A null atype or source_ref matches all of the run's comments, since the column is then compared
 * with itself. The rowid keeps comments of the same moment in the order of insertion.
 */
const commentsOf = statement<[Partial<FeedbackDocument>], CommentRow>(`
  ${COMMENT} WHERE run_id = @runId AND atype = COALESCE(@atype, atype)
    AND source_ref = COALESCE(@sourceRef, source_ref)
  ORDER BY created_at, rowid`);

/** In the order in which they were written. One whose place cannot be read any more is left out. */
export function listComments(
  db: DatabaseLike,
  runId: string,
  atype?: string,
  sourceRef?: string,
): FeedbackComment[] {
  // The cast is needed because the type knows no null, while the query expects null for a filter
  // that is not set.
  const filter = { runId, atype: atype ?? null, sourceRef: sourceRef ?? null } as Partial<FeedbackDocument>;
  return commentsOf(db)
    .all(filter)
    .flatMap((row) => shapeCommentRow(row) ?? []);
}

/**
 * Swaps the stored JSON for the parsed anchor. A damaged one gives null, which listComments turns
 * into no entry at all.
 */
function shapeCommentRow({ anchorJson, ...row }: CommentRow): FeedbackComment | null {
  const anchor = parseStoredAnchor(anchorJson);
  return anchor && { ...row, anchor };
}

const insertComment = statement<[Record<string, string | number>]>(`
  INSERT INTO feedback_comments (id, project_id, run_id, atype, source_ref, anchor_json, body, status,
    created_at, updated_at)
  VALUES (@id, @projectId, @runId, @atype, @sourceRef, @anchor, @body, 'draft', @now, @now)`);

/**
 * Everything is checked before the insert, so a refused comment leaves no row behind. The new
 * comment is a draft without a batch, and its two timestamps are equal. The document is returned
 * as what has changed.
 */
export function createComment(
  db: DatabaseLike,
  projectId: number,
  { runId, atype, sourceRef, anchor, body }: FeedbackFields<'create-comment'>,
  now: string,
): Written<'create-comment'> {
  // Comes first, because the anchor can only be judged against a known atype.
  if (!isFeedbackAtype(atype)) throw new FeedbackError('invalid_atype', `unknown feedback atype '${atype}'`);
  const text = requireText(body);
  assertAnchorMatchesAtype(atype, anchor);
  const id = `fbc_${randomBytes(10).toString('hex')}`;
  const document = { runId, atype, sourceRef };
  insertComment(db).run({ id, projectId, ...document, anchor: JSON.stringify(anchor), body: text, now });
  return { result: { commentId: id }, changed: document };
}

/**
 * Neither this nor the delete below checks project or status; requireDraft has to be called first.
 */
const updateDraft = statement<[body: string, anchorJson: string, now: string, id: string]>(
  'UPDATE feedback_comments SET body = ?, anchor_json = ?, updated_at = ? WHERE id = ?',
);

/**
 * Body and anchor can be changed separately, and whichever is left out keeps its stored value.
 */
export function updateComment(
  db: DatabaseLike,
  projectId: number,
  { commentId, body, anchor }: FeedbackFields<'update-comment'>,
  now: string,
): Written<'update-comment'> {
  const draft = requireDraft(db, projectId, commentId);
  // Only undefined means "leave as it is". An empty or blank body is refused, just as for a new
  // comment.
  const text = body === undefined ? draft.body : requireText(body);
  // Judged by the stored atype, since an update cannot move a comment to another document.
  if (anchor) assertAnchorMatchesAtype(draft.atype, anchor);
  // An anchor that was not given is written back as the very text that was stored, without being
  // parsed.
  updateDraft(db).run(text, anchor ? JSON.stringify(anchor) : draft.anchorJson, now, commentId);
  return { result: { commentId }, changed: draft };
}

const deleteDraft = statement<[id: string]>('DELETE FROM feedback_comments WHERE id = ?');

export function deleteComment(
  db: DatabaseLike,
  projectId: number,
  { commentId }: FeedbackFields<'delete-comment'>,
): Written<'delete-comment'> {
  // Fetched before the delete, because the row is also needed afterwards to tell which document
  // has changed.
  const draft = requireDraft(db, projectId, commentId);
  deleteDraft(db).run(commentId);
  return { result: { commentId }, changed: draft };
}

/**
 * Answers the trimmed text, which is what gets stored: "  ok " becomes "ok", and blanks alone are
 * refused.
 */
function requireText(body: string): string {
  const text = body.trim();
  if (!text) throw new FeedbackError('invalid_body', 'comment body must not be empty');
  return text;
}

const commentOfProject = statement<[id: string, projectId: number], CommentRow>(
  `${COMMENT} WHERE id = ? AND project_id = ?`,
);

/**
 * The gate for editing and deleting. A comment of another project is reported as "not_found",
 * exactly like one that does not exist, while a sent or addressed one gives "not_draft" with its
 * status.
 */
export function requireDraft(db: DatabaseLike, projectId: number, id: string): CommentRow {
  const comment = commentOfProject(db).get(id, projectId);
  if (!comment) throw new FeedbackError('not_found', `feedback comment ${id} not found`);
  if (comment.status === 'draft') return comment;
  const message = `feedback comment ${id} is not a draft (status='${comment.status}')`;
  throw new FeedbackError('not_draft', message);
}

/**
 * The batch id set here is what addressComments and handBackComments later select by, together
 * with the status "sent".
 */
const markSent = statement<[batchId: string, now: string, id: string]>(`
  UPDATE feedback_comments SET status = 'sent', batch_id = ?, sent_at = ? WHERE id = ?`);

/**
 * Does not check that the ids belong to drafts, so callers must have made sure of that. It opens
 * no transaction of its own: if the comments are to be sent all or none, the caller's has to span
 * the loop. An empty list changes nothing.
 */
export function sendComments(db: DatabaseLike, ids: readonly string[], batchId: string, now: string): void {
  for (const id of ids) markSent(db).run(batchId, now, id);
}

export const addressComments = statement<[now: string, batchId: string]>(`
  UPDATE feedback_comments SET status = 'addressed', addressed_at = ? WHERE batch_id = ? AND status = 'sent'`);

/** For a batch of which nothing came: people can edit its comments and send them again. */
export const handBackComments = statement<[batchId: string]>(`
  UPDATE feedback_comments SET status = 'draft', batch_id = NULL, sent_at = NULL
  WHERE batch_id = ? AND status = 'sent'`);
