import type { CliSubstrate } from '../../../../shared/types/executionModel';
import type {
  ToolPanel,
  ToolPanelMetadata,
  ToolPanelState,
  ToolPanelType,
} from '../../../../shared/types/panels';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { givenColumns } from '../givenColumns';
import { statement } from '../statement';

interface PanelRow {
  id: string;
  session_id: string;
  type: ToolPanelType;
  title: string;
  state: string | null;
  metadata: string | null;
  substrate: CliSubstrate | null;
  created_at: string;
  /** The panel that the session shows, where the query asks for it. */
  active_panel_id?: string | null;
}

export interface NewPanel {
  id: string;
  sessionId: string;
  type: ToolPanelType;
  title: string;
  state?: ToolPanelState;
  metadata?: ToolPanelMetadata;
  substrate?: CliSubstrate | null;
}

export interface PanelUpdate {
  title?: string;
  /** Replaces the stored one whole, as `metadata` does. */
  state?: ToolPanelState;
  metadata?: ToolPanelMetadata;
  /** Null makes the panel follow its session again. */
  substrate?: CliSubstrate | null;
}

const insertPanel = statement<(string | null)[]>(`
  INSERT INTO tool_panels (id, session_id, type, title, state, metadata, substrate)
  VALUES (?, ?, ?, ?, ?, ?, ?)`);

export function createPanel(db: DatabaseLike, panel: NewPanel): void {
  insertPanel(db).run(
    panel.id,
    panel.sessionId,
    panel.type,
    panel.title,
    panel.state ? JSON.stringify(panel.state) : null,
    panel.metadata ? JSON.stringify(panel.metadata) : null,
    panel.substrate ?? null,
  );
}

export function createPanelAndSetActive(db: DatabaseLike, panel: NewPanel): void {
  db.transaction(() => {
    createPanel(db, panel);
    setActivePanel(db, panel.sessionId, panel.id);
  })();
}

export function updatePanel(db: DatabaseLike, panelId: string, changes: PanelUpdate): void {
  const { assignments, values } = givenColumns(['title', 'state', 'metadata', 'substrate'], {
    ...changes,
    state: changes.state && JSON.stringify(changes.state),
    metadata: changes.metadata && JSON.stringify(changes.metadata),
  });
  if (assignments.length === 0) return;
  db.prepare(`UPDATE tool_panels SET ${assignments.join(', ')} WHERE id = ?`).run(...values, panelId);
}

const restChats = statement<[]>(`
  UPDATE tool_panels SET state = json_set(state, '$.customState.panelStatus', 'stopped')
  WHERE CASE WHEN json_valid(state) THEN json_extract(state, '$.customState.panelStatus') END
    IN ('running', 'waiting')`);

/** For the start, when no agent is in a turn yet. */
export function markChatsAsStopped(db: DatabaseLike): void {
  restChats(db).run();
}

const activate = statement<[panelId: string | null, sessionId: string]>(
  'UPDATE sessions SET active_panel_id = ? WHERE id = ?',
);

export function setActivePanel(db: DatabaseLike, sessionId: string, panelId: string | null): void {
  activate(db).run(panelId, sessionId);
}

const removePanel = statement<[panelId: string]>('DELETE FROM tool_panels WHERE id = ?');

/** What was said and printed in the panel stays with its session. */
export function deletePanel(db: DatabaseLike, panelId: string): void {
  removePanel(db).run(panelId);
}

/** Old databases still hold panels of these types, which nobody can show or close any more. */
const RETIRED_PANEL_TYPES_SQL = "('dashboard', 'setup-tasks')";

const PANELS_WITH_SESSION = `
  SELECT panel.*, session.active_panel_id
  FROM tool_panels AS panel JOIN sessions AS session ON session.id = panel.session_id`;

// Panels of one second keep the order in which they were opened.
const OLDEST_FIRST = 'ORDER BY panel.created_at, panel.rowid';

const selectPanel = statement<[panelId: string], PanelRow>(`${PANELS_WITH_SESSION} WHERE panel.id = ?`);

export function getPanel(db: DatabaseLike, panelId: string): ToolPanel | null {
  const row = selectPanel(db).get(panelId);
  return row ? toPanelOfSession(row) : null;
}

const selectOwner = statement<[panelId: string], { session_id: string }>(
  'SELECT session_id FROM tool_panels WHERE id = ?',
);

