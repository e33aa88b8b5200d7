/*
 * Carries out what an agent's run may do with browser tabs: list, open, read and drive them.
 * Reading and driving both pass through `enter`, which checks the switches, the session and the
 * state of the page, and gets a grant from the person where the tab is not free to the run. The
 * manager then supplies log slices and frame targets, on which the scripts run. Pages and grants
 * can change during any wait, so access is worked out again from a fresh view after it instead of
 * being carried over. Refusals come back as `{ ok: false, error }`.
 */
import { makeWebTabId } from '../../../../shared/types/webTabs';
import type {
  LogSlice,
  WebNavigationEntry,
  WebTabCapability,
  WebTabLogs,
  WebTabState,
} from '../../../../shared/types/webViewer';
import type { NewWebEvent } from '../../database/repositories/webTabs';
import { errorMessage } from '../../utils/errorMessage';
import { ScriptTimeoutError } from '../../utils/scriptTimeoutError';
import {
  clickScript,
  type DriveAnswer,
  domScript,
  type EvalAnswer,
  evalScript,
  textScript,
  typeScript,
} from './driveScripts';
import { type AgentSwitches, consentRequirement, type WebViewerConsent } from './webViewerConsent';
import type { ConsentView, FrameTarget, WebViewerManager } from './webViewerManager';
import type { PersistingWebViewer } from './webViewerPersistence';

/**
 * Times are in milliseconds and lengths in UTF-16 units, as `String.length` counts them. The read
 * timeout holds for one script in one frame, and frames are read one after another: three frames
 * with both text and DOM may take 15 s to load and then 6 × 10 s.
 */
export const AGENT_READ_LIMITS = {
  loadTimeoutMs: 15_000,
  readTimeoutMs: 10_000,
  driveTimeoutMs: 10_000,
  maxText: 50_000,
  maxDom: 100_000,
  maxEvalResult: 20_000,
};
/**
 * Applies to the message alone; the `script_error: ` prefix comes on top of it.
 */
const MAX_SCRIPT_ERROR = 300;

const DISABLED = { ok: false, error: 'agent_access_disabled' } as const;
const NOT_FOUND = { ok: false, error: 'tab_not_found' } as const;

export interface AgentOfSession {
  sessionKey: string;
  runId: string;
}

/**
 * `free` needs no grant, `granted` rests on one that holds for the present document.
 * `consent_required` also stands for a switch that is off, so asking would not help in that case.
 */
type Access = 'free' | 'granted' | 'consent_required';

/**
 * `origin` is told even where access is `consent_required`, so that the agent knows which site it
 * would be asking for. The address and the title are held back until then.
 */
export interface TabDescriptor {
  tabId: string;
  state: WebTabState;
  openedBy: 'user' | 'agent';
  ownedByCaller: boolean;
  access: Access;
  origin: string | null;
  /** Both null while the person would have to be asked. */
  url: string | null;
  title: string | null;
}

export const CONTENT_KINDS = ['text', 'dom'] as const;
type ContentKind = (typeof CONTENT_KINDS)[number];

/**
 * `truncated` is shared by `text` and `dom`: it says that at least one of them was cut, not which.
 * A frame can carry both content and an `error`, when the text was read and the DOM then failed.
 */
export interface FrameRead {
  frameToken: string;
  isTop: boolean;
  url: string | null;
  principal: string;
  truncated: boolean;
  text?: string;
  dom?: string;
  /** Why the frame was not read, or not to its end. */
  error?: string;
}

export interface ReadArgs {
  tabId: string;
  include?: readonly ContentKind[];
  consoleSince?: number;
  networkSince?: number;
  reason?: string;
}

export const DRIVE_ACTIONS = ['navigate', 'back', 'forward', 'reload', 'click', 'type', 'eval'] as const;

export interface DriveArgs {
  tabId: string;
  action: (typeof DRIVE_ACTIONS)[number];
  url?: string;
  selector?: string;
  text?: string;
  expression?: string;
  reason?: string;
}

export type AgentLogSlice<Kind extends keyof WebTabLogs> = LogSlice<WebTabLogs[Kind]> & {
  /** So many come from sites that the caller may not read. */
  withheld?: number;
};

