/*
 * Sets up the messaging between page and program, then creates the main window and connects it to
 * the hooks of the steps before. Order matters: the sender guard comes first, then the handlers
 * and the RPC server, and the window last, so that a page finds everything in place when it loads.
 * The window's own moments, such as first paint or closing, are passed on to each hook that wants
 * them.
 */
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { PageLogLine } from '../../../shared/bridge';
import { installMainConsoleForwarding } from '../consoleForwarding';
import { installIpcSenderGuard, resolveSenderGuardConfig } from '../ipc/senderGuard';
import type { AppServices } from '../ipc/services';
import { appRouter } from '../orchestrator/rpc/appRouter';
import { createContext } from '../orchestrator/rpc/context';
import { logConsoleMessage, logPageLine } from '../pageConsole';
import { serveRpc } from '../rpcTransport';
import { captureSeamError, isSentryActive } from '../services/telemetry';
import { isPackaged, resourcesPath } from '../shell';
import { inBackground } from '../utils/background';
import { getHalvoranDirectory } from '../utils/halvoranDirectory';
import {
  attachWindowStatePersistence,
  defaultWindowBounds,
  isWithinReach,
  readWindowState,
} from '../utils/windowState';
import { mainWindow, WindowManager } from '../windowManager';
import type { BootHooks } from './bootStep';

/** Opens the guarded window with the RPC tree behind it. The last step of the start. */
export async function openMainWindow(services: AppServices, hooks: readonly BootHooks[]): Promise<BootHooks> {
  const { shell, logger } = services;
  const isDevelopment = !isPackaged();
  const stateDir = getHalvoranDirectory();
  const pageUrl = pathToFileURL(join(resourcesPath(), 'renderer/index.html')).href;
  // The same guard settings go to the messaging and to the window manager, so both judge a page by
  // one rule.
  const senderGuard = resolveSenderGuardConfig(isDevelopment, pageUrl, process.env);

  // Stands before the handlers below, so neither of them is registered without the guard.
  installIpcSenderGuard(shell.messaging, senderGuard);
  shell.messaging.handle('console:log', (_, line: PageLogLine) => {
    logPageLine(line);
    // An error is reported by its first line only. The arguments "Failed" and a stack that begins
    // with "TypeError: x" become "Failed TypeError: x", without the lines that follow.
    const [firstLine] = line.args.join(' ').split('\n');
    if (line.level === 'error') captureSeamError('page', new Error(firstLine));
  });
  serveRpc({
    messaging: shell.messaging,
    router: appRouter,
    logger,
    // The context is made from the RPC context as it stands at that moment, so services set there
    // later are included.
    createContext: () => createContext(services.rpcContext),
  });

  const windows = new WindowManager({
    shell,
    logger,
    senderGuard,
    isPackaged: !isDevelopment,
    isSentryActive: isSentryActive(),
    async readSavedWindow() {
      const saved = readWindowState(stateDir);
      // A saved place counts only if the screens of today can still show it. After a second screen
      // is unplugged the window gets the default bounds, but stays maximized if it was.
      if (saved && isWithinReach(saved.bounds, await shell.app.screens())) return saved;
      const bounds = defaultWindowBounds(await shell.app.primaryWorkArea());
      return { bounds, maximized: saved?.maximized ?? false };
    },
    attach(window) {
      attachWindowStatePersistence(window, stateDir);
      window.on('closeWanted', () => shell.app.quit());
      // Elsewhere a window that closes ends the program, and could not ask any more.
      window.holdOpen(process.platform !== 'darwin');
      window.page.on('consoleMessage', (message) => isDevelopment && logConsoleMessage(message));
      window.page.on('listenedTo', (channel) => {
        // Walks the list on each event, so hooks added after this step are told as well.
        for (const { pageListens } of hooks) pageListens?.(channel);
      });
      installMainConsoleForwarding({
        // Both are getters because the window and the log file can change; a value taken here
        // would stay the old one.
        getMainWindow: () => mainWindow,
        getLogger: () => services.logFile,
        isDevelopment,
      });
    },
    runDeferredStartupWork() {
      // Each hook becomes a background job of its own, so a slow one does not hold up the others
      // and the window does not wait for them.
      for (const { afterFirstPaint } of hooks) {
        if (afterFirstPaint) inBackground('[Main] deferred start-up work', logger, afterFirstPaint);
      }
    },
    stopPageServers() {
      for (const { windowClosed } of hooks) {
        if (windowClosed) inBackground('[Main] ending what belonged to the window', logger, windowClosed);
      }
    },
  });
  // Someone has started the program again while it runs. Without a window a new one is opened; a
  // minimized one is restored before it gets the focus.
  shell.app.on('secondInstance', () => {
    if (!mainWindow) return inBackground('[Main] opening the window', logger, () => windows.createWindow());
    if (mainWindow.isMinimized()) mainWindow.restore();
    mainWindow.focus();
  });
  await windows.createWindow();
  // Without a window pause has nothing to do, and a page that can no longer run the script is
  // passed over, so neither holds up the quit.
  return {
    /** The page does now what it had put off in case the person calls it back. Later nobody would hear of it. */
    pause: () =>
      mainWindow?.page.mainFrame.executeJavaScript("dispatchEvent(new Event('pagehide'))").catch(() => {}),
  };
}
