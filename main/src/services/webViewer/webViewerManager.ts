/*
 * Keeps a record for each browser tab and gives it a page only when one is needed: to show it, to
 * navigate, or to load it for an agent. Pages enter through `attach`, which subscribes to their
 * events and then evicts others over the limits; they leave through `destroyView`. Page events
 * change the record, and `publish` sends out its snapshot. The `navigationEpoch` rises with each
 * committed navigation and each crash, and is announced before the snapshot so that listeners can
 * drop permissions in time. Human use is tracked for each tab and for each partition, since tabs
 * in one partition share cookies.
 */
import { EventEmitter } from 'node:events';
import type { WebViewerConfig } from '../../../../shared/types/config';
import type { KeyboardPlatform, KeyboardShortcutOverrides } from '../../../../shared/types/keyboardShortcuts';
import {
  matchReservedChord,
  type ReservedChordAction,
  resolveReservedChords,
} from '../../../../shared/types/reservedChords';
import type {
  WebTabBounds,
  WebTabInput,
  WebTabPicture,
  WebTabRefusalCode,
  WebTabSnapshot,
} from '../../../../shared/types/webViewer';
import type { Download, ShellFrame, ShellWindow, WebPage } from '../../shell';
import { PictureStream } from './pictureStream';
import { isBlocked, newTab, snapshotOf, type WebTab } from './webTab';
import { type CapLimits, checkOpen, DEFAULT_CAP_LIMITS, selectEvictions } from './webViewerCaps';
import { redactToOrigin, resolveViewableUrl } from './webViewerGuard';
import { redactUrl, WebViewerTelemetry } from './webViewerTelemetry';

export const WEB_VIEWER_TAB_STATE = 'tabState';
export const WEB_VIEWER_TAB_CLOSED = 'tabClosed';
export const WEB_VIEWER_NAVIGATED = 'navigated';
export const WEB_VIEWER_HUMAN_TOUCH = 'humanTouch';
export const WEB_VIEWER_CONTEXT_MENU = 'contextMenu';
export const WEB_VIEWER_CHORD = 'chord';
export const WEB_VIEWER_WINDOW_WANTED = 'windowWanted';

interface InTab {
  sessionId: string;
  tabId: string;
}

export interface WebViewerEvents {
  [WEB_VIEWER_TAB_STATE]: [snapshot: WebTabSnapshot];
  /**
   * With `crashed` the tab itself remains and can be reloaded; the other two reasons mean its
   * record has been deleted.
   */
  [WEB_VIEWER_TAB_CLOSED]: [
    closed: InTab & { reason: 'closed' | 'disposed' | 'crashed'; returnToTabId?: string },
  ];
  /**
   * `epoch` is the new value, already raised. `principal` is null where the address has no web
   * origin, and after a crash it is still that of the last address.
   */
  [WEB_VIEWER_NAVIGATED]: [navigation: InTab & { epoch: number; principal: string | null; inPage: boolean }];
  [WEB_VIEWER_HUMAN_TOUCH]: [tab: InTab];
  [WEB_VIEWER_CONTEXT_MENU]: [menu: InTab & { x: number; y: number; linkURL: string; selectionText: string }];
  [WEB_VIEWER_CHORD]: [chord: InTab & { action: ReservedChordAction }];
  /** The person has clicked something that opens in a window of its own. */
  [WEB_VIEWER_WINDOW_WANTED]: [wish: InTab & { url: string; isBehind: boolean; window?: WebPage }];
}

export type TabRefusal = { ok: false; error: WebTabRefusalCode };
export type TabAnswer = { ok: true } | TabRefusal;

export interface OpenTabArgs {
  sessionId: string;
  tabId: string;
  url: string;
  openedBy: 'user' | 'agent';
  openedByRunId?: string | null;
  /** The page is there already: one in another tab has opened it, and waits to hear from it. */
  opened?: { window: WebPage; byTabId: string };
  /** Leaves the page unloaded until it is needed. */
  deferLoad?: boolean;
  /** The tab comes back from an earlier run. */
  restore?: { initialUrl: string; title: string | null; humanTouched: boolean };
}

