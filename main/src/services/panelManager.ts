/*
 * Keeps the panels of all sessions in a map of records in front of their database rows. A change
 * is written to the row first, then to the record, and is pushed to the page last, so a failed
 * write announces nothing. Reading a session's panels goes to the database and renews the records
 * on the way. Which panel is active is decided for each session, and creating, closing and
 * choosing a panel all pass through `changeActivePanel`. Events between panels only travel through
 * here: they reach the bus and then the page, and are not stored.
 */
import { randomUUID } from 'node:crypto';
import type {
  CreatePanelRequest,
  PanelChanges,
  ToolPanel,
  ToolPanelType,
} from '../../../shared/types/panels';
import type { LoggerLike } from '../../../shared/types/seams';
import { withoutAbsent } from '../../../shared/utils/withoutAbsent';
import { type DatabaseService, databaseService } from '../database';
import { type PushToPage, pushToPage } from '../pushToPage';
import { withLock } from '../utils/mutex';
import { type PanelEventBus, panelEventBus } from './panelEventBus';

export interface PanelManagerDeps {
  db: DatabaseService;
  bus: PanelEventBus;
  pushToPage: PushToPage;
  logger: LoggerLike;
}

/**
 * The tabs of every session, and the only writer of their rows.
 *
 * The records it answers are its own: read them, and change them through the methods below. Locks keep each
 * panel's changes in order. They are not re-entrant, so `setActivePanel` never calls `updatePanel`.
 */
export class PanelManager {
  /**
   * Records by panel id. Reading a session's list puts the database's answers in here, so a
   * reference held across such a call need not be the current record.
   */
  private readonly panels = new Map<string, ToolPanel>();

  constructor(private readonly deps: PanelManagerDeps) {}

  /** Starts no process. What a script left "running" has ended with the last run of the program. */
  loadPanelsFromDatabase(): void {
    const { db, logger } = this.deps;
    logger.info('[PanelManager] Loading panels from database...');
    for (const panel of db.getAllPanels()) {
      if (panel.type === 'logs' && panel.state.customState.isRunning) {
        // The process id is dropped, because the system may have given that number to another
        // process since.
        const { processId: _gone, ...customState } = panel.state.customState;
        const endTime = new Date().toISOString();
        panel.state = { ...panel.state, customState: { ...customState, isRunning: false, endTime } };
        db.updatePanel(panel.id, { state: panel.state });
      }
      this.panels.set(panel.id, panel);
    }
  }

  /** The new panel becomes its session's active one. */
  async createPanel(request: CreatePanelRequest): Promise<ToolPanel> {
    // Nothing is awaited between counting the panels and writing the row, so two calls made at the
    // same moment cannot get the same title or position.
    const { sessionId, type, title, initialState = {}, metadata, substrate } = request;
    if (!this.deps.db.getSession(sessionId)) throw new Error(`Session ${sessionId} not found`);
    const now = new Date().toISOString();
    // The caller's metadata is spread last, so a given position or date replaces the computed one.
    // Without a substrate the key is left out altogether.
    const panel: ToolPanel = {
      id: randomUUID(),
      sessionId,
      type,
      title: title ?? this.generatePanelTitle(sessionId, type),
      state: { isActive: true, hasBeenViewed: false, customState: initialState },
      metadata: { createdAt: now, lastActiveAt: now, position: this.getNextPosition(sessionId), ...metadata },
      ...(substrate && { substrate }),
    };
    this.changeActivePanel(sessionId, () => this.deps.db.createPanelAndSetActive(panel));
    // The list read inside `changeActivePanel` may already have put the stored record here. This
    // puts back the object that the caller gets, so that both are the same.
    this.panels.set(panel.id, panel);
    this.deps.pushToPage('panel:created', panel);
    return panel;
  }

