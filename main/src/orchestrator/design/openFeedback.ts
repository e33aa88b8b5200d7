/*
 * Renders the comments of a session's dispatching or dispatched batches as one block of text, with
 * the ids that an answer has to name.
 */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { parseAnchor, renderAnchor } from './revisionTurn';

interface OpenComment {
  batchId: string;
  attemptId: string;
  anchorJson: string;
  body: string;
}

/**
 * One row for each comment, so the ids of a batch repeat with every comment in it.
 */
const openComments = statement<[sessionId: string], OpenComment>(`
  SELECT batch.id AS batchId, batch.current_attempt_id AS attemptId, comment.anchor_json AS anchorJson, comment.body
  FROM feedback_batches batch JOIN feedback_comments comment ON comment.batch_id = batch.id
  WHERE batch.session_id = ? AND batch.status IN ('dispatching', 'dispatched')
  ORDER BY batch.created_at, batch.rowid, comment.created_at, comment.rowid`);

/** The comments that an agent was given and has not answered for. */
export function renderOpenFeedback(db: DatabaseLike, sessionId: string): string {
  const comments = openComments(db).all(sessionId);
  // Without this, the heading would stand alone above nothing.
  if (comments.length === 0) return '';
  const told = comments.map(({ batchId, attemptId, anchorJson, body }) => {
    const anchor = parseAnchor(anchorJson);
    // A comment whose anchor cannot be read loses that line alone; the filter drops the null.
    return [`batch_id ${batchId}, attempt_id ${attemptId}`, anchor && renderAnchor(anchor), body]
      .filter(Boolean)
      .join('\n');
  });
  return ['# Comments that wait for you', ...told].join('\n\n');
}