/** A tab as far as consent depends on it, at this moment. */
export interface ConsentView extends Pick<WebTab, 'sessionId' | 'tabId' | 'openedBy' | 'openedByRunId'> {
  /**
   * Belongs to this tab alone; the partition's mark below can be set while this one is still
   * false.
   */
  humanTouched: boolean;
  /** A person has been in a tab that shares its cookies with this one. */
  partitionHumanTouched: boolean;
  principal: string | null;
  epoch: number;
  state: WebTab['state'];
  loading: boolean;
}

export interface FrameTarget {
  frameToken: string;
  isTop: boolean;
  url: string | null;
  /**
   * The origin of the document, or `opaque:` and the frame token where it has none. Two such
   * frames therefore do not pass for the same site.
   */
  principal: string;
  /** Runs a script in the document that the frame showed when it was looked up, or rejects. */
  execute: (code: string, options?: { isIsolated?: boolean; timeoutMs?: number }) => Promise<unknown>;
}

export interface WebViewerManagerDeps {
  openPage: (partition: string) => WebPage;
  /** Forgets the cookies and stored data of a partition that lives in memory. */
  forgetPartition: (partition: string) => void;
  getMainWindow: () => ShellWindow | null;
  readSettings: () => WebViewerConfig;
  readShortcuts: () => KeyboardShortcutOverrides;
  platform: KeyboardPlatform;
  openExternal: (url: string) => void;
  writeClipboard: (text: string) => void;
  /** Lets the person choose files of this computer. None when they changed their mind. */
  chooseFiles: (isMultiple: boolean) => Promise<string[]>;
  /** Asks the person whether they want a file of a page, and brings it to them. */
  offerDownload: (download: Download, tab: { sessionId: string; tabId: string }) => Promise<void>;
  /** Brings the look of a page to whoever shows its tab. */
  pushLook: (tabId: string, look: WebTabPicture) => void;
  clock?: () => number;
  limits?: CapLimits;
}

const HUMAN_PARTITION = 'persist:halvoran-web-viewer';
/**
 * Chosen when `persistLogin` is off. Either way the tabs that a person opens share one partition
 * across sessions, whereas agents get one for each session, shared by its runs.
 */
const FORGETFUL_HUMAN_PARTITION = 'human';
const agentPartition = (sessionId: string): string => `agent:${sessionId}`;

const LOADING_FOR_AGENT_MS = 15_000;

const NOT_FOUND: TabRefusal = { ok: false, error: 'tab_not_found' };
const NO_WINDOW: TabRefusal = { ok: false, error: 'no_window' };
const INVALID_URL: TabRefusal = { ok: false, error: 'invalid_arguments: url must be http(s)' };

/** Every browser tab of every session. A tab is a light record; its page comes and goes as it is needed. */
export class WebViewerManager extends EventEmitter<WebViewerEvents> {
  readonly telemetry: WebViewerTelemetry;
  private readonly pictures: PictureStream;
  private readonly tabs = new Map<string, WebTab>();
  /**
   * Times of agent openings by session, used for the rate limit. Closing a tab does not give an
   * opening back.
   */
  private readonly agentOpens = new Map<string, number[]>();
  /**
   * Outlives the tabs: closing the one a person used does not clear the mark, because the cookies
   * remain. An agent partition loses it when its session is disposed.
   */
  private readonly touchedPartitions = new Set<string>();
  private readonly clock: () => number;
  private readonly limits: CapLimits;
  /**
   * The window that already has our listeners, so that they are added once for each window.
   */
  private attachedWindow: ShellWindow | null = null;

  constructor(private readonly deps: WebViewerManagerDeps) {
    super();
    this.clock = deps.clock ?? Date.now;
    this.limits = deps.limits ?? DEFAULT_CAP_LIMITS;
    this.telemetry = new WebViewerTelemetry(this.clock);
    this.pictures = new PictureStream((tabId, data) => deps.pushLook(tabId, { kind: 'picture', data }));
  }

