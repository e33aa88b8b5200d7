/*
 * Puts a secret store, a dock badge and an updater on the shared services object, so whatever
 * reads those fields has to be composed later. The updater is started at once and sends its events
 * to the page; the returned hook stops it again. When it wants an installer run, the command is
 * only remembered and the app asked to quit, and the process's exit listener starts it.
 */
import { spawn } from 'node:child_process';
import type { AppServices } from '../ipc/services';
import { pushToPage } from '../pushToPage';
import { AppUpdater } from '../services/appUpdater';
import { DockBadgeService } from '../services/dockBadgeService';
import { ProcessHttpExecutor } from '../services/processHttpExecutor';
import { createSafeStorageSecret } from '../services/safeStorageSecret';
import { filledText } from '../services/settings';
import { type InstallCommand, ShellHttpExecutor } from '../services/updates';
import { isPackaged, type SecretStore, type ShellApp } from '../shell';
import { appVersion, readBuildInfo } from '../utils/buildInfo';
import { getHalvoranSubdirectory } from '../utils/halvoranDirectory';
import type { BootHooks } from './bootStep';

declare module '../ipc/services' {
  interface AppServices {
    safeStorageSecret: SecretStore;
    dockBadgeService: DockBadgeService;
    appUpdater: AppUpdater;
  }
}

/** What features use of the system around the program: its keychain, its dock, its newer versions. */
export function createPlatformServices(services: AppServices): BootHooks {
  const { shell, logger } = services;
  services.safeStorageSecret = createSafeStorageSecret(shell.secrets);
  services.dockBadgeService = new DockBadgeService({
    setDockBadge: (text) => shell.app.setDockBadge(text),
  });
  const appUpdater = new AppUpdater({
    app: shell.app,
    isPackaged: isPackaged(),
    currentVersion: appVersion(),
    feedUrl: filledText(readBuildInfo()?.updateFeedUrl),
    folder: getHalvoranSubdirectory('updates'),
    processTransport: new ProcessHttpExecutor(),
    shellTransport: new ShellHttpExecutor(shell.net),
    send: (event) => pushToPage('updater:event', event),
    quitAndRun: installAtExit(shell.app),
    logger,
  });
  appUpdater.init();
  services.appUpdater = appUpdater;
  return { stop: () => appUpdater.stop() };
}

/** The command replaces files of the program, so it begins when nothing of it runs any more. */
function installAtExit(app: ShellApp): (command: InstallCommand) => void {
  let installer: InstallCommand | undefined;
  process.on('exit', () => {
    // An exit listener can do synchronous work only, so the child is spawned and left alone.
    // Detached and with its stdio ignored, it can outlive this process. A quit for which no
    // command was remembered starts nothing.
    if (installer) spawn(installer.command, installer.args, { detached: true, stdio: 'ignore' }).unref();
  });
  return (command) => {
    // Has to be set before the quit, because the exit listener reads it; a later call replaces the
    // earlier command.
    installer = command;
    app.quit();
  };
}