export interface TabRead {
  ok: true;
  tab: TabDescriptor;
  console: AgentLogSlice<'console'>;
  network: AgentLogSlice<'network'>;
  /** Loads that failed, and crashes. */
  failures: readonly WebNavigationEntry[];
  /** Only when their content was asked for. */
  frames?: readonly FrameRead[];
}

type Refusal = { ok: false; error: string };

/**
 * The switches come as a function because they are read again after each wait in `enter`; a value
 * kept from the start would miss that the person has turned them off meanwhile.
 */
export interface WebViewerAgentOpsDeps {
  readSwitches: () => AgentSwitches;
  manager: WebViewerManager;
  viewer: PersistingWebViewer;
  consent: WebViewerConsent;
  audit: (event: NewWebEvent) => void;
  makeTabId?: () => string;
}

/** All that agents can do with browser tabs. An agent reaches those of its own session. */
export class WebViewerAgentOps {
  constructor(private readonly deps: WebViewerAgentOpsDeps) {}

  listTabs(caller: AgentOfSession): { ok: true; tabs: TabDescriptor[] } | Refusal {
    const { manager, readSwitches } = this.deps;
    if (!readSwitches().agentObserve) return DISABLED;
    const views = manager.tabIdsForSession(caller.sessionKey).flatMap((id) => manager.consentView(id) ?? []);
    return { ok: true, tabs: views.map((view) => this.describe(caller, view)) };
  }

  /**
   * Asks for no consent. The tab is recorded as opened by this agent's run, which is what later
   * makes it `free` to that run until a person uses it or a tab in the same partition.
   */
  async openTab(
    caller: AgentOfSession,
    { url, waitForLoad }: { url: string; waitForLoad?: boolean },
  ): Promise<{ ok: true; tab: TabDescriptor } | Refusal> {
    const { manager, viewer, readSwitches, makeTabId = makeWebTabId } = this.deps;
    if (!readSwitches().agentObserve) return DISABLED;
    const { sessionKey: sessionId, runId: openedByRunId } = caller;
    const tabId = makeTabId();
    const answer = viewer.open({ sessionId, tabId, url, openedBy: 'agent', openedByRunId });
    if (!answer.ok) return answer;
    // The outcome is not looked at: after a failure or a timeout the tab still exists, and its
    // descriptor tells the state. Only a tab that has gone during the wait is an error, found by
    // the lookup below.
    if (waitForLoad === true) await manager.loadForAgent(tabId, AGENT_READ_LIMITS.loadTimeoutMs);
    const view = manager.consentView(tabId);
    return view ? { ok: true, tab: this.describe(caller, view) } : { ok: false, error: 'tab_closed' };
  }

  /**
   * Logs are taken at once after `enter`, then the frames are read one by one with access checked
   * before and after each. Without `include` nothing is loaded and no script runs, so an unloaded
   * tab can still give its logs.
   */
  async readTab(caller: AgentOfSession, args: ReadArgs): Promise<TabRead | Refusal> {
    const { tabId, include = [], consoleSince = 0, networkSince = 0, reason } = args;
    const { manager } = this.deps;
    // What the person is asked about must be what is read, so it is loaded first.
    const entry = await this.enter(caller, tabId, 'observe', { isLoaded: include.length > 0, reason });
    if (!entry.ok) return entry;
    const { view, isFree } = entry;
    // Reads of a free tab leave no audit entry. The detail is, for example, `text+dom`, or `logs`
    // when no content was asked for.
    if (!isFree) this.audit(caller, view, 'agent_read', include.join('+') || 'logs');

    // Undefined means no filter. Otherwise the grant covers one site: on a page of site A that
    // embeds site B, the frame of B is answered with `consent_required` and its log entries are
    // withheld. If the principal is null, no frame matches, because a frame's principal is always
    // a string.
    const allowed = isFree ? undefined : new Set([view.principal]);
    // Before anything takes time: what is logged from now on may be the person's.
    const logs = {
      console: this.slice(tabId, 'console', consoleSince, allowed),
      network: this.slice(tabId, 'network', networkSince, allowed),
      failures: this.slice(tabId, 'navigation', 0, allowed).entries,
    };
    const frames: FrameRead[] = [];
    // The list of frames is fixed here. One that appears during the loop is not read, and one that
    // goes is still reported, with an error.
    for (const frame of include.length > 0 ? manager.frameTargets(tabId, 'all') : []) {
      // Reading takes time, in which the person may have changed their mind, or the page its address.
      const refusal = () =>
        this.mayEnter(caller, tabId, 'observe') && (!allowed || allowed.has(frame.principal))
          ? undefined
          : 'consent_required';
      const live = manager
        .frameTargets(tabId, 'all')
        .find(({ frameToken }) => frameToken === frame.frameToken);
      const read = await readFrame(frame, live, refusal(), include);
      // A script may have been running while access ended, so its result is dropped here. Calling
      // `readFrame` with a refusal runs no script and gives the same frame with an error in place
      // of the content.
      const lateRefusal = refusal();
      frames.push(lateRefusal ? await readFrame(frame, live, lateRefusal, include) : read);
    }
    // The descriptor is made from the tab as it is after the reads. If the tab was closed
    // meanwhile, the whole read is refused, including the logs already taken.
    const now = manager.consentView(tabId);
    if (!now) return NOT_FOUND;
    return {
      ok: true,
      tab: this.describe(caller, now),
      ...logs,
      ...(include.length > 0 && { frames }),
    };
  }