  /**
   * Checks come before any change, so a refused call leaves no record behind. A tab can open
   * without a page, when loading is deferred or there is no window; it is then loaded on first
   * need.
   */
  open(args: OpenTabArgs): { ok: true; snapshot: WebTabSnapshot } | TabRefusal {
    const { sessionId, tabId, openedBy, restore } = args;
    const settings = this.deps.readSettings();
    if (!settings.enabled) return { ok: false, error: 'viewer_disabled' };
    const opener = this.tabs.get(args.opened?.byTabId ?? '');
    // What a page opens empty, it fills or sends elsewhere.
    const url = resolveViewableUrl(args.url) ?? (opener && 'about:blank');
    if (!url) return INVALID_URL;
    if (this.tabs.has(tabId)) return { ok: false, error: 'tab_exists' };
    const now = this.clock();
    // Restored tabs skip the limits and do not count as agent openings, or bringing back a session
    // could be refused halfway.
    if (!restore) {
      const opens = this.agentOpens.get(sessionId) ?? [];
      const count = this.tabIdsForSession(sessionId).length;
      const verdict = checkOpen(count, openedBy, opens, now, this.limits);
      if (!verdict.ok) return verdict;
      // Openings outside the window are dropped whenever a new one is stored, which keeps the list
      // short. With the defaults, a sixth agent opening within 60 s of five others is refused as
      // `rate_limited`.
      const recent = opens.filter((at) => now - at < this.limits.agentOpenWindowMs);
      if (openedBy === 'agent') this.agentOpens.set(sessionId, [...recent, now]);
    }

    const human = settings.persistLogin ? HUMAN_PARTITION : FORGETFUL_HUMAN_PARTITION;
    // A page opened by another stays in the opener's partition, whoever it is attributed to,
    // because the two may share a login and talk to each other.
    const partition = opener?.partition ?? (openedBy === 'agent' ? agentPartition(sessionId) : human);
    const tab = newTab(args, { url, partition, now });
    // Must precede the page: `attach` counts loaded pages over this map, and the new one has to be
    // among them.
    this.tabs.set(tabId, tab);
    // A page that exists already is not loaded again, which would cut it off from what its opener
    // puts into it.
    if (args.opened) this.attach(tab, args.opened.window);
    else if (!args.deferLoad) this.ensureLoaded(tab);
    return { ok: true, snapshot: this.snapshot(tab) };
  }

  get(tabId: string): WebTabSnapshot | null {
    const tab = this.tabs.get(tabId);
    return tab ? this.snapshot(tab) : null;
  }

  list(): WebTabSnapshot[] {
    return [...this.tabs.values()].map((tab) => this.snapshot(tab));
  }

  tabIdsForSession(sessionId: string): string[] {
    return [...this.tabs.values()].filter((tab) => tab.sessionId === sessionId).map(({ tabId }) => tabId);
  }

  /** Ends once the address is loaded. */
  async navigate(tabId: string, raw: string, { byUser = false } = {}): Promise<TabAnswer> {
    const tab = this.tabs.get(tabId);
    if (!tab) return NOT_FOUND;
    const url = resolveViewableUrl(raw);
    if (!url) return INVALID_URL;
    // A typed address may carry a secret.
    if (byUser) this.touch(tab);
    // Uses `ensureView` and not `ensureLoaded`, so an evicted tab goes straight to the new address
    // without loading the old one first.
    const view = this.ensureView(tab);
    // A crashed tab gets no new page here; it has to be reloaded first.
    if (!view) return tab.state === 'crashed' ? { ok: false, error: 'tab_crashed' } : NO_WINDOW;
    return (await this.load(tab, view, url)) ? { ok: true } : { ok: false, error: 'navigation_failed' };
  }

  back(tabId: string): TabAnswer {
    return this.step(tabId, 'canGoBack', (view) => view.goBack());
  }

  forward(tabId: string): TabAnswer {
    return this.step(tabId, 'canGoForward', (view) => view.goForward());
  }

  /** The only way back from a crash, and then with a new page. */
  reload(tabId: string): TabAnswer {
    const tab = this.tabs.get(tabId);
    if (!tab) return NOT_FOUND;
    // `ensureView` refuses a crashed tab, so the state has to change before a new page can be
    // made.
    if (tab.state === 'crashed') {
      this.destroyView(tab);
      tab.state = 'evicted';
    }
    // Kept from before `ensureLoaded`. For an unloaded tab it is null, and the reload below is
    // skipped because the new page is loading already.
    const { view } = tab;
    if (!this.ensureLoaded(tab)) return NO_WINDOW;
    tab.loading = true;
    this.publish(tab);
    view?.reload(); // a new one is being loaded anyway
    return { ok: true };
  }

