import { expect, test } from 'vitest';
import { WEB_VIEWER_DEFAULTS } from '../../../../shared/types/config';
import type { WebConsentEvent } from '../../../../shared/types/webViewer';
import { eventually, migratedDatabase, projectWithSession } from '../../../../test/builders';
import { FrameStandIn, WebPageStandIn } from '../../../../test/stand-ins/webPage';
import { WebTabsRepository } from '../../database/repositories/webTabs';
import type { ShellWindow } from '../../shell';
import { Events } from '../../shell/events';
import type { PageEvents } from '../../shell/page';
import type { WindowEvents } from '../../shell/window';
import { WebViewerAgentOps } from './webViewerAgentOps';
import { WebViewerConsent } from './webViewerConsent';
import {
  WEB_VIEWER_NAVIGATED,
  WEB_VIEWER_TAB_CLOSED,
  WEB_VIEWER_TAB_STATE,
  WebViewerManager,
} from './webViewerManager';
import { PersistingWebViewer } from './webViewerPersistence';

class WindowStandIn extends Events<WindowEvents> {
  /**
   * A zoom other than 1 shows whether sizes and positions are converted between the window and the
   * tab's page.
   */
  readonly page = Object.assign(new Events<PageEvents>(), { getZoomFactor: () => 1.25 });
  isDestroyed = () => false;
}

/** The tabs of one session, wired as in the program. Starting again finds what the database has kept. */
function viewer() {
  // Lives outside start, so that tabs and trail outlast a restart.
  const db = migratedDatabase();
  const { session, addSession } = projectWithSession(db);
  const sessionId = session.id;
  const repository = new WebTabsRepository(db);
  const start = () => {
    // Holds the pages in the order they were opened, so pages[1] is the second page made, which
    // need not belong to a second tab.
    const pages: WebPageStandIn[] = [];
    const window = new WindowStandIn();
    // A copy, so a test can switch things without changing the defaults for others. Manager and
    // agent operations read this same object, so a change counts from their next look at it.
    const settings = { ...WEB_VIEWER_DEFAULTS, agentObserve: true, agentDrive: true };
    const forgotten: string[] = [];
    const manager = new WebViewerManager({
      openPage: () => {
        const page = new WebPageStandIn();
        pages.push(page);
        return page;
      },
      forgetPartition: (partition) => void forgotten.push(partition),
      getMainWindow: () => window as unknown as ShellWindow,
      readSettings: () => settings,
      readShortcuts: () => ({}),
      platform: 'other',
      openExternal() {},
      writeClipboard() {},
      chooseFiles: () => Promise.resolve([]),
      offerDownload: () => Promise.resolve(),
      pushLook() {},
    });
    // An error that persistence reports makes the test fail instead of passing unseen.
    const tabs = new PersistingWebViewer(manager, repository, (error) => expect.fail(String(error)));
    const told: WebConsentEvent[] = [];
    const consent = new WebViewerConsent({
      clock: Date.now,
      promptTimeoutMs: 60_000,
      audit: (event) => tabs.audit(event),
      tell: (event) => void told.push(event),
    });
    // Ties consent to the page: without this link a reload would neither end a grant nor settle an
    // open question.
    manager.on(WEB_VIEWER_NAVIGATED, ({ tabId, ...next }) => consent.onNavigation(tabId, next));
    const audit = tabs.audit.bind(tabs);
    let ids = 0;
    // Counted ids let tests name the agent's tabs beforehand: agent-1, then agent-2.
    const makeTabId = () => `agent-${++ids}`;
    const ops = new WebViewerAgentOps({
      ...{ manager, viewer: tabs, consent, audit, makeTabId },
      readSwitches: () => settings,
    });
    const open = (tabId: string, url = `https://example.org/${tabId}`) =>
      tabs.open({ sessionId, tabId, url, openedBy: 'user' });
    // Answers the first open request, and returns what respond says, which is false when there was
    // none to answer.
    const answer = (decision: 'allow' | 'deny') =>
      consent.respond(consent.list().requests[0]?.requestId ?? '', decision);
    return { manager, tabs, consent, ops, pages, window, settings, forgotten, told, open, answer };
  };
  // Turned round, so the tests can list events from the oldest to the newest.
  const trail = () => repository.listEvents(sessionId).toReversed();
  return { sessionId, addSession, start, trail, repository };
}

