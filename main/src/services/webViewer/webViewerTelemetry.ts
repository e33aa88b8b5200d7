/*
 * Keeps a bounded history for each tab of console lines, navigations and ended network requests,
 * and hands it out in slices from a reader's cursor. Page addresses pass through redactUrl or
 * redactToOrigin before they are stored, and a tab gets its rings with its first entry. Requests
 * are reported by page, so attach has to tie the page to a tab before a request ends, or that
 * request is not logged. Entry times come from the injected clock, durations from the times in the
 * request steps.
 */
import type {
  LogSlice,
  WebConsoleEntry,
  WebNavigationEntry,
  WebNetworkEntry,
  WebTabLogs,
} from '../../../../shared/types/webViewer';
import type { RequestStep } from '../../shell';
import { redactToOrigin } from './webViewerGuard';

export const TELEMETRY_LIMITS = {
  maxUrl: 2048,
  maxMessage: 10_000,
  console: 500,
  network: 500,
  navigation: 500,
};

/** An address as it may be kept: what was sent with it, and who signed in, is left out. */
export function redactUrl(raw: string | null | undefined): string | null {
  if (!raw || !URL.canParse(raw)) return null;
  const url = new URL(raw);
  url.username = '';
  url.password = '';
  url.hash = '';
  // Parameter names stay and their values go: "?q=shoes&page=2" becomes
  // "?q=%E2%80%A6&page=%E2%80%A6", the encoded form of "…".
  if (url.search) {
    url.search = new URLSearchParams([...url.searchParams.keys()].map((key) => [key, '…'])).toString();
  }
  return url.href.slice(0, TELEMETRY_LIMITS.maxUrl);
}

/** The newest entries, counted from 1, so that a reader learns exactly what it has missed. */
export class Ring<Entry extends { seq: number }> {
  private readonly entries: Entry[] = [];
  private lastSeq = 0;
  private evictedThrough = 0;

  constructor(private readonly cap: number) {}

  push(entry: Omit<Entry, 'seq'>): void {
    this.entries.push({ ...entry, seq: ++this.lastSeq } as Entry);
    // One push adds one entry, so one shift is enough to get back to the cap. At a cap of 500 the
    // 501st push drops seq 1 and sets evictedThrough to 1.
    if (this.entries.length > this.cap) this.evictedThrough = this.entries.shift()?.seq ?? 0;
  }

  readSince(cursor: number): LogSlice<Entry> {
    // After 620 pushes into a ring of 500, seq 121 to 620 are left. A reader at cursor 100 gets
    // all 500 and a gap of 20; one at 620 gets no entries and a gap of 0.
    return {
      entries: this.entries.filter(({ seq }) => seq > cursor),
      cursor: this.lastSeq,
      gap: Math.max(0, this.evictedThrough - cursor),
    };
  }
}

type Rings = { [Kind in keyof WebTabLogs]: Ring<WebTabLogs[Kind]> };

export interface ConsoleLine {
  level: WebConsoleEntry['level'];
  message: string;
  sourceId: string;
  line: number;
  frame: { url: string } | null;
}

interface OpenRequest {
  at: number;
  startedAt: number;
  url: string;
  method: string;
  status: number | null;
  frameOrigin: string | null;
}

/** What the pages in the tabs have logged, asked for and failed to load. It outlives the pages, not the tabs. */
export class WebViewerTelemetry {
  private readonly tabs = new Map<string, Rings>();
  private readonly tabOfPage = new Map<number, string>();
  private readonly openRequests = new Map<string, OpenRequest>();

  constructor(private readonly clock: () => number) {}

  /** From now on, what the page asks for counts for this tab. */
  attach(tabId: string, pageId: number): void {
    this.tabOfPage.set(pageId, tabId);
  }

  detach(pageId: number): void {
    this.tabOfPage.delete(pageId);
    for (const key of this.openRequests.keys()) {
      // The colon belongs to the prefix: without it, page 1 would also drop the requests of page
      // 12. What is still open here never becomes an entry.
      if (key.startsWith(`${pageId}:`)) this.openRequests.delete(key);
    }
  }

  forget(tabId: string): void {
    this.tabs.delete(tabId);
  }

  appendConsole(tabId: string, { level, message, sourceId, line, frame }: ConsoleLine): void {
    this.ringsOf(tabId).console.push({
      at: this.clock(),
      level,
      message: message.slice(0, TELEMETRY_LIMITS.maxMessage),
      source: redactUrl(sourceId),
      line,
      frameUrl: redactUrl(frame?.url),
      frameOrigin: redactToOrigin(frame?.url),
    });
  }

  appendNavigation(
    tabId: string,
    kind: WebNavigationEntry['kind'],
    url: string | null,
    detail: string,
  ): void {
    const frameOrigin = redactToOrigin(url);
    this.ringsOf(tabId).navigation.push({ at: this.clock(), kind, url: redactUrl(url), detail, frameOrigin });
  }

  /** A request is logged once it has ended, however it did. */
  followRequest(pageId: number, step: RequestStep): void {
    const key = `${pageId}:${step.id}`;
    if (step.kind === 'started') {
      const { url, method, frame, isDocument } = step;
      // A document counts for its own address, anything else for the frame that asked. This is
      // settled at the start, because the frame may be destroyed or show another page when the
      // request ends.
      const origin = isDocument ? url : frame && !frame.isDestroyed() ? frame.url : null;
      const frameOrigin = redactToOrigin(origin);
      const startedAt = step.at;
      this.openRequests.set(key, { at: this.clock(), startedAt, url, method, status: null, frameOrigin });
      return;
    }
    const request = this.openRequests.get(key);
    // Steps of a request whose start was not seen, or that detach has dropped, are ignored.
    if (!request) return;
    if (step.kind === 'answered') {
      request.status = step.status;
      return;
    }
    this.openRequests.delete(key);
    const tabId = this.tabOfPage.get(pageId);
    // startedAt is taken out so that it does not end up in the entry. It is only needed for the
    // duration: 12.25 to 12.5 gives 250 ms.
    const { startedAt, url, ...known } = request;
    const entry: Omit<WebNetworkEntry, 'seq'> = {
      ...known,
      url: redactUrl(url),
      error: step.error ?? null,
      durationMs: Math.round((step.at - startedAt) * 1000),
    };
    if (tabId) this.ringsOf(tabId).network.push(entry);
  }

  /** Null when nothing has ever happened in the tab. */
  read<Kind extends keyof WebTabLogs>(
    tabId: string,
    kind: Kind,
    cursor: number,
  ): LogSlice<WebTabLogs[Kind]> | null {
    return this.tabs.get(tabId)?.[kind].readSince(cursor) ?? null;
  }

  /**
   * Only writing creates rings. read looks in the map directly, which is why it can answer null.
   */
  private ringsOf(tabId: string): Rings {
    const known = this.tabs.get(tabId);
    if (known) return known;
    const { console, network, navigation } = TELEMETRY_LIMITS;
    const rings = {
      console: new Ring(console),
      network: new Ring(network),
      navigation: new Ring(navigation),
    };
    this.tabs.set(tabId, rings as Rings);
    return rings as Rings;
  }
}