  close(tabId: string): TabAnswer {
    const tab = this.tabs.get(tabId);
    if (!tab) return NOT_FOUND;
    this.remove(tab, 'closed');
    return { ok: true };
  }

  setVisible(tabId: string, visible: boolean): TabAnswer {
    const tab = this.tabs.get(tabId);
    if (!tab) return NOT_FOUND;
    // Set before loading, because `attach` reads it to choose the state and to show the page. It
    // also keeps the tab out of the eviction that `attach` may set off.
    tab.visible = visible;
    if (visible) {
      if (!this.ensureLoaded(tab)) return NO_WINDOW;
      // Counts on showing, not on hiding. Among hidden pages of equal standing, the one with the
      // oldest time is evicted first.
      tab.lastActiveAt = this.clock();
    }
    this.applyBounds(tab);
    this.pictures.forget(tabId);
    tab.view?.setShown(visible);
    // A blocked tab keeps its state, so showing or hiding it does not wipe out the cause.
    if (!isBlocked(tab)) tab.state = stateOf(tab);
    this.publish(tab);
    return { ok: true };
  }

  /**
   * Kept even without a page; `attach` applies the bounds when one comes.
   */
  setBounds(tabId: string, bounds: WebTabBounds): TabAnswer {
    const tab = this.tabs.get(tabId);
    if (!tab) return NOT_FOUND;
    tab.bounds = bounds;
    this.applyBounds(tab);
    return { ok: true };
  }

  /** What a person does in the picture of the page. Nothing else ever counts as theirs. */
  handleInput(tabId: string, input: WebTabInput): void {
    const tab = this.tabs.get(tabId);
    if (!tab) return;
    if (input.kind === 'arrived') return this.pictures.arrived(tabId);
    // Scrolling, moving the pointer and other kinds outside this list do not mark the tab. The
    // mark is set before the key is examined, so a shortcut counts as use too.
    if (['keyDown', 'press', 'compose', 'type', 'paste', 'pasteFiles'].includes(input.kind)) this.touch(tab);
    if (input.kind === 'keyDown' && this.takeKey(tab, input)) return;
    // Positions arrive in the window's own units and the page is drawn at the zoomed size: x = 100
    // at a zoom of 1.5 is sent as 150.
    const zoom = this.zoomFactor();
    tab.view?.send('x' in input ? { ...input, x: input.x * zoom, y: input.y * zoom } : input);
  }

  /** The person wants agents to ask from now on, as if they had used the tab themselves. */
  claim(tabId: string): void {
    const tab = this.tabs.get(tabId);
    if (tab) this.touch(tab);
  }

  openExternally(url: string): void {
    const address = resolveViewableUrl(url);
    if (address) this.deps.openExternal(address);
  }

  /**
   * Pages are closed first and their partition is forgotten afterwards, so no open page can store
   * data in it again. The partition of the person's own tabs is shared with other sessions and
   * stays.
   */
  disposeSession(sessionId: string): void {
    for (const tab of [...this.tabs.values()]) {
      if (tab.sessionId === sessionId) this.remove(tab, 'disposed');
    }
    this.agentOpens.delete(sessionId);
    const partition = agentPartition(sessionId);
    this.touchedPartitions.delete(partition);
    this.deps.forgetPartition(partition);
  }

  disposeAll(): void {
    for (const tab of [...this.tabs.values()]) this.remove(tab, 'disposed');
  }

  /** Loads the tab's page without showing it. Answers the state afterwards, or null without such a tab. */
  async loadForAgent(tabId: string, timeoutMs = LOADING_FOR_AGENT_MS): Promise<WebTab['state'] | null> {
    const tab = this.tabs.get(tabId);
    if (!tab) return null;
    // A blocked tab is answered with its state at once, without another attempt. Without a window
    // nothing can be loaded, and the unchanged state says so.
    if (isBlocked(tab) || !this.ensureLoaded(tab)) return tab.state;
    // `load` sets `loading` before its first wait, so a load begun one line earlier is seen here.
    // Running out of time is no error: the caller gets the state and goes on with what is there.
    if (tab.loading) await this.untilLoaded(tab, timeoutMs);
    return tab.state;
  }

