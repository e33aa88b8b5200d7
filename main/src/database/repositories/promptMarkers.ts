/*
 * Records the user's prompts as markers in a session's output and finds them again by session,
 * panel, position or text. A marker is added when a prompt is given, and the latest one is
 * completed later, when its answer is done. Panel markers also carry the session's id, so reads by
 * session find them too. Times are stored without a zone and get their Z on the way out.
 */
import type { DatabaseLike, LoggerLike, RunResult } from '../../../../shared/types/seams';
import { statement } from '../statement';
import { sessionOfPanel } from './panels';

/** One prompt of the user. Times are UTC, "YYYY-MM-DD HH:MM:SSZ". */
export interface PromptMarker {
  id: number;
  session_id: string;
  /** Only in the markers of a panel. */
  panel_id?: string;
  prompt_text: string;
  /** How many outputs stood before the prompt. */
  output_index: number;
  output_line: number | null;
  timestamp: string;
  /** When the answer was complete. */
  completion_timestamp: string | null;
}

const insertMarker = statement<
  [sessionId: string, panelId: string | null, text: string, outputIndex: number, outputLine: number | null]
>(`
  INSERT INTO prompt_markers (session_id, panel_id, prompt_text, output_index, output_line, timestamp)
  VALUES (?, ?, ?, ?, ?, datetime('now'))`);

export function addPromptMarker(
  db: DatabaseLike,
  logger: LoggerLike,
  sessionId: string,
  promptText: string,
  outputIndex: number,
  outputLine?: number | null,
): number {
  // A marker added for a session has no panel, so the lookups by panel do not find it.
  return logged(logger, 'prompt marker', { sessionId, promptText, outputIndex, outputLine }, () =>
    insertMarker(db).run(sessionId, null, promptText, outputIndex, outputLine ?? null),
  );
}

export function addPanelPromptMarker(
  db: DatabaseLike,
  logger: LoggerLike,
  panelId: string,
  promptText: string,
  outputIndex: number,
  outputLine?: number | null,
): number {
  return logged(logger, 'panel prompt marker', { panelId, promptText, outputIndex, outputLine }, () => {
    // The session is looked up inside the callback, so that a failure here is logged like a failed
    // insert.
    const sessionId = sessionOfPanel(db, panelId);
    return insertMarker(db).run(sessionId, panelId, promptText, outputIndex, outputLine ?? null);
  });
}

/**
 * Runs the insert between two log entries and returns the new row's id. An error is logged and
 * thrown on, so the caller still has to handle it.
 */
function logged(
  logger: LoggerLike,
  what: 'prompt marker' | 'panel prompt marker',
  given: Record<string, unknown>,
  insert: () => RunResult,
): number {
  logger.info(`[Database] Adding ${what}:`, given);
  try {
    const id = Number(insert().lastInsertRowid);
    logger.info(`[Database] ${what[0]?.toUpperCase()}${what.slice(1)} added successfully, ID:`, { id });
    return id;
  } catch (error) {
    logger.error(`[Database] Failed to add ${what}:`, { error: String(error) });
    throw error;
  }
}

/**
 * NULL joined with 'Z' stays NULL in SQL, so a prompt without a complete answer keeps null as its
 * completion time.
 */
const TIMES = "timestamp || 'Z' AS timestamp, completion_timestamp || 'Z' AS completion_timestamp";

/**
 * The sort names the table because a bare `timestamp` would mean the alias with the Z. Times are
 * whole seconds, so the id decides between prompts of the same second.
 */
const selectSessionMarkers = statement<[sessionId: string], PromptMarker>(`
  SELECT id, session_id, prompt_text, output_index, output_line, ${TIMES}
  FROM prompt_markers WHERE session_id = ? ORDER BY prompt_markers.timestamp, id`);

/** Oldest first, those of the session's panels included. */
export function getPromptMarkers(db: DatabaseLike, sessionId: string): PromptMarker[] {
  return selectSessionMarkers(db).all(sessionId);
}

const selectPanelMarkers = statement<[panelId: string], PromptMarker>(`
  SELECT id, session_id, panel_id, prompt_text, output_index, output_line, ${TIMES}
  FROM prompt_markers WHERE panel_id = ? ORDER BY prompt_markers.timestamp, id`);

export function getPanelPromptMarkers(db: DatabaseLike, panelId: string): PromptMarker[] {
  return selectPanelMarkers(db).all(panelId);
}

/**
 * With markers at 0, 4 and 9, position 6 gives 4, and so does position 4 itself. MAX over no rows
 * still returns one row, holding NULL, so a place before the first prompt gives null.
 */
const latestStart = statement<[panelId: string, position: number], { start: number | null }>(
  'SELECT MAX(output_index) AS start FROM prompt_markers WHERE panel_id = ? AND output_index <= ?',
);

/** Where the turn begins that was under way at this place of the panel's output. */
export function findTurnStart(db: DatabaseLike, panelId: string, position: number): number | null {
  return latestStart(db).get(panelId, position)?.start ?? null;
}

/**
 * The start is included and the end is not: from 4 to 9 finds a marker at 4 but not one at 9.
 * Neighbouring ranges thus share no marker.
 */
const markersFrom = statement<[panelId: string, start: number, end: number], PromptMarker>(`
  SELECT id, session_id, panel_id, prompt_text, output_index, output_line, ${TIMES}
  FROM prompt_markers WHERE panel_id = ? AND output_index >= ? AND output_index < ?
  ORDER BY output_index, id`);

export function getPanelPromptMarkersBetween(
  db: DatabaseLike,
  panelId: string,
  start: number,
  end: number,
): PromptMarker[] {
  return markersFrom(db).all(panelId, start, end);
}

/**
 * instr takes the text literally, whereas LIKE would treat % and _ as wildcards. SQLite's built-in
 * lower folds ASCII letters only, so an accented capital does not match its small form.
 */
const markersHolding = statement<[panelId: string, text: string], PromptMarker>(`
  SELECT id, session_id, panel_id, prompt_text, output_index, output_line, ${TIMES}
  FROM prompt_markers WHERE panel_id = ? AND instr(lower(prompt_text), lower(?)) > 0
  ORDER BY output_index, id`);

export function findPanelPromptMarkers(db: DatabaseLike, panelId: string, text: string): PromptMarker[] {
  return markersHolding(db).all(panelId, text);
}

/**
 * datetime brings the given time to UTC in the stored form: 2026-01-01T12:00:00+02:00 becomes
 * 2026-01-01 10:00:00. It yields NULL for a time it cannot read, and then the present counts. With
 * no marker for the owner, the inner select is empty and nothing is updated.
 */
const completeLatest = (owner: 'session_id' | 'panel_id') =>
  statement<[time: string, id: string]>(`
    UPDATE prompt_markers SET completion_timestamp = COALESCE(datetime(?), datetime('now'))
    WHERE id = (SELECT id FROM prompt_markers WHERE ${owner} = ? ORDER BY timestamp DESC, id DESC LIMIT 1)`);

const completeSessionMarker = completeLatest('session_id');
const completePanelMarker = completeLatest('panel_id');

/** Notes when the latest prompt was answered: at `time` (ISO-8601), or now. */
export function updatePromptMarkerCompletion(db: DatabaseLike, sessionId: string, time?: string): void {
  // By session, the latest marker may be one that belongs to a panel.
  completeSessionMarker(db).run(time ?? '', sessionId);
}

export function updatePanelPromptMarkerCompletion(db: DatabaseLike, panelId: string, time?: string): void {
  completePanelMarker(db).run(time ?? '', panelId);
}