  /**
   * Arguments are checked before `enter`, so a malformed call neither loads a page nor puts a
   * question to the person. Driving needs both switches, since it builds on observing.
   */
  async driveTab(
    caller: AgentOfSession,
    args: DriveArgs,
  ): Promise<{ ok: true; value?: unknown; truncated?: true } | Refusal> {
    const { readSwitches, manager } = this.deps;
    const { agentObserve, agentDrive } = readSwitches();
    if (!agentObserve || !agentDrive) return DISABLED;
    const objection = invalidDriveArgs(args);
    if (objection) return { ok: false, error: objection };
    const { tabId, action, reason } = args;
    // The other actions need no loaded page: `navigate` gets one itself, and loading the old
    // address first would be wasted. `back` and `forward` refuse an unloaded tab, while `reload`
    // loads it.
    const isInPage = ['click', 'type', 'eval'].includes(action);
    const entry = await this.enter(caller, tabId, 'drive', { isLoaded: isInPage, reason });
    if (!entry.ok) return entry;
    // Written before the action runs, so a failed attempt is recorded too, with the origin the tab
    // had beforehand. Unlike reads, this also covers free tabs.
    this.audit(caller, entry.view, 'agent_drive', action);
    const frame = isInPage ? manager.frameTargets(tabId, 'top')[0] : undefined;
    const answer = await this.dispatch(args, frame);
    // An expression can wait for what the person types.
    const isWithheld = action === 'eval' && !this.mayEnter(caller, tabId, 'drive');
    // The expression has run by now; what is held back is its value. If it sent the page
    // elsewhere, a grant for the old document no longer counts and the answer is
    // `consent_required`. Click and type return no page content, so they are not checked again.
    return isWithheld ? { ok: false, error: 'consent_required' } : answer;
  }

  /** Finds out whether the caller may do this, and asks the person where they have to say so. */
  private async enter(
    caller: AgentOfSession,
    tabId: string,
    capability: WebTabCapability,
    { isLoaded, reason }: { isLoaded: boolean; reason?: string },
  ): Promise<{ ok: true; view: ConsentView; isFree: boolean } | Refusal> {
    const { manager, readSwitches } = this.deps;
    if (!readSwitches().agentObserve) return DISABLED;
    // Comes before loading, so that an agent cannot cause a tab of another session to load.
    if (!this.tabOf(caller, tabId)) return NOT_FOUND;
    if (isLoaded) {
      const state = await manager.loadForAgent(tabId, AGENT_READ_LIMITS.loadTimeoutMs);
      // A null state means the tab has gone and is left to the next lookup. `live` and `hidden`
      // both mean a page is there; the other states are turned into error codes.
      if (state && state !== 'live' && state !== 'hidden') return { ok: false, error: STATE_CODES[state] };
    }
    // Loading commits a navigation, which raises the epoch and may change the site. A view from
    // before the load would lead to a question about the wrong document.
    const view = this.tabOf(caller, tabId);
    if (!view) return NOT_FOUND;
    const requirement = consentRequirement(capability, caller.runId, view, readSwitches());
    if (requirement === 'disabled') return DISABLED;
    manager.noteAgentRead(tabId); // the page is to stay while the person is asked about it
    if (requirement === 'free') return { ok: true, view, isFree: true };
    const { principal, epoch } = view;
    const granted = await this.ensureGrant(caller, view, principal, epoch, reason, capability);
    if (!granted.ok) return granted;
    const now = this.tabOf(caller, tabId);
    if (!now) return NOT_FOUND;
    // Eviction leaves the epoch as it is, so the grant would still match although there is no page
    // to read. That is why it is tested apart from `mayEnter`, and only for calls that need the
    // page.
    const isUnloaded = isLoaded && now.state === 'evicted';
    if (isUnloaded || !this.mayEnter(caller, tabId, capability)) {
      return { ok: false, error: 'origin_changed' };
    }
    return { ok: true, view: now, isFree: false };
  }