  frameTargets(tabId: string, which: 'top' | 'all'): FrameTarget[] {
    const view = this.tabs.get(tabId)?.view;
    const top = view?.mainFrame;
    if (!view || !top) return [];
    // The top frame comes first and each frame comes before those inside it. Frames without a
    // document drop out, so the list may be shorter than the tree, or empty.
    return (which === 'top' ? [top] : withFramesBelow(top)).flatMap(
      (frame) => targetOf(view, frame, frame === top) ?? [],
    );
  }

  consentView(tabId: string): ConsentView | null {
    const tab = this.tabs.get(tabId);
    if (!tab) return null;
    const { sessionId, openedBy, openedByRunId, humanTouched, partition, state, loading } = tab;
    return {
      ...{ sessionId, tabId, openedBy, openedByRunId, humanTouched, state, loading },
      partitionHumanTouched: this.touchedPartitions.has(partition),
      principal: redactToOrigin(tab.currentUrl),
      epoch: tab.navigationEpoch,
    };
  }

  noteAgentRead(tabId: string): void {
    const tab = this.tabs.get(tabId);
    if (tab) tab.lastAgentReadAt = this.clock();
  }

  private ensureLoaded(tab: WebTab): WebPage | null {
    if (tab.view) return tab.view;
    const view = this.ensureView(tab);
    // Started but not awaited; whoever needs the end watches `loading` through the tab's events.
    // An evicted tab comes back at the address it last showed, not the one it was opened with.
    if (view) void this.load(tab, view, tab.currentUrl ?? tab.initialUrl);
    return view;
  }

  /** A page for the tab, still empty if it is new. */
  private ensureView(tab: WebTab): WebPage | null {
    if (tab.view) return tab.view;
    if (tab.state === 'crashed' || !this.requireWindow()) return null;
    return this.attach(tab, this.deps.openPage(tab.partition));
  }

  private attach(tab: WebTab, view: WebPage): WebPage {
    tab.view = view;
    // Precedes `follow`, because the request events are passed on under the page's id, which must
    // be linked to the tab by then.
    this.telemetry.attach(tab.tabId, view.id);
    this.follow(tab, view);
    tab.state = stateOf(tab);
    this.applyBounds(tab);
    view.setShown(tab.visible);
    // Comes last, when the tab has its page and counts as loaded. Its own id is protected, or a
    // new hidden page could be the one to go.
    this.enforceLoadedCaps(tab.tabId);
    return view;
  }

  private async load(tab: WebTab, view: WebPage, url: string): Promise<boolean> {
    tab.loading = true;
    this.publish(tab);
    const isLoaded = await view.load(url);
    // During the wait the page may have been evicted or replaced, or an event may have ended the
    // loading already. Without these tests a late failure would change the state of a newer page.
    if (!isLoaded && tab.view === view && tab.loading) {
      tab.loading = false;
      this.publish(tab);
    }
    return isLoaded;
  }

