import type { DatabaseLike } from '../../../../shared/types/seams';
import { givenColumns } from '../givenColumns';
import { statement } from '../statement';

/** A web page open in a session. Its times, and those of the events, are ISO-8601 with a "Z". */
export interface WebTab {
  id: string;
  sessionId: string;
  initialUrl: string;
  currentUrl: string | null;
  title: string | null;
  position: number;
  openedBy: WebTabOpener;
  /** The run whose agent opened it. */
  openedByRunId: string | null;
  humanTouched: boolean;
  createdAt: string;
  lastActiveAt: string;
}

export type WebTabOpener = 'user' | 'agent';

export type NewWebTab = Pick<WebTab, 'id' | 'sessionId' | 'initialUrl' | 'openedBy'> &
  Partial<Pick<WebTab, 'currentUrl' | 'openedByRunId'>>;

export type WebTabUpdate = Partial<Pick<WebTab, 'currentUrl' | 'title' | 'lastActiveAt' | 'humanTouched'>>;

export interface NewWebEvent {
  sessionId: string;
  kind: string;
  tabId?: string | null;
  runId?: string | null;
  /** Scheme, host and port at most, never a whole address. */
  origin?: string | null;
  /** Nothing that looks like an address. */
  detail?: string | null;
}

export interface WebEvent extends Required<NewWebEvent> {
  id: number;
  createdAt: string;
}

const insert = statement<[NewWebTab & { now: string }]>(`
  INSERT INTO session_web_tabs (
    id, session_id, initial_url, current_url, opened_by, opened_by_run_id, created_at, last_active_at, position
  )
  VALUES (
    @id, @sessionId, @initialUrl, @currentUrl, @openedBy, @openedByRunId, @now, @now,
    (SELECT COALESCE(MAX(position), -1) + 1 FROM session_web_tabs WHERE session_id = @sessionId)
  )`);

const remove = statement<[tabId: string]>('DELETE FROM session_web_tabs WHERE id = ?');

const removeAll = statement<[sessionId: string]>('DELETE FROM session_web_tabs WHERE session_id = ?');

const list = statement<[sessionId: string], Omit<WebTab, 'humanTouched'> & { humanTouched: number }>(`
  SELECT id, session_id AS sessionId, initial_url AS initialUrl, current_url AS currentUrl, title, position,
    opened_by AS openedBy, opened_by_run_id AS openedByRunId, human_touched AS humanTouched,
    created_at AS createdAt, last_active_at AS lastActiveAt
  FROM session_web_tabs WHERE session_id = ? ORDER BY position, created_at, id`);

const insertEvent = statement<[Required<NewWebEvent> & { now: string }]>(`
  INSERT INTO session_web_events (session_id, tab_id, run_id, kind, origin, detail, created_at)
  VALUES (@sessionId, @tabId, @runId, @kind, @origin, @detail, @now)`);

const selectEvents = statement<[sessionId: string], WebEvent>(`
  SELECT id, session_id AS sessionId, tab_id AS tabId, run_id AS runId, kind, origin, detail,
    created_at AS createdAt
  FROM session_web_events WHERE session_id = ? ORDER BY created_at DESC, id DESC`);

/** Keeps the web tabs of sessions for the next start, and a trail of what happened in them. */
export class WebTabsRepository {
  constructor(
    private readonly db: DatabaseLike,
    private readonly clock: () => number = Date.now,
  ) {}

  /** The tab goes to the end of the session's strip. */
  insertTab(tab: NewWebTab): void {
    insert(this.db).run({
      ...tab,
      currentUrl: tab.currentUrl ?? null,
      openedByRunId: tab.openedByRunId ?? null,
      now: this.now(),
    });
  }

  updateTab(tabId: string, changes: WebTabUpdate): void {
    const { assignments, values } = givenColumns(
      ['current_url', 'title', 'last_active_at', 'human_touched'],
      {
        current_url: changes.currentUrl,
        title: changes.title,
        last_active_at: changes.lastActiveAt,
        human_touched: changes.humanTouched,
      },
    );
    if (assignments.length === 0) return;
    this.db
      .prepare(`UPDATE session_web_tabs SET ${assignments.join(', ')} WHERE id = ?`)
      .run(...values, tabId);
  }

  deleteTab(tabId: string): void {
    remove(this.db).run(tabId);
  }

  /** In the order of the strip. */
  listTabs(sessionId: string): WebTab[] {
    return list(this.db)
      .all(sessionId)
      .map((tab) => ({ ...tab, humanTouched: tab.humanTouched === 1 }));
  }

  /** Answers how many there were. What happened in them stays on record. */
  deleteTabsForSession(sessionId: string): number {
    return removeAll(this.db).run(sessionId).changes;
  }

  appendEvent(event: NewWebEvent): void {
    insertEvent(this.db).run({
      ...event,
      tabId: event.tabId ?? null,
      runId: event.runId ?? null,
      origin: event.origin ?? null,
      detail: event.detail ?? null,
      now: this.now(),
    });
  }

  /** Newest first. */
  listEvents(sessionId: string): WebEvent[] {
    return selectEvents(this.db).all(sessionId);
  }

  private now(): string {
    return new Date(this.clock()).toISOString();
  }
}