/** The session that a panel's outputs and messages are stored under. */
export function sessionOfPanel(db: DatabaseLike, panelId: string): string {
  const panel = selectOwner(db).get(panelId);
  if (!panel) throw new Error(`Panel not found: ${panelId}`);
  return panel.session_id;
}

const selectSessionPanels = statement<[sessionId: string], PanelRow>(`
  ${PANELS_WITH_SESSION}
  WHERE panel.session_id = ? AND panel.type NOT IN ${RETIRED_PANEL_TYPES_SQL} ${OLDEST_FIRST}`);

export function getPanelsForSession(db: DatabaseLike, sessionId: string): ToolPanel[] {
  return selectSessionPanels(db).all(sessionId).map(toPanelOfSession);
}

const selectActivePanel = statement<[sessionId: string], PanelRow>(`
  ${PANELS_WITH_SESSION}
  WHERE session.id = ? AND panel.id = session.active_panel_id AND panel.type NOT IN ${RETIRED_PANEL_TYPES_SQL}`);

export function getActivePanel(db: DatabaseLike, sessionId: string): ToolPanel | null {
  const row = selectActivePanel(db).get(sessionId);
  return row ? toPanelOfSession(row) : null;
}

const selectAllPanels = statement<[], PanelRow>(`
  SELECT * FROM tool_panels AS panel WHERE type NOT IN ${RETIRED_PANEL_TYPES_SQL} ${OLDEST_FIRST}`);

/** `isActive` is the stored copy, which the panel registry keeps in step. */
export function getAllPanels(db: DatabaseLike): ToolPanel[] {
  return selectAllPanels(db).all().map(toPanel);
}

const selectLivePanels = statement<[], PanelRow>(`
  SELECT panel.* FROM tool_panels AS panel JOIN sessions AS session ON session.id = panel.session_id
  WHERE COALESCE(session.archived, 0) = 0 AND panel.type NOT IN ${RETIRED_PANEL_TYPES_SQL} ${OLDEST_FIRST}`);

/** The panels of every session that is not archived; `isActive` as in `getAllPanels`. */
export function getActivePanels(db: DatabaseLike): ToolPanel[] {
  return selectLivePanels(db).all().map(toPanel);
}

/** The session alone decides which panel is active, whatever the panel's own state says. */
function toPanelOfSession(row: PanelRow): ToolPanel {
  const panel = toPanel(row);
  return { ...panel, state: { ...panel.state, isActive: row.active_panel_id === row.id } };
}

function toPanel(row: PanelRow): ToolPanel {
  return {
    id: row.id,
    sessionId: row.session_id,
    type: row.type,
    title: row.title,
    // Older rows may lack some of it.
    state: {
      isActive: false,
      hasBeenViewed: false,
      customState: {},
      ...parseObject<ToolPanelState>(row.state),
    },
    metadata: parseObject<ToolPanelMetadata>(row.metadata) ?? {
      createdAt: row.created_at,
      lastActiveAt: row.created_at,
      position: 0,
    },
    ...(row.substrate && { substrate: row.substrate }),
  };
}

/** One damaged panel must not keep the others from being listed. */
function parseObject<Value>(json: string | null): Value | undefined {
  const value = parsedJson(json);
  return isRecord(value) ? (value as Value) : undefined;
}

export type PanelSettings = Record<string, unknown>;

const selectSettings = statement<[panelId: string], { settings: string | null }>(
  'SELECT settings FROM tool_panels WHERE id = ?',
);

/** Empty when the panel is unknown or its settings are damaged. */
export function getPanelSettings(db: DatabaseLike, logger: LoggerLike, panelId: string): PanelSettings {
  const settings = selectSettings(db).get(panelId)?.settings;
  if (!settings) return {};
  try {
    return JSON.parse(settings);
  } catch (error) {
    logger.error(`Failed to parse settings for panel ${panelId}:`, { error: String(error) });
    return {};
  }
}

const writeSettings = statement<[settings: string, panelId: string]>(
  'UPDATE tool_panels SET settings = ?, updated_at = CURRENT_TIMESTAMP WHERE id = ?',
);

/** A key given as undefined disappears from the stored settings. */
export function updatePanelSettings(
  db: DatabaseLike,
  logger: LoggerLike,
  panelId: string,
  changes: PanelSettings,
): void {
  const current = getPanelSettings(db, logger, panelId);
  const updated = { ...current, ...changes, updatedAt: new Date().toISOString() };
  writeSettings(db).run(JSON.stringify(updated), panelId);
}