  private follow(tab: WebTab, view: WebPage): void {
    const { tabId, sessionId } = tab;
    const change = (changes: Partial<WebTab>) => {
      Object.assign(tab, changes);
      this.publish(tab);
    };
    // Collects the functions that end each subscription; `destroyView` calls them before it closes
    // the page.
    tab.stopFollowing = [
      view.on('loadStarted', () => change({ loading: true })),
      view.on('loadStopped', () => change({ loading: false })),
      view.on('changed', () => change({ title: view.title || null })),
      view.on('committed', ({ url, isInPage }) => this.commitNavigation(tab, url, isInPage)),
      view.on('loadFailed', ({ code, error, url }) => {
        if (error === 'ERR_ABORTED') return; // something else was loaded instead
        this.telemetry.appendNavigation(tabId, 'fail', url, `${code} ${error}`);
        const isUntrusted = error.startsWith('ERR_CERT_');
        // The state is set before `change` publishes, so listeners see it together with the
        // reason. Other load failures leave the state alone and set just `blockedReason`.
        if (isUntrusted) tab.state = 'certificate_error';
        else if (error === 'ERR_INVALID_AUTH_CREDENTIALS') tab.state = 'auth_required';
        change({ loading: false, blockedReason: isUntrusted ? `${error} (${url})` : error });
      }),
      view.on('gone', (reason) => {
        // A page that closes takes its tab with it. Any other reason is handled as a crash, in
        // which the tab stays so that the person can reload it.
        if (reason === 'closed') return this.remove(tab, 'closed');
        this.telemetry.appendNavigation(tabId, 'crash', tab.currentUrl, reason);
        this.destroyView(tab);
        Object.assign(tab, { state: 'crashed', blockedReason: reason, loading: false });
        // Raises the epoch although the address is the same: what was allowed for the lost
        // document must not pass to the page that a reload brings.
        this.tellNavigation(tab, false);
        this.publish(tab);
        this.emit(WEB_VIEWER_TAB_CLOSED, { sessionId, tabId, reason: 'crashed' });
      }),
      view.on('consoleMessage', ({ level, message, source, line, frame }) => {
        const known = frame && !frame.isDestroyed() ? { url: frame.url } : null;
        this.telemetry.appendConsole(tabId, { level, message, sourceId: source, line, frame: known });
      }),
      view.on('request', (step) => this.telemetry.followRequest(view.id, step)),
      view.on('contextMenu', ({ x, y, link, selection }) => {
        const zoom = this.zoomFactor();
        const { x: left = 0, y: top = 0 } = tab.bounds ?? {};
        // The reverse of the scaling in `handleInput`: with the tab 40 from the left and a zoom of
        // 1.5, x = 300 on the page becomes 40 + 200 = 240.
        const place = { x: left + x / zoom, y: top + y / zoom }; // in the window
        const menu = { sessionId, tabId, ...place, linkURL: link, selectionText: selection };
        this.emit(WEB_VIEWER_CONTEXT_MENU, menu);
      }),
      view.on('windowWanted', ({ byPerson, ...wish }) => {
        // Windows that a script opens unasked are dropped without an event.
        if (byPerson) this.emit(WEB_VIEWER_WINDOW_WANTED, { sessionId, tabId, ...wish });
      }),
      view.on('filesWanted', async ({ isMultiple, give }) => {
        // A failed choice is treated like a cancelled one: the page is given nothing.
        const paths = await this.deps.chooseFiles(isMultiple).catch(() => []);
        if (paths.length > 0) give(paths);
      }),
      view.on('downloadWanted', (download) => void this.offerDownload(tab, download)),
      view.on('copied', (text) => this.deps.writeClipboard(text)),
      view.on('picture', (picture) => this.pictures.send(tabId, picture)),
      view.on('pointerShape', (shape) => this.deps.pushLook(tabId, { kind: 'pointerShape', shape })),
    ];
  }

  /** A page asks for one thing at a time, and nobody is asked about what an agent does by itself. */
  private async offerDownload(tab: WebTab, download: Download): Promise<void> {
    const isOfPerson = tab.openedBy === 'user' || tab.humanTouched;
    if (!isOfPerson || tab.isOffering) return download.refuse();
    // Stays set until the offer ends, and further downloads of the tab are refused meanwhile. The
    // `catch` makes sure that a failed offer also gets to the line that clears it.
    tab.isOffering = true;
    await this.deps.offerDownload(download, tab).catch(() => download.refuse());
    tab.isOffering = false;
  }

  private commitNavigation(tab: WebTab, url: string, inPage: boolean): void {
    tab.currentUrl = url;
    // Follows the new address, from which the principal is taken, and precedes `publish`. `emit`
    // calls its listeners synchronously, so they have handled the navigation before the snapshot
    // goes out.
    this.tellNavigation(tab, inPage);
    tab.blockedReason = null;
    if (tab.state === 'auth_required' || tab.state === 'certificate_error') tab.state = stateOf(tab);
    tab.lastActiveAt = this.clock();
    this.publish(tab);
  }

  /** Consent hears of it before anybody else sees the new page. */
  private tellNavigation(tab: WebTab, inPage: boolean): void {
    const { sessionId, tabId, currentUrl } = tab;
    // Rises for moves within a document as well; the `inPage` flag tells listeners whether
    // permissions may follow to the new number.
    const epoch = ++tab.navigationEpoch;
    const principal = redactToOrigin(currentUrl);
    this.emit(WEB_VIEWER_NAVIGATED, { sessionId, tabId, epoch, principal, inPage });
  }