const me = (sessionId: string) => ({ sessionKey: sessionId, runId: 'run' });

test('hiding a tab leaves its page where it is, and the page is drawn as large as it is shown', () => {
  const { manager, pages, open, window } = viewer().start();
  open('a');
  manager.setBounds('a', { x: 10.5, y: 20, width: 100.5, height: 50 });
  manager.setVisible('a', true);
  pages[0]?.show('https://example.org/deep', true);
  // 100.5 by 50 at a zoom of 1.25 is 125.625 by 62.5, which comes to 126 by 63 in whole pixels.
  expect(pages[0]?.size).toEqual({ width: 126, height: 63 });
  // A move within the document of the window leaves the tab shown. A new document, as in the next
  // step, hides it, because whatever showed the tab is gone.
  window.page.emit('navigationStarted', { url: '', isMainFrame: true, isSameDocument: true });
  expect(manager.get('a')?.state).toBe('live');
  window.page.emit('navigationStarted', { url: '', isMainFrame: true, isSameDocument: false });
  expect(manager.get('a')).toMatchObject({ state: 'hidden', currentUrl: 'https://example.org/deep' });
  // One page, loaded once and still open: hiding neither closes it nor loads it again.
  expect(pages).toMatchObject([{ isShown: false, isClosed: false, loaded: ['https://example.org/a'] }]);
});

// Each row gives the network error, the state that follows and the reason kept. An aborted load
// leaves no reason, and a bad certificate adds the address it belongs to.
test.each([
  ['ERR_ABORTED', 'hidden', null],
  ['ERR_CONNECTION_REFUSED', 'hidden', 'ERR_CONNECTION_REFUSED'],
  ['ERR_CERT_AUTHORITY_INVALID', 'certificate_error', 'ERR_CERT_AUTHORITY_INVALID (https://other.org/)'],
  ['ERR_INVALID_AUTH_CREDENTIALS', 'auth_required', 'ERR_INVALID_AUTH_CREDENTIALS'],
])('%s leaves the tab %s until it gets somewhere else', (error, state, blockedReason) => {
  const { manager, pages, open } = viewer().start();
  open('a');
  pages[0]?.emit('loadFailed', { code: -1, error, url: 'https://other.org/' });
  // Hiding must not clear a blocked state, or the tab would look usable again without the person
  // having done anything.
  manager.setVisible('a', false);
  // The address stays the one the tab was opened with, not the one that failed.
  expect(manager.get('a')).toMatchObject({ state, blockedReason, currentUrl: 'https://example.org/a' });
  pages[0]?.show('https://example.org/b');
  expect(manager.get('a')).toMatchObject({ state: 'hidden', blockedReason: null });
});

test('only loading it again brings a crashed tab back, with a new page at the old address', async () => {
  const { manager, pages, open } = viewer().start();
  const closed: unknown[] = [];
  manager.on(WEB_VIEWER_TAB_CLOSED, ({ reason }) => closed.push(reason));
  open('a');
  // The page reports its end as "oom", and listeners hear that the tab closed as "crashed". The
  // manager keeps the tab all the same, so that it can be loaded again.
  pages[0]?.emit('gone', 'oom');
  expect(closed).toEqual(['crashed']);
  // Neither a new address, nor showing the tab, nor a load for an agent may revive it. Each is
  // refused in its own way.
  expect(await manager.navigate('a', 'https://example.org/b')).toEqual({ ok: false, error: 'tab_crashed' });
  expect(manager.setVisible('a', true)).toEqual({ ok: false, error: 'no_window' });
  expect(await manager.loadForAgent('a')).toBe('crashed');
  expect(manager.reload('a')).toEqual({ ok: true });
  expect(manager.get('a')?.state).toBe('live');
  // The new page loads the address from before the crash, not the refused /b.
  expect(pages[1]?.loaded).toEqual(['https://example.org/a']);
});