  /**
   * A tab of another session gives null just like a missing one, so the caller cannot tell the two
   * apart.
   */
  private tabOf({ sessionKey }: AgentOfSession, tabId: string): ConsentView | null {
    const view = this.deps.manager.consentView(tabId);
    return view?.sessionId === sessionKey ? view : null;
  }

  /** Whether it holds at this moment, without asking anybody. */
  private mayEnter(caller: AgentOfSession, tabId: string, capability: WebTabCapability): boolean {
    const view = this.tabOf(caller, tabId);
    return view !== null && this.access(caller.runId, view, capability) !== 'consent_required';
  }

  private access(runId: string, view: ConsentView, capability: WebTabCapability = 'observe'): Access {
    const { consent, readSwitches } = this.deps;
    const requirement = consentRequirement(capability, runId, view, readSwitches());
    if (requirement === 'free') return 'free';
    // Folded into `consent_required` so that `mayEnter` turns false as soon as a switch goes off,
    // even while a grant exists.
    if (requirement === 'disabled') return 'consent_required';
    const grant = consent.findGrant(runId, view.tabId, capability, view.principal, view.epoch);
    return grant ? 'granted' : 'consent_required';
  }

  private describe({ runId }: AgentOfSession, view: ConsentView): TabDescriptor {
    const { tabId, state, openedBy, openedByRunId, principal } = view;
    const access = this.access(runId, view);
    const page = access === 'consent_required' ? null : this.deps.manager.get(tabId);
    return {
      ...{ tabId, state, openedBy, access },
      ownedByCaller: openedBy === 'agent' && openedByRunId === runId,
      origin: principal,
      url: page?.currentUrl ?? null,
      title: page?.title ?? null,
    };
  }

  private async ensureGrant(
    { runId }: AgentOfSession,
    { sessionId, tabId }: ConsentView,
    principal: string | null,
    epoch: number,
    reason: string | undefined,
    capability: WebTabCapability,
  ): Promise<{ ok: true } | Refusal> {
    const { consent } = this.deps;
    // The principal and epoch are those of the view that `enter` judged, not looked up anew, so
    // the question and the grant concern that document.
    if (consent.findGrant(runId, tabId, capability, principal, epoch)) return { ok: true };
    const ask = { sessionId, tabId, runId, capability, principal, epoch, reason: reason ?? null };
    const answer = await consent.request(ask);
    return answer.ok ? { ok: true } : answer;
  }

  private slice<Kind extends keyof WebTabLogs>(
    tabId: string,
    kind: Kind,
    since: number,
    allowed: ReadonlySet<string | null> | undefined,
  ): AgentLogSlice<Kind> {
    // Without a log for the tab the caller gets its own cursor back, and can go on from the same
    // place.
    const read = this.deps.manager.telemetry.read(tabId, kind, since) ?? {
      entries: [],
      cursor: since,
      gap: 0,
    };
    if (!allowed) return read;
    // Entries that belong to no particular frame are kept, whatever the grant covers. `cursor` and
    // `gap` stay those of the unfiltered slice, so the next read does not meet the withheld
    // entries again: of five entries with two from another site, three are returned with
    // `withheld: 2`.
    const entries = read.entries.filter(
      ({ frameOrigin }) => frameOrigin === null || allowed.has(frameOrigin),
    );
    const withheld = read.entries.length - entries.length;
    return { ...read, entries, ...(withheld > 0 && { withheld }) };
  }

