/*
 * Writes a row to `execution_diffs` for a turn and reads a session's rows back without the diff
 * text. The file list is JSON text in the table and an array outside it: creation stringifies it,
 * and rows on their way out pass through one converter. The sequence number is not assigned on
 * insert; the caller supplies it, and the last function here works out the next one.
 */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../statement';

/** What one turn of an agent changed in the worktree. */
export interface ExecutionDiff extends ExecutionDiffStats {
  id: number;
  session_id: string;
  prompt_marker_id: number | null;
  git_diff: string | null;
  commit_message: string | null;
  timestamp: string;
}

/** The diff without its text, which can be several megabytes long. */
export interface ExecutionDiffStats {
  /** Counts the turns of the session. */
  execution_sequence: number;
  files_changed: string[];
  stats_additions: number;
  stats_deletions: number;
  stats_files_changed: number;
  before_commit_hash: string | null;
  after_commit_hash: string | null;
}

/** Files as they are stored: a JSON list, or null. */
type Stored<Diff> = Omit<Diff, 'files_changed'> & { files_changed: string | null };

export type NewExecutionDiff = Pick<ExecutionDiff, 'session_id' | 'execution_sequence'> &
  Partial<Omit<ExecutionDiff, 'id' | 'timestamp'>>;

/**
 * The values are bound by position, so the arguments in `createExecutionDiff` must follow this
 * column order. RETURNING hands back the row with the id and timestamp that the database filled
 * in.
 */
const insertDiff = statement<(string | number | null)[], Stored<ExecutionDiff>>(`
  INSERT INTO execution_diffs (
    session_id, prompt_marker_id, execution_sequence, git_diff, files_changed,
    stats_additions, stats_deletions, stats_files_changed,
    before_commit_hash, after_commit_hash, commit_message
  )
  VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
  RETURNING *`);

/**
 * Empty strings are stored as null, like missing values, and missing counts as 0. An empty file
 * list is still a list and is stored as `[]`.
 */
export function createExecutionDiff(db: DatabaseLike, diff: NewExecutionDiff): ExecutionDiff {
  const row = insertDiff(db).get(
    diff.session_id,
    diff.prompt_marker_id || null,
    diff.execution_sequence,
    diff.git_diff || null,
    diff.files_changed ? JSON.stringify(diff.files_changed) : null,
    diff.stats_additions ?? 0,
    diff.stats_deletions ?? 0,
    diff.stats_files_changed ?? 0,
    diff.before_commit_hash || null,
    diff.after_commit_hash || null,
    diff.commit_message || null,
  );
  if (!row) throw new Error('Failed to retrieve created execution diff');
  return convertDbExecutionDiff(row);
}

/**
 * Works on full rows and on rows of statistics alike, since it touches one column only. Null
 * becomes an empty array; text that is not JSON throws.
 */
export function convertDbExecutionDiff<Diff extends { files_changed: string | null }>(row: Diff) {
  const files: string[] = row.files_changed ? JSON.parse(row.files_changed) : [];
  return { ...row, files_changed: files };
}

/**
 * The id settles the order of rows that share a sequence number.
 */
const selectStats = statement<[sessionId: string], Stored<ExecutionDiffStats>>(`
  SELECT execution_sequence, files_changed, stats_additions, stats_deletions, stats_files_changed,
    before_commit_hash, after_commit_hash
  FROM execution_diffs WHERE session_id = ? ORDER BY execution_sequence, id`);

export function getExecutionDiffStats(db: DatabaseLike, sessionId: string): ExecutionDiffStats[] {
  return selectStats(db).all(sessionId).map(convertDbExecutionDiff);
}

/**
 * MAX over no rows is null, which makes the first number 1. After 1, 2 and 5 comes 6: gaps are not
 * filled.
 */
const selectNextSequence = statement<[sessionId: string], { next: number }>(
  'SELECT COALESCE(MAX(execution_sequence), 0) + 1 AS next FROM execution_diffs WHERE session_id = ?',
);

/**
 * Only reads: until a row is inserted, a second call gives the same number.
 */
export function getNextExecutionSequence(db: DatabaseLike, sessionId: string): number {
  return selectNextSequence(db).get(sessionId)?.next ?? 1;
}
