/**
 * What the summarizer keeps about quiet sessions. It has tables of its own, so that writing a summary does not
 * count as activity of the session.
 */
import type { DatabaseLike } from '../../../../shared/types/seams';
import {
  parseTriageState,
  parseWaitingOn,
  type SessionTriageState,
} from '../../../../shared/types/sessionSummary';
import { hashAskText } from '../askText';
import { statement } from '../statement';

/** A row of `session_summaries`. */
export interface SessionSummary {
  session_id: string;
  summary: string;
  /** The last conversation message that the summary covers. */
  last_turn_id: number;
  calls_count: number;
  cost_usd_total: number;
  updated_at: string;
  state: SessionTriageState | null;
  /** The question that the session waits on. */
  waiting_on: string | null;
  /** The question that the user last waved away, as `hashAskText` gives it. */
  ask_dismissed_hash: string | null;
}

export interface SummaryUpdate {
  sessionId: string;
  summary: string;
  lastTurnId: number;
  costUsdDelta: number;
  state?: unknown;
  waitingOn?: unknown;
}

const selectSummary = statement<[sessionId: string], SessionSummary>(
  'SELECT * FROM session_summaries WHERE session_id = ?',
);

/** Other releases may have stored other words, so the verdict is checked on its way out as well. */
export function getSessionSummary(db: DatabaseLike, sessionId: string): SessionSummary | undefined {
  const row = selectSummary(db).get(sessionId);
  return row && { ...row, state: parseTriageState(row.state), waiting_on: parseWaitingOn(row.waiting_on) };
}

const upsertSummary = statement<
  [Omit<SummaryUpdate, 'state' | 'waitingOn'> & Record<'state' | 'waitingOn', string | null>]
>(`
  INSERT INTO session_summaries (
    session_id, summary, last_turn_id, calls_count, cost_usd_total, state, waiting_on, updated_at
  )
  VALUES (@sessionId, @summary, @lastTurnId, 1, @costUsdDelta, @state, @waitingOn, CURRENT_TIMESTAMP)
  ON CONFLICT (session_id) DO UPDATE SET
    summary = excluded.summary,
    last_turn_id = excluded.last_turn_id,
    calls_count = calls_count + 1,
    cost_usd_total = cost_usd_total + excluded.cost_usd_total,
    state = excluded.state,
    waiting_on = excluded.waiting_on,
    updated_at = excluded.updated_at`);

export function upsertSessionSummary(db: DatabaseLike, update: SummaryUpdate): void {
  upsertSummary(db).run({
    ...update,
    state: parseTriageState(update.state),
    waitingOn: parseWaitingOn(update.waitingOn),
  });
}

const appendEntry = statement<[sessionId: string, entry: string]>(
  'INSERT INTO session_summary_entries (session_id, entry) VALUES (?, ?)',
);

export function appendSessionSummaryEntries(
  db: DatabaseLike,
  sessionId: string,
  entries: readonly string[],
): void {
  db.transaction(() => {
    for (const entry of entries) appendEntry(db).run(sessionId, entry);
  })();
}

const selectSessionId = statement<[sessionId: string]>('SELECT 1 FROM sessions WHERE id = ?');

/** False, with nothing written, when the session was deleted while the summarizer was thinking. */
export function persistSessionSummaryResult(
  db: DatabaseLike,
  result: SummaryUpdate & { entries: readonly string[] },
): boolean {
  return db.transaction(() => {
    if (!selectSessionId(db).get(result.sessionId)) return false;
    const { entries, ...summary } = result;
    upsertSessionSummary(db, summary);
    appendSessionSummaryEntries(db, result.sessionId, entries);
    return true;
  })();
}

export interface SummaryEntry {
  id: number;
  entry: string;
  created_at: string;
}

const selectEntries = statement<[sessionId: string], SummaryEntry>(
  'SELECT id, entry, created_at FROM session_summary_entries WHERE session_id = ? ORDER BY id',
);

/** Oldest first. */
export function listSessionSummaryEntries(db: DatabaseLike, sessionId: string): SummaryEntry[] {
  return selectEntries(db).all(sessionId);
}

const clearAsk = statement<[sessionId: string]>(`
  UPDATE session_summaries SET waiting_on = NULL, state = NULLIF(state, 'needs_input') WHERE session_id = ?`);

/** The question is out of date. Should the summarizer raise it again, it shows again. */
export function clearSessionAsk(db: DatabaseLike, sessionId: string): void {
  clearAsk(db).run(sessionId);
}

const rememberDismissal = statement<[hash: string, sessionId: string]>(
  'UPDATE session_summaries SET ask_dismissed_hash = ? WHERE session_id = ?',
);

/** The user waves the question away, and it stays away while it is the same. False when there is no such session. */
export function dismissSessionAsk(db: DatabaseLike, sessionId: string): boolean {
  return db.transaction(() => {
    if (!selectSessionId(db).get(sessionId)) return false;
    const question = getSessionSummary(db, sessionId)?.waiting_on;
    if (question) rememberDismissal(db).run(hashAskText(question), sessionId);
    clearSessionAsk(db, sessionId);
    return true;
  })();
}
