import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { findBrowser } from '../../../scripts/browser.mjs';
import { withoutSpawnMarker } from '../utils/spawnMarker';
import { DevToolsPipe, type DevToolsSession, whileItLasts } from './devToolsPipe';
import { Events } from './events';

export interface BrowserOptions {
  /** The folder of the browser's own files. Only one browser can use it at a time. */
  profile: string;
  /** What its first window shows. */
  startUrl: string;
  headless: boolean;
  /** More switches for the browser, as given on the program's command line. */
  switches: string[];
}

/** Far off every screen: a window is hidden until it is moved back. */
export const HIDDEN_POSITION = -32_000;

const SWITCHES = [
  '--remote-debugging-pipe',
  `--window-position=${HIDDEN_POSITION},${HIDDEN_POSITION}`,
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-extensions',
  '--disable-sync',
  // A window that is covered or off the screen must paint too, or a hidden start would never end.
  '--disable-backgrounding-occluded-windows',
  // The last three: pages of the browser's own, which every window would load for an address bar that nobody sees, and
  // a process held ready for the next site.
  '--disable-features=CalculateNativeWinOcclusion,Translate,MediaRouter,WebUIOmniboxPopup,WebUIOmniboxAimPopup,SpareRendererForSitePerProcess',
  // The profile holds no passwords, so the browser need not ask for the user's keychain.
  '--password-store=basic',
  '--use-mock-keychain',
  // We listen to the page's errors, and each notes where it arose. Without the lines at hand the browser would parse
  // the whole page a second time for that, before it shows anything.
  '--js-flags=--no-enable-lazy-source-positions',
  '--class=Halvoran',
];

const HEADLESS_SCREEN = '--screen-info={1600x1000}';

const LAUNCH_ATTEMPTS = 20;
const ENDING_MS = 3000;

type BrowserEvents = {
  pageClosed: [targetId: string];
  /** A window that nobody of ours opened. Unless a listener adopts it, it is closed before it shows anything. */
  extraWindow: [window: { openerFrameId: string | undefined; adopt: () => PageTarget }];
  exit: [code: number | null, signal: string | null];
};

export interface PageTarget {
  targetId: string;
  sessionId: string;
}

/** An installed Chromium that this process started and that ends with it. */
export class BrowserProcess extends Events<BrowserEvents> {
  private readonly attached = new Map<string, string>();
  private readonly creations = new Set<Promise<unknown>>();
  private isEnding = false;

  private constructor(
    readonly path: string,
    private readonly child: ChildProcess,
    readonly pipe: DevToolsPipe,
    readonly session: DevToolsSession,
    readonly version: string,
    readonly userAgent: string,
    /** What the window shows that opened with the browser. */
    readonly firstPage: PageTarget,
  ) {
    super();
    child.on('exit', (code, signal) => {
      this.emit('pageClosed', firstPage.targetId);
      this.emit('exit', code, signal);
    });
    session.on('Target.detachedFromTarget', ({ targetId = '' }) => this.emit('pageClosed', targetId));
    session.on('Target.attachedToTarget', async ({ sessionId, targetInfo }) => {
      const { targetId, openerFrameId } = targetInfo;
      this.attached.set(targetId, sessionId);
      // It may be one of those that are just being opened; only their answers tell.
      await Promise.allSettled(this.creations);
      if (!this.attached.delete(targetId)) return;
      let isAdopted = false;
      const adopt = () => {
        isAdopted = true;
        return { targetId, sessionId };
      };
      this.emit('extraWindow', { openerFrameId, adopt });
      if (isAdopted) return;
      whileItLasts(session.send('Target.closeTarget', { targetId }));
      // A page that opens a window of its own site stands still with it.
      whileItLasts(pipe.session(sessionId).send('Runtime.runIfWaitingForDebugger'));
    });
  }

