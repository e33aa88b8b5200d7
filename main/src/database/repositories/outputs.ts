import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../statement';
import { sessionOfPanel } from './panels';

/** A row of `session_outputs`. */
export interface SessionOutput {
  /** Grows with every row and is never given twice. */
  id: number;
  session_id: string;
  /** Null for what belongs to the session as a whole. */
  panel_id: string | null;
  /** "json" for one message of the agent's stream, "error" for an error record (JSON too), "stdout", "stderr". */
  type: string;
  data: string;
  /** UTC, "YYYY-MM-DD HH:MM:SS". */
  timestamp: string;
}

const insertOutput = statement<[sessionId: string, panelId: string | null, type: string, data: string]>(
  'INSERT INTO session_outputs (session_id, panel_id, type, data) VALUES (?, ?, ?, ?)',
);

export function addSessionOutput(db: DatabaseLike, sessionId: string, type: string, data: string): void {
  insertOutput(db).run(sessionId, null, type, data);
}

export function addPanelOutput(db: DatabaseLike, panelId: string, type: string, data: string): void {
  insertOutput(db).run(sessionOfPanel(db, panelId), panelId, type, data);
}

const outputsOf = (owner: 'session_id' | 'panel_id') => ({
  all: statement<[id: string], SessionOutput>(
    `SELECT * FROM session_outputs WHERE ${owner} = ? ORDER BY timestamp, id`,
  ),
  newest: statement<[id: string, count: number], SessionOutput>(
    `SELECT * FROM session_outputs WHERE ${owner} = ? ORDER BY timestamp DESC, id DESC LIMIT ?`,
  ),
});

const sessionOutputs = outputsOf('session_id');
const panelOutputs = outputsOf('panel_id');

/** Oldest first; with a limit above zero only the newest ones. */
export function getSessionOutputs(
  db: DatabaseLike,
  sessionId: string,
  limit?: number | string,
): SessionOutput[] {
  return readOutputs(db, sessionOutputs, sessionId, limit);
}

export function getPanelOutputs(db: DatabaseLike, panelId: string, limit?: number | string): SessionOutput[] {
  return readOutputs(db, panelOutputs, panelId, limit);
}

function readOutputs(
  db: DatabaseLike,
  outputs: typeof sessionOutputs,
  id: string,
  limit: number | string | undefined,
): SessionOutput[] {
  const count = Math.trunc(Number(limit)); // requests from the page may carry it as text
  return count > 0 && count < Number.POSITIVE_INFINITY
    ? outputs.newest(db).all(id, count).reverse()
    : outputs.all(db).all(id);
}

const countOfPanel = statement<[panelId: string], { count: number }>(
  'SELECT COUNT(*) AS count FROM session_outputs WHERE panel_id = ?',
);

export function countPanelOutputs(db: DatabaseLike, panelId: string): number {
  return countOfPanel(db).get(panelId)?.count ?? 0;
}

const stretchOfPanel = statement<[panelId: string, length: number, newer: number], SessionOutput>(
  'SELECT * FROM session_outputs WHERE panel_id = ? ORDER BY id DESC LIMIT ? OFFSET ?',
);

/** A stretch after which this many `newer` pieces follow, oldest first. Counted from the end, where people read. */
export function getPanelOutputsBefore(
  db: DatabaseLike,
  panelId: string,
  newer: number,
  length: number,
): SessionOutput[] {
  return stretchOfPanel(db).all(panelId, length, newer).reverse();
}

/**
 * How an agent keeps its plan: its calls, the numbers that its steps were given, and refusals. These rows have an index
 * of their own, so that nobody searches a long chat for them; whoever changes this gives it another name.
 */
export const TELLS_OF_PLAN = `type = 'json' AND (
  instr(data, '"name":"T') OR instr(data, '"name":"todo"') OR instr(data, '"Task #')
  OR instr(data, '<tool_use_error>'))`;

const planOutputs = statement<[panelId: string, before: number, limit: number], SessionOutput>(`
  SELECT * FROM session_outputs
  WHERE panel_id = ? AND id < ? AND ${TELLS_OF_PLAN} ORDER BY id DESC LIMIT ?`);

/** The newest pieces that tell of the agent's plan and came before the one with this id, oldest first. */
export function getPlanOutputsBefore(
  db: DatabaseLike,
  panelId: string,
  id: number,
  limit: number,
): SessionOutput[] {
  return planOutputs(db).all(panelId, id, limit).reverse();
}

export interface NumberedOutput {
  /** How many pieces of the panel stand before it. */
  position: number;
  data: string;
}

const agentMessagesHolding = statement<[panelId: string, pattern: string, limit: number], NumberedOutput>(`
  WITH numbered AS (
    SELECT id, row_number() OVER (ORDER BY id) - 1 AS position FROM session_outputs WHERE panel_id = ?
  )
  SELECT position, data FROM numbered JOIN session_outputs USING (id)
  WHERE type = 'json' AND data LIKE '%"assistant"%' AND data LIKE ? ESCAPE '!'
  ORDER BY id DESC LIMIT ?`);

/** The agent's messages that hold the text anywhere in their JSON, newest first. */
export function findAgentMessages(
  db: DatabaseLike,
  panelId: string,
  text: string,
  limit: number,
): NumberedOutput[] {
  const asStored = JSON.stringify(text).slice(1, -1);
  return agentMessagesHolding(db).all(panelId, `%${asStored.replace(/[!%_]/g, '!$&')}%`, limit);
}

export interface OutputCounts {
  json: number;
  stdout: number;
  stderr: number;
}

const countOutputs = statement<[sessionId: string], { type: keyof OutputCounts; count: number }>(`
  SELECT type, COUNT(*) AS count FROM session_outputs
  WHERE session_id = ? AND type IN ('json', 'stdout', 'stderr') GROUP BY type`);

export function getSessionOutputCounts(db: DatabaseLike, sessionId: string): OutputCounts {
  const counts: OutputCounts = { json: 0, stdout: 0, stderr: 0 };
  for (const { type, count } of countOutputs(db).all(sessionId)) counts[type] = count;
  return counts;
}