  private touch(tab: WebTab): void {
    const { sessionId, tabId, partition } = tab;
    const isFirst = !tab.humanTouched;
    const isFirstInPartition = !this.touchedPartitions.has(partition);
    // The usual case when a person goes on typing: both marks are set, and nothing is published
    // for each key.
    if (!isFirst && !isFirstInPartition) return;
    tab.humanTouched = true;
    this.touchedPartitions.add(partition);
    if (isFirst) this.emit(WEB_VIEWER_HUMAN_TOUCH, { sessionId, tabId });
    // Snapshots carry the partition's mark, so its first use concerns each tab in it. If three
    // tabs share a partition, the first touch publishes all three, and a later one in the second
    // tab publishes that tab alone.
    for (const other of this.tabs.values()) {
      if (other === tab || (isFirstInPartition && other.partition === partition)) this.publish(other);
    }
  }

  /** True when the key is ours and the page must not get it. */
  private takeKey(tab: WebTab, key: WebTabInput & { kind: 'keyDown' }): boolean {
    const { platform, readShortcuts } = this.deps;
    const { sessionId, tabId } = tab;
    const match = matchReservedChord(key, resolveReservedChords(readShortcuts()), platform);
    // The action is announced even when the match does not suppress the key; such a key goes on
    // through the tests below and may still reach the page.
    if (match) this.emit(WEB_VIEWER_CHORD, { sessionId, tabId, action: match.action });
    if (match?.suppress) return true;
    const isStep = platform === 'other' && key.altKey && !key.ctrlKey && !key.metaKey && !key.shiftKey;
    // Outcomes are ignored: without a history nothing happens, but the page does not get the key
    // either.
    if (key.key === 'BrowserBack' || (isStep && key.key === 'ArrowLeft')) this.back(tabId);
    else if (key.key === 'BrowserForward' || (isStep && key.key === 'ArrowRight')) this.forward(tabId);
    else if (key.key === 'BrowserRefresh' || key.key === 'F5') this.reload(tabId);
    else return false;
    return true;
  }

  private step(
    tabId: string,
    direction: 'canGoBack' | 'canGoForward',
    go: (view: WebPage) => void,
  ): TabAnswer {
    const tab = this.tabs.get(tabId);
    if (!tab) return NOT_FOUND;
    // An unloaded tab is refused instead of loaded, because a new page would have no history to
    // step through.
    if (!tab.view) return { ok: false, error: 'tab_evicted' };
    if (!tab.view[direction]) return { ok: false, error: 'no_history' };
    go(tab.view);
    return { ok: true };
  }

  /** Its size on the page becomes the size in which the tab is drawn. Where it lies does not matter. */
  private applyBounds({ view, bounds }: WebTab): void {
    if (!view || !bounds) return;
    const zoom = this.zoomFactor();
    // A width of 800 at a zoom of 1.25 gives 1000. Negative lengths, which a collapsing layout can
    // produce, become 0.
    const scaled = (length: number) => Math.max(0, Math.round(length * zoom));
    view.setSize({ width: scaled(bounds.width), height: scaled(bounds.height) });
  }

  private zoomFactor(): number {
    // `||` also replaces 0, so the divisions by the zoom elsewhere cannot divide by it.
    return this.deps.getMainWindow()?.page.getZoomFactor() || 1;
  }

  private requireWindow(): ShellWindow | null {
    const window = this.deps.getMainWindow();
    if (!window || window.isDestroyed()) return null;
    if (window === this.attachedWindow) return window;
    this.attachedWindow = window;
    window.on('closed', () => {
      // A window that closes after another has taken its place must not take down the tabs of the
      // new one.
      if (this.attachedWindow !== window) return;
      this.attachedWindow = null;
      this.disposeAll();
    });
    // A page that reloads takes its tabs down without a word. Those that it shows again say so.
    window.page.on('navigationStarted', ({ isMainFrame, isSameDocument }) => {
      if (!isMainFrame || isSameDocument) return;
      for (const tab of this.tabs.values()) if (tab.visible) this.setVisible(tab.tabId, false);
    });
    return window;
  }