test('what a person presses and types is theirs, what they only look at is not; our keys stay ours', async () => {
  const { manager, pages, open } = viewer().start();
  open('a');
  const modifiers = { altKey: false, ctrlKey: false, metaKey: false, shiftKey: false };
  const place = { x: 4, y: 8, buttons: 0, ...modifiers };
  // Moving and scrolling only look at the page, so they must not mark the tab as touched. The
  // mailto address does not mark it either, even though the user is named as its source.
  manager.handleInput('a', { kind: 'move', ...place });
  manager.handleInput('a', { kind: 'wheel', deltaX: 0, deltaY: 9, ...place });
  await manager.navigate('a', 'mailto:ann@example.org', { byUser: true });
  expect(manager.get('a')?.humanTouched).toBe(false);
  // The position 4, 8 arrives as 5, 10 at the zoom of 1.25.
  expect(pages[0]?.sent[0]).toMatchObject({ x: 5, y: 10 });

  const chords: string[] = [];
  manager.on('chord', ({ action }) => chords.push(action));
  const key = { keyCode: 0, location: 0, text: '', isRepeat: false, ...modifiers };
  // Ctrl+N is taken as a chord and does not reach the page. Escape does both: it is reported as a
  // chord and sent on.
  manager.handleInput('a', { kind: 'keyDown', ...key, key: 'n', code: 'KeyN', ctrlKey: true });
  manager.handleInput('a', { kind: 'keyDown', ...key, key: 'Escape', code: 'Escape' });
  expect(manager.get('a')?.humanTouched).toBe(true);
  expect(chords).toEqual(['newSession', 'dismissOverlay']);
  // The first two entries are the move and the wheel, so what follows is what came from the keys.
  expect(pages[0]?.sent.slice(2)).toMatchObject([{ key: 'Escape' }]);
});

test('tabs come back unloaded after a restart, in their order; the trail holds no address', () => {
  const { start, sessionId, trail, repository } = viewer();
  const first = start();
  // Addresses with a token make it visible below that the tab list keeps them whole while the
  // trail keeps the origin alone.
  first.open('b', 'https://example.org/?token=abc');
  first.open('a');
  first.pages[0]?.show('https://example.org/deep?token=def');
  first.open('gone');
  first.manager.close('gone');
  expect(first.manager.close('gone')).toEqual({ ok: false, error: 'tab_not_found' });
  // Ends the first program without closing its tabs one by one, so they stay stored and the trail
  // gains no tab_closed for them.
  first.manager.disposeAll(); // as a quit does

  const second = start();
  // While the viewer is switched off nothing is restored, but the stored tabs are not lost, as the
  // next call shows.
  second.settings.enabled = false;
  expect(second.tabs.restore(sessionId)).toEqual([]);
  second.settings.enabled = true;
  const restored = [
    {
      tabId: 'b',
      currentUrl: 'https://example.org/deep?token=def',
      initialUrl: 'https://example.org/?token=abc',
    },
    { tabId: 'a', currentUrl: 'https://example.org/a' },
  ];
  expect(second.tabs.restore(sessionId)).toMatchObject(restored);
  // Restoring twice gives the same two tabs, not four.
  expect(second.tabs.restore(sessionId)).toMatchObject(restored);
  // The tabs are known again but no page was opened for them.
  expect(second.pages).toEqual([]);
  second.tabs.disposeSession(sessionId);
  // Disposing of the session drops its browser partition along with its tabs, whereas a restart
  // keeps both.
  expect(second.forgotten).toEqual([`agent:${sessionId}`]);
  expect(repository.listTabs(sessionId)).toEqual([]);
  expect(trail().map(({ kind, origin, detail }) => [kind, origin, detail])).toEqual([
    ['tab_opened', 'https://example.org', 'user'],
    ['tab_opened', 'https://example.org', 'user'],
    ['tab_opened', 'https://example.org', 'user'],
    ['tab_closed', 'https://example.org', null],
    ['session_disposed', null, 'tabs=2'],
  ]);
});