  /** Every session has one, and it cannot be closed. */
  async ensureDiffPanel(sessionId: string): Promise<void> {
    // The check and the creation run without a pause between them, so two calls at once still make
    // one panel.
    if (this.getPanelsForSession(sessionId).some(({ type }) => type === 'diff')) return;
    this.deps.logger.info(`[PanelManager] Creating diff panel for session ${sessionId}`);
    await this.createPanel({ sessionId, type: 'diff', title: 'Diff', metadata: { permanent: true } });
  }

  getPanel(panelId: string): ToolPanel | undefined {
    const known = this.panels.get(panelId);
    if (known) return known;
    // A panel that was not loaded at the start is fetched once and kept from then on.
    const stored = this.deps.db.getPanel(panelId);
    return stored ? this.remember(stored) : undefined;
  }

  /** In the order in which they were opened. */
  getPanelsForSession(sessionId: string): ToolPanel[] {
    return this.deps.db.getPanelsForSession(sessionId).map((panel) => this.remember(panel));
  }

  updatePanel(panelId: string, changes: PanelChanges): Promise<void> {
    return withLock(`panel-update-${panelId}`, () => {
      const panel = this.getPanel(panelId);
      if (!panel) return this.warn(`Panel ${panelId} not found for update`);
      const { title, metadata, substrate } = changes;
      // The caller's state may have been copied before another panel became active. The flag
      // therefore comes from the record, and this method cannot change which panel is shown.
      const state = changes.state && { ...changes.state, isActive: panel.state.isActive };
      this.deps.db.updatePanel(panelId, { title, state, metadata, substrate });
      // `Object.assign` would copy an undefined title over the real one, so fields that were not
      // given have to be left out first.
      Object.assign(panel, withoutAbsent({ title, state, metadata }));
      // Three cases: a value replaces the substrate, null removes the key, and undefined leaves it
      // as it is.
      if (substrate) panel.substrate = substrate;
      if (substrate === null) delete panel.substrate;
      this.deps.pushToPage('panel:updated', panel);
      this.deps.logger.debug(`[PanelManager] Updated panel ${panelId}`);
    });
  }

  /**
   * Changes what a panel's type keeps for itself. `change` gets the newest state, and no other change made this
   * way comes in between. Answers the new state, or nothing for an unknown panel.
   */
  updateCustomState(
    panelId: string,
    change: (current: Record<string, unknown>) => Record<string, unknown>,
  ): Promise<Record<string, unknown> | undefined> {
    // The lock has another name than the one `updatePanel` takes inside it. With the same name,
    // the inner call would wait for the outer one forever.
    return withLock(`panel-state-${panelId}`, async () => {
      const panel = this.getPanel(panelId);
      if (!panel) return undefined;
      const customState = change(panel.state.customState);
      await this.updatePanel(panelId, { state: { ...panel.state, customState } });
      return customState;
    });
  }

  deletePanel(panelId: string): Promise<void> {
    // A second call for the same panel waits, then finds neither record nor row, and ends with a
    // warning.
    return withLock(`panel-delete-${panelId}`, async () => {
      const panel = this.getPanel(panelId);
      if (!panel) return this.warn(`Panel ${panelId} not found for deletion`);
      if (panel.metadata.permanent) return this.warn(`Cannot delete permanent panel ${panelId}`);
      const { db, bus, logger } = this.deps;
      const { sessionId } = panel;
      bus.unsubscribePanel(panelId);
      if (db.getActivePanel(sessionId)?.id === panelId) {
        // The list is in the order of opening, so this is the oldest panel besides the one being
        // closed.
        const next = this.getPanelsForSession(sessionId).find(({ id }) => id !== panelId);
        await this.setActivePanel(sessionId, next?.id ?? null);
      }
      // Row and record go only after the successor is active. Choosing it reads the session's list
      // again, which would put a record removed earlier back into the map.
      db.deletePanel(panelId);
      this.panels.delete(panelId);
      this.deps.pushToPage('panel:deleted', { panelId, sessionId });
      logger.info(`[PanelManager] Deleted panel ${panelId}`);
    });
  }