  private untilLoaded(tab: WebTab, timeoutMs: number): Promise<void> {
    // Ends at the first of three: loading is over, the tab is gone, or time is up. It does not say
    // which and never rejects, so the caller looks at the tab again.
    return new Promise((resolve) => {
      const end = () => {
        clearTimeout(timer);
        this.off(WEB_VIEWER_TAB_STATE, look);
        this.off(WEB_VIEWER_TAB_CLOSED, look);
        resolve();
      };
      const look = ({ tabId }: { tabId: string }) => {
        // Looks at the record, not at the event's content, so one function serves both events.
        // Eviction and a crash end the wait too, as both clear `loading` before they publish.
        if (tabId === tab.tabId && (!tab.loading || !this.tabs.has(tabId))) end();
      };
      const timer = setTimeout(end, timeoutMs);
      this.on(WEB_VIEWER_TAB_STATE, look);
      this.on(WEB_VIEWER_TAB_CLOSED, look);
    });
  }

  private enforceLoadedCaps(protectTabId: string): void {
    const candidates = [...this.tabs.values()].map((tab) => ({
      ...tab,
      loaded: tab.view !== null && tab.state !== 'crashed',
    }));
    const { limits } = this;
    // Visible tabs and the protected one are not chosen, so the limits can be exceeded. With the
    // defaults, a fifth loaded page in a session sends away a hidden one, preferably one that no
    // agent holds or has read lately.
    for (const tabId of selectEvictions(candidates, this.clock(), { protectTabId, limits })) {
      const tab = this.tabs.get(tabId);
      if (!tab) continue;
      this.destroyView(tab);
      tab.state = 'evicted';
      tab.loading = false;
      this.publish(tab);
    }
  }

  private destroyView(tab: WebTab): void {
    const { view } = tab;
    if (!view) return;
    tab.view = null;
    // Ends the subscriptions before the page is closed; otherwise its `gone` event would remove a
    // tab that is merely being evicted. The state is left to the callers, who know why the page
    // goes.
    for (const stop of tab.stopFollowing.splice(0)) stop();
    this.telemetry.detach(view.id);
    view.close();
  }

  private remove(tab: WebTab, reason: 'closed' | 'disposed'): void {
    const { sessionId, tabId } = tab;
    this.destroyView(tab);
    // Deleted before the event goes out, so listeners that look the tab up find it gone;
    // `untilLoaded` relies on that.
    this.tabs.delete(tabId);
    this.telemetry.forget(tabId);
    const returnToTabId = tab.openedByTabId;
    this.emit(WEB_VIEWER_TAB_CLOSED, { sessionId, tabId, reason, returnToTabId });
  }

  private publish(tab: WebTab): void {
    this.emit(WEB_VIEWER_TAB_STATE, this.snapshot(tab));
  }

  private snapshot(tab: WebTab): WebTabSnapshot {
    return snapshotOf(tab, this.touchedPartitions.has(tab.partition));
  }
}

/**
 * Visibility wins over the page: a visible tab counts as `live` without a look at `view`. Crashes
 * and blocks are not derived here, so callers must not use it where those have to be kept.
 */
const stateOf = ({ view, visible }: WebTab) => (visible ? 'live' : view ? 'hidden' : 'evicted');

function withFramesBelow(frame: ShellFrame): ShellFrame[] {
  return frame.isDestroyed() ? [] : [frame, ...frame.children.flatMap(withFramesBelow)];
}

function targetOf(view: WebPage, frame: ShellFrame, isTop: boolean): FrameTarget | null {
  // The document is held, not just the frame. After the frame has moved on, `execute` still
  // addresses the old document and does not run in one that nobody has checked.
  const document = frame.isDestroyed() ? null : frame.document;
  if (!document) return null;
  // Made of the page's id and the frame's routing id, so that `readTab` can find the same frame
  // again in a later list.
  const frameToken = `${view.id}:${frame.routingId}`;
  const isOpaque = ['', 'null', '://'].includes(document.origin);
  return {
    frameToken,
    isTop,
    url: redactUrl(frame.url),
    principal: isOpaque ? `opaque:${frameToken}` : document.origin,
    execute: (code, options) => document.executeJavaScript(code, options),
  };
}