test('an agent reads a tab of the person once that is allowed, until the page is loaded again', async () => {
  const { start, sessionId, trail } = viewer();
  const { tabs, manager, ops, pages, consent, answer } = start();
  tabs.open({
    sessionId,
    tabId: 'a',
    url: 'https://example.org/a?token=abc',
    openedBy: 'user',
    deferLoad: true,
  });
  // Until the person allows it, an agent learns the origin of the tab but neither its full address
  // nor its title.
  expect(ops.listTabs(me(sessionId))).toMatchObject({
    tabs: [{ access: 'consent_required', origin: 'https://example.org', url: null, title: null }],
  });
  // The reason is made longer than the 300 characters the person gets to see, to check that it is
  // cut.
  const read = () => ops.readTab(me(sessionId), { tabId: 'a', include: ['text'], reason: 'x'.repeat(400) });

  // Two readings at once share one question, so a single answer settles both and the trail shows
  // one request.
  const [denied, joined] = [read(), read()];
  await eventually(() => consent.list().requests).toHaveLength(1);
  expect(pages[0]?.loaded).toHaveLength(1); // the person sees what they are asked about
  expect(consent.list().requests[0]?.reason).toHaveLength(300);
  answer('deny');
  expect(await Promise.all([denied, joined])).toMatchObject([
    { error: 'consent_denied' },
    { error: 'consent_denied' },
  ]);

  const moved = read();
  await eventually(() => consent.list().requests).toHaveLength(1);
  // A move within the document while the question is open does not spoil it, and the reading then
  // shows the new place.
  pages[0]?.show('https://example.org/a?token=abc#part', true);
  answer('allow');
  expect(await moved).toMatchObject({ ok: true, frames: [{ text: expect.stringContaining('#part') }] });
  // The grant covers the origin that was asked about. A frame from elsewhere is answered with an
  // error in its own entry, and the rest is still read.
  pages[0]?.mainFrame.children.push(new FrameStandIn('https://ads.net', 'secret'));
  expect(await read()).toMatchObject({ frames: [{ truncated: false }, { error: 'consent_required' }] });

  // Loading the page again ends the grant, so the next reading has to ask anew.
  manager.reload('a');
  const late = read();
  await eventually(() => consent.list().requests).toHaveLength(1);
  // A reload while the question is open settles it as origin_changed, because the person was asked
  // about a document that is gone. A later answer then finds nothing to allow.
  manager.reload('a');
  expect(await late).toEqual({ ok: false, error: 'origin_changed' });
  expect(answer('allow')).toBe(false);
  expect(consent.list()).toEqual({ requests: [], grants: [] });
  expect(trail().map(({ kind, detail }) => `${kind} ${detail}`)).toEqual([
    'tab_opened user',
    'consent_requested observe',
    'consent_denied consent_denied',
    'consent_requested observe',
    'consent_granted observe',
    'agent_read text',
    'agent_read text',
    'consent_revoked navigation',
    'consent_requested observe',
    'consent_denied origin_changed',
  ]);
  // Neither the token, nor the fragment, nor the path may reach the trail, though all three were
  // part of the address.
  expect(JSON.stringify(trail())).not.toMatch(/token|#part|\/a/);
});

test('what an agent opened is free to it until the person types in a tab beside it', async () => {
  const { start, sessionId, addSession } = viewer();
  const { ops, manager, consent, answer } = start();
  const opened = await ops.openTab(me(sessionId), { url: 'https://example.org', waitForLoad: true });
  expect(opened).toMatchObject({ tab: { tabId: 'agent-1', access: 'free', url: 'https://example.org/' } });
  // Becomes agent-2, in the same session and so beside agent-1.
  await ops.openTab(me(sessionId), { url: 'https://example.org/other' });
  const click = () =>
    ops.driveTab(me(sessionId), { tabId: 'agent-1', action: 'navigate', url: 'https://b.org' });
  expect(await click()).toEqual({ ok: true });
  // An agent of another session is told that there is no such tab, not that it is forbidden.
  const stranger = me(addSession().id);
  expect(await ops.readTab(stranger, { tabId: 'agent-1' })).toEqual({ ok: false, error: 'tab_not_found' });

  const known = new Map<string, boolean>();
  manager.on(WEB_VIEWER_TAB_STATE, (tab) => void known.set(tab.tabId, tab.partitionHumanTouched));
  // Typing in agent-2 touches what both tabs share, so agent-1 needs consent from now on, although
  // nobody typed in it.
  manager.handleInput('agent-2', { kind: 'type', text: 'secret' });
  const asked = click();
  await eventually(() => consent.list().requests).toMatchObject([{ tabId: 'agent-1', capability: 'drive' }]);
  answer('deny');
  expect(await asked).toEqual({ ok: false, error: 'consent_denied' });
  expect(known.get('agent-1')).toBe(true);
  manager.close('agent-2'); // its cookies stay
  // Closing the touched tab does not undo this: the mark on the partition stays while agent-1
  // itself remains untouched.
  expect(manager.get('agent-1')).toMatchObject({ humanTouched: false, partitionHumanTouched: true });
});

test('a page stays loaded while the person is asked about it, and if it cannot, the agent learns that', async () => {
  const { start, sessionId } = viewer();
  const { ops, consent, open, answer } = start();
  open('a');
  // Opens other tabs exactly while the question is pending, then allows it, so the answer tells
  // whether the page was still there.
  const askFor = async (openOthers: () => unknown) => {
    const asked = ops.readTab(me(sessionId), { tabId: 'a', include: ['text'] });
    await eventually(() => consent.list().requests).toHaveLength(1);
    await openOthers();
    answer('allow');
    return asked;
  };
  // Four more tabs of the person do not push out the page in question, and the reading succeeds.
  expect(await askFor(() => ['b', 'c', 'd', 'e'].map((tabId) => open(tabId)))).toMatchObject({
    frames: [{ text: expect.stringContaining('/a') }],
  });
  // Takes the grant back, since otherwise the second reading would not ask and askFor would wait
  // in vain.
  consent.revokeTab('a');
  const openOwn = () => ops.openTab(me(sessionId), { url: 'https://example.org' });
  // Here the page does not last until the answer. The agent gets an error even though the person
  // allowed the reading.
  expect(await askFor(() => Promise.all([1, 2, 3, 4].map(openOwn)))).toEqual({
    ok: false,
    error: 'origin_changed',
  });
});

test.each(['read', 'eval'])(
  'a %s that still runs when the person begins to type tells nothing of it',
  async (way) => {
    const { start, sessionId } = viewer();
    const { ops, manager, pages } = start();
    await ops.openTab(me(sessionId), { url: 'https://example.org' });
    const frame = pages[0]!.mainFrame;
    // Replaces the document so that the person types in the very moment the script runs. This hits
    // the gap between the check before a script and the use of its result.
    frame.document = {
      origin: 'https://example.org',
      executeJavaScript() {
        manager.handleInput('agent-1', { kind: 'type', text: 'secret' });
        // A log entry made after the typing must stay hidden too, not just the result of the
        // script.
        pages[0]?.emit('consoleMessage', { level: 'info', message: 'secret', source: '', line: 1, frame });
        // A reading expects plain text, an evaluation an object with a value, as evalScript gives
        // it.
        return Promise.resolve(way === 'read' ? 'secret' : { value: 'secret' });
      },
    };
    const tabId = 'agent-1';
    const answer = await (way === 'read'
      ? ops.readTab(me(sessionId), { tabId, include: ['text', 'dom'] })
      : ops.driveTab(me(sessionId), { tabId, action: 'eval', expression: 'typed' }));
    // Compared as text, because the error of a reading may sit inside a frame, and that of an
    // evaluation elsewhere.
    expect(JSON.stringify(answer)).toContain('"error":"consent_required"');
    expect(JSON.stringify(answer)).not.toContain('secret');
  },
);