  setActivePanel(sessionId: string, panelId: string | null): Promise<void> {
    // Locked by session, since the choice belongs to the session and two panels may compete for
    // it.
    return withLock(`panel-active-${sessionId}`, () => {
      // One comparison refuses both an unknown panel, whose session is undefined, and a panel of
      // another session. Null skips it and leaves the session without an active panel.
      if (panelId !== null && this.getPanel(panelId)?.sessionId !== sessionId) {
        return this.warn(`Panel ${panelId} not found in session ${sessionId}`);
      }
      this.changeActivePanel(sessionId, () => this.deps.db.setActivePanel(sessionId, panelId));
      this.deps.pushToPage('panel:activeChanged', { sessionId, panelId });
      this.deps.logger.debug(`[PanelManager] Set active panel for session ${sessionId} to ${panelId}`);
    });
  }

  async emitPanelEvent(panelId: string, eventType: string, data: unknown): Promise<void> {
    const panel = this.getPanel(panelId);
    if (!panel) return this.warn(`Panel ${panelId} not found for event emission`);
    const event = {
      type: eventType,
      source: { panelId, panelType: panel.type, sessionId: panel.sessionId },
      data,
      timestamp: new Date().toISOString(),
    };
    // Listeners run before the page is told. The bus catches what they throw, so a failing one
    // does not keep the event from the page.
    this.deps.bus.emitPanelEvent(event);
    this.deps.pushToPage('panel:event', event);
    this.deps.logger.debug(`[PanelManager] Emitted event ${eventType} from panel ${panelId}`);
  }

  generatePanelTitle(sessionId: string, type: ToolPanelType): string {
    // Panels with a title of their own count too: after one logs panel called "Server", the next
    // is "Logs 2".
    const alike = this.getPanelsForSession(sessionId).filter((panel) => panel.type === type);
    const name = type === 'claude' ? 'Chat' : type.charAt(0).toUpperCase() + type.slice(1);
    return `${name} ${alike.length + 1}`;
  }

  getNextPosition(sessionId: string): number {
    const positions = this.getPanelsForSession(sessionId).map(({ metadata }) => metadata.position);
    // The -1 makes the first position 0 in an empty session. Gaps are not filled: 0, 1 and 7 lead
    // to 8.
    return Math.max(-1, ...positions) + 1;
  }

  /** Each panel carries a copy of the session's choice; those that are no longer right are written anew. */
  private changeActivePanel(sessionId: string, write: () => void): void {
    // The flags are noted as plain values before the write, because reading the list again renews
    // the records.
    const wasActive = new Map(
      this.getPanelsForSession(sessionId).map((panel) => [panel.id, panel.state.isActive]),
    );
    write();
    for (const panel of this.getPanelsForSession(sessionId)) {
      const { isActive } = panel.state;
      // A panel that was not there before counts as unchanged, as its row has just been written in
      // full. When the choice moves from A to B, both are rewritten, but only B gets a new
      // `lastActiveAt`.
      if (isActive === (wasActive.get(panel.id) ?? isActive)) continue;
      if (isActive) panel.metadata = { ...panel.metadata, lastActiveAt: new Date().toISOString() };
      this.deps.db.updatePanel(panel.id, { state: panel.state, metadata: panel.metadata });
    }
  }

  private remember(panel: ToolPanel): ToolPanel {
    this.panels.set(panel.id, panel);
    return panel;
  }

  private warn(message: string): void {
    this.deps.logger.warn(`[PanelManager] ${message}`);
  }
}

/**
 * The instance that the program shares. Creating it loads no panels: the map fills through
 * `loadPanelsFromDatabase` or with the first lookups.
 */
export const panelManager = new PanelManager({
  db: databaseService,
  bus: panelEventBus,
  pushToPage,
  logger: console,
});
