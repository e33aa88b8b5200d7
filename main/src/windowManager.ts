import { readFileSync } from 'node:fs';
import type { LoggerLike } from '../../shared/types/seams';
import { isExternallyOpenable, judgeFrameNavigation } from './ipc/frameNavigationGuard';
import { isTrustedRendererFrameUrl, type SenderGuardConfig } from './ipc/senderGuard';
import type { BridgeFacts } from './preload';
import type { FrameNavigation, Shell, ShellWindow } from './shell';
import { inBackground } from './utils/background';
import { getCurrentWorktreeName } from './utils/hostSession';
import { shippedFile } from './utils/shippedFile';
import type { SavedWindowState } from './utils/windowState';

/** The one window, or null. Read it each time: it closes, and another one may follow. */
export let mainWindow: ShellWindow | null = null;

export interface WindowManagerDeps {
  shell: Shell;
  logger: LoggerLike;
  isPackaged: boolean;
  senderGuard: SenderGuardConfig;
  isSentryActive: boolean;
  /** Where the user left the window; on a first run a good place on their screen. */
  readSavedWindow: () => Promise<SavedWindowState>;
  /** What listens to each new window before its page is loaded. */
  attach: (window: ShellWindow) => void;
  /** Once, for the first window. */
  runDeferredStartupWork: () => void;
  /** Ends the servers that only a window can reach. */
  stopPageServers: () => void;
}

const CRASH_PAUSE_MS = 10_000;

/** Opens the main window, and opens it again where the program outlives it. */
export class WindowManager {
  private lastCrashAt = 0;
  private hasStarted = false;
  private opening: Promise<ShellWindow> | undefined;

  constructor(private readonly deps: WindowManagerDeps) {}

  /** There is one window, also for those who ask while it is being opened. */
  createWindow(): Promise<ShellWindow> {
    this.opening ??= this.openWindow().finally(() => {
      this.opening = undefined;
    });
    return this.opening;
  }

  private async openWindow(): Promise<ShellWindow> {
    const saved = await this.deps.readSavedWindow();
    const window = await this.deps.shell.openWindow({
      bounds: saved.bounds,
      bridgeScript: this.bridgeScript(),
    });
    mainWindow = window;
    this.setAppTitle();

    window.on('readyToShow', () => {
      // Maximising shows the window, so it must wait for the first paint as well.
      if (saved.maximized) window.maximize();
      window.show();
      if (!this.hasStarted) this.deps.runDeferredStartupWork();
      this.hasStarted = true;
    });
    window.page.on('willFrameNavigate', (navigation) => this.guardNavigation(navigation));
    window.page.on('windowWanted', (url) => this.openInBrowser(url));
    window.on('closed', () => {
      mainWindow = null;
      this.deps.stopPageServers();
    });
    this.deps.attach(window);
    window.page.on('renderProcessGone', ({ reason }) => this.reloadAfterCrash(window, reason));

    await this.loadPage(window);
    return window;
  }

  private async loadPage(window: ShellWindow): Promise<void> {
    const { isPackaged, senderGuard, logger } = this.deps;
    if (isPackaged) await window.loadUrl(senderGuard.pageUrl);
    else await loadDevUrlWithRetry(window, `http://localhost:${senderGuard.devRendererPort}/`, logger);
    this.setAppTitle();
  }

  /** Everything the page showed stands in the main process. A page that crashes at once stays down. */
  private reloadAfterCrash(window: ShellWindow, reason: string): void {
    const { logger } = this.deps;
    const isRepeated = Date.now() - this.lastCrashAt < CRASH_PAUSE_MS;
    this.lastCrashAt = Date.now();
    logger.error(`[Main] The page's process is gone (${reason})${isRepeated ? ' again' : ''}`);
    if (!isRepeated) inBackground('[Main] reloading the page', logger, () => this.loadPage(window));
  }

  /** Every change of the title goes through here, so that a window under verification keeps its name. */
  setAppTitle(): string {
    const title = appTitle(process.env, this.deps.isPackaged, process.cwd());
    mainWindow?.setTitle(title);
    return title;
  }

  private guardNavigation({ frame, targetUrl, isMainFrame, preventDefault }: FrameNavigation): void {
    // Elsewhere the window would have no way back.
    if (isMainFrame && !isTrustedRendererFrameUrl(targetUrl, this.deps.senderGuard)) return preventDefault();
    const verdict = judgeFrameNavigation(frame, targetUrl, isMainFrame);
    if (verdict !== 'proceed') preventDefault();
    if (verdict === 'openOutside') this.openInBrowser(targetUrl);
  }

  private openInBrowser(url: string): void {
    const { logger, shell } = this.deps;
    if (!isExternallyOpenable(url)) return;
    inBackground("[Main] opening the user's browser", logger, () => shell.desktop.openExternal(url));
  }

  private bridgeScript(): string {
    const { senderGuard, isSentryActive } = this.deps;
    const facts: BridgeFacts = { senderGuard, isSentryActive };
    const script = readFileSync(shippedFile('preload.js'), 'utf8');
    return `((bridgeFacts) => {\n${script}\n})(${JSON.stringify(facts)})`;
  }
}

export function appTitle(env: NodeJS.ProcessEnv, isPackaged: boolean, workingDirectory: string): string {
  if (env.HALVORAN_VERIFY_TOKEN) return `Halvoran — verify ${env.HALVORAN_VERIFY_TOKEN}`;
  const worktree = isPackaged ? null : getCurrentWorktreeName(workingDirectory);
  return worktree ? `Halvoran [${worktree}]` : 'Halvoran';
}

const RETRY_PAUSE_MS = 750;

/** The development server, or the browser's network, may need a moment longer than the window. */
export async function loadDevUrlWithRetry(
  window: Pick<ShellWindow, 'loadUrl'>,
  url: string,
  logger: LoggerLike,
  attempts = 6,
): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await window.loadUrl(url);
    } catch (error) {
      logger.warn(`[Main] dev renderer load failed (attempt ${attempt}/${attempts}): ${error}`);
      if (attempt >= attempts) throw error;
      await new Promise((resolve) => setTimeout(resolve, RETRY_PAUSE_MS));
    }
  }
}