  private async dispatch(args: DriveArgs, frame: FrameTarget | undefined) {
    const { manager } = this.deps;
    const { tabId, action, url = '', selector = '', text = '', expression = '' } = args;
    switch (action) {
      case 'navigate':
        return manager.navigate(tabId, url);
      case 'back':
      case 'forward':
      case 'reload':
        return manager[action](tabId);
    }
    // Only click, type and eval get this far. The top frame can be missing when the page went or
    // had no document at the lookup.
    if (!frame) return { ok: false as const, error: 'frame_not_found' };
    const { driveTimeoutMs: timeoutMs, maxEvalResult } = AGENT_READ_LIMITS;
    try {
      if (action === 'eval') {
        const answer = (await frame.execute(evalScript(expression, maxEvalResult), {
          timeoutMs,
        })) as EvalAnswer;
        if ('cut' in answer) return { ok: true as const, value: answer.cut, truncated: true as const };
        // An expression without a result gives null, so that `value` is present after each eval
        // that was not cut.
        return { ok: true as const, value: answer.value ?? null };
      }
      const script = action === 'click' ? clickScript(selector) : typeScript(selector, text);
      // Click and type run isolated, whereas eval above does not ask for it. A script may come
      // back with nothing, hence the fallback to `drive_failed`.
      const done = (await frame.execute(script, { timeoutMs, isIsolated: true })) as DriveAnswer | undefined;
      if (done?.ok) return { ok: true as const };
      return { ok: false as const, error: done?.error ?? 'drive_failed' };
    } catch (error) {
      if (error instanceof ScriptTimeoutError) return { ok: false as const, error: 'drive_timeout' };
      return { ok: false as const, error: `script_error: ${errorMessage(error).slice(0, MAX_SCRIPT_ERROR)}` };
    }
  }

  private audit({ runId }: AgentOfSession, view: ConsentView, kind: string, detail: string): void {
    const { sessionId, tabId, principal: origin } = view;
    this.deps.audit({ sessionId, tabId, runId, kind, origin, detail });
  }
}

/** What an agent hears of a tab whose page it cannot reach. */
const STATE_CODES = {
  evicted: 'no_window',
  crashed: 'tab_crashed',
  auth_required: 'auth_required',
  certificate_error: 'certificate_error',
} as const;

/**
 * Returns the first objection, or null. An empty `text` is accepted for `type`, which is why it is
 * tested by its type and not by truth; an empty selector is refused.
 */
export function invalidDriveArgs({ action, url, selector, text, expression }: DriveArgs): string | null {
  if (action === 'navigate' && !url) return 'invalid_arguments: navigate needs url';
  if (action === 'click' && !selector) return 'invalid_arguments: click needs selector';
  if (action === 'type' && (!selector || typeof text !== 'string')) {
    return 'invalid_arguments: type needs selector and text';
  }
  if (action === 'eval' && !expression) return 'invalid_arguments: eval needs expression';
  return null;
}

/** `live`: the same frame at this moment. */
async function readFrame(
  { frameToken, isTop, url, principal }: FrameTarget,
  live: FrameTarget | undefined,
  denied: string | undefined,
  include: readonly ContentKind[],
): Promise<FrameRead> {
  const frame: FrameRead = { frameToken, isTop, url, principal, truncated: false };
  // The order matters: a refusal comes first, so that a caller without access does not learn
  // whether the frame still exists or has moved to another site.
  if (denied) return { ...frame, error: denied };
  if (!live) return { ...frame, error: 'frame_not_found' };
  if (live.principal !== principal) return { ...frame, error: 'frame_principal_changed' };
  const { maxText, maxDom, readTimeoutMs: timeoutMs } = AGENT_READ_LIMITS;
  const read = async (script: string, longest: number): Promise<string> => {
    const text = String(await live.execute(script, { timeoutMs, isIsolated: true }));
    // `||=` keeps a cut text marked when the DOM afterwards fits. A text of exactly 50,000 is not
    // truncated, one of 50,001 is.
    frame.truncated ||= text.length > longest;
    return text.slice(0, longest);
  };
  try {
    if (include.includes('text')) frame.text = await read(textScript(maxText), maxText);
    if (include.includes('dom')) frame.dom = await read(domScript(maxDom), maxDom);
  } catch (error) {
    // A failure ends the frame: after a timeout on the text the DOM is not tried. What was read
    // before stays in the result.
    frame.error = error instanceof ScriptTimeoutError ? 'frame_timeout' : 'frame_read_failed';
  }
  return frame;
}