  static async launch(options: BrowserOptions): Promise<BrowserProcess> {
    const path = browserPath();
    for (let attempt = 1; ; attempt++) {
      const child = start(path, options);
      const [, , , toBrowser, fromBrowser] = child.stdio as unknown as [null, null, null, Writable, Readable];
      const pipe = new DevToolsPipe(toBrowser, fromBrowser);
      const session = pipe.session();
      try {
        const opened = Promise.all([session.send('Browser.getVersion'), attachToFirstPage(session)]);
        const gaveUp = once(child, 'exit').then(() => Promise.reject(new Error('It ended at once.')));
        gaveUp.catch(() => {}); // a browser that ends later ends like any other
        const [{ product, userAgent }, firstPage] = await Promise.race([opened, gaveUp]);
        // The browser may still be on its way there, and would wipe away what we do in the page meanwhile.
        await pipe.session(firstPage.sessionId).send('Page.navigate', { url: options.startUrl });
        return new BrowserProcess(path, child, pipe, session, product, userAgent, firstPage);
      } catch (error) {
        child.kill('SIGKILL');
        // The browser of a killed run may still hold the profile; then the new one gives up at once.
        if (attempt === LAUNCH_ATTEMPTS) throw new Error(`${path} does not start.`, { cause: error });
        await wait(100);
      }
    }
  }

  /** Opens an empty page in a window of its own. It is held back until its first `Runtime.runIfWaitingForDebugger`. */
  async openPage(browserContextId?: string): Promise<PageTarget> {
    const creation = this.session
      .send('Target.createTarget', { url: 'about:blank', newWindow: true, browserContextId })
      .then(({ targetId }) => {
        const sessionId = this.attached.get(targetId);
        this.attached.delete(targetId);
        if (!sessionId) throw new Error('The browser has opened a page that it does not show us.');
        return { targetId, sessionId };
      });
    this.creations.add(creation);
    return creation.finally(() => this.creations.delete(creation));
  }

  /** False as soon as it ends, whatever the reason; its pages may be gone a little earlier. */
  async isStaying(): Promise<boolean> {
    return this.session.send('Browser.getVersion').then(
      () => !this.isEnding,
      () => false,
    );
  }

  /** Lets the browser write down what its pages stored, and ends it firmly if that takes too long. */
  async close(): Promise<void> {
    if (this.child.exitCode !== null || this.child.signalCode !== null) return;
    this.isEnding = true;
    const ended = new Promise<void>((resolve) => this.child.once('exit', () => resolve()));
    whileItLasts(this.session.send('Browser.close'));
    await Promise.race([ended, wait(ENDING_MS, undefined, { ref: false })]);
    this.child.kill('SIGKILL');
  }
}

/** Every later window is attached as well, and held back before its first document. */
async function attachToFirstPage(session: DevToolsSession): Promise<PageTarget> {
  const first = new Promise<PageTarget>((resolve) => {
    const take = (event: { sessionId: string; targetInfo: { targetId: string } }) => {
      session.off('Target.attachedToTarget', take);
      resolve({ targetId: event.targetInfo.targetId, sessionId: event.sessionId });
    };
    session.on('Target.attachedToTarget', take);
  });
  const onlyPages = [{ type: 'page' }];
  await session.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: onlyPages,
  });
  return first;
}

function browserPath(): string {
  const path = findBrowser();
  if (!path) throw new Error('The window needs Chrome, Chromium, Edge or Brave, and none is installed.');
  return path;
}

function start(path: string, options: BrowserOptions): ChildProcess {
  const isRoot = process.getuid?.() === 0;
  const child = spawn(
    path,
    [
      ...SWITCHES,
      `--user-data-dir=${options.profile}`,
      ...(options.headless ? ['--headless=new', HEADLESS_SCREEN] : []),
      // Chromium's sandbox refuses to work for root, and complains in the window without the second switch.
      ...(isRoot ? ['--no-sandbox', '--test-type'] : []),
      ...options.switches,
      `--app=${options.startUrl}`,
    ],
    {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      // Ctrl-C in a terminal reaches this process alone, which then closes the window in its own order.
      detached: process.platform !== 'win32',
      env: withoutSpawnMarker(process.env),
    },
  );
  child.on('error', () => {}); // the pipe closes as well, and that is where it is noticed
  return child;
}
