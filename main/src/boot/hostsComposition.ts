/*
 * Builds the services for remote hosts and ties their lifetime to the settings, the page and the
 * program. Store, transport and local host feed the registry; the hosts service sits on top of the
 * registry and the terminals, and the scheduler asks that service to run its checks. Terminal
 * output goes to the page on a channel for each terminal. Terminals end when the page is lost or
 * the feature stops running.
 */
import { randomBytes } from 'node:crypto';
import { homedir } from 'node:os';
import { spawn } from 'node-pty';
import type { AppServices } from '../ipc/services';
import { HostStore } from '../orchestrator/hosts/hostStore';
import { emitHostsChanged, emitHostTerminalExit } from '../orchestrator/rpc/events';
import { pushToPage } from '../pushToPage';
import {
  HostRegistry,
  HostsService,
  HostTerminalManager,
  isRemoteHostsKilled,
  LocalHost,
  PreflightScheduler,
  SshTransport,
} from '../services/hosts';
import { captureSeamError } from '../services/telemetry';
import type { ShellPage } from '../shell';
import { appVersion } from '../utils/buildInfo';
import { getHalvoranDirectory } from '../utils/halvoranDirectory';
import type { BootHooks } from './bootStep';

/** The user's other machines. Nothing is contacted or started before somebody asks, or the first check is due. */
export function composeHosts(services: AppServices): BootHooks {
  const { databaseService, configManager, logger, rpcContext, getMainWindow } = services;
  const version = appVersion();
  // Eight random bytes in hex make an id of 16 characters.
  const store = new HostStore(databaseService.getDb(), { newId: () => randomBytes(8).toString('hex') });
  const transport = new SshTransport(getHalvoranDirectory(), logger);
  const localHost = new LocalHost({ appVersion: version });
  const registry = new HostRegistry({ store, localHost, transport, appVersion: version, logger });
  // Remembers which pages already have listeners. Being weak, it does not keep a closed page in
  // memory.
  const guardedPages = new WeakSet<ShellPage>();
  const terminals = new HostTerminalManager(
    (terminalId, chunk) => pushToPage(`halvoran:shell:${terminalId}`, chunk),
    (...program) => {
      // Runs on each spawn, because the window and its page may have changed since the last one.
      // `terminals` may be named inside its own constructor call, as the inner arrow runs only on
      // a later page event.
      endWithPage(getMainWindow()?.page, guardedPages, () => terminals.destroyAll());
      return spawn(...program);
    },
    {
      homedir,
      logger,
      onExit: (terminalId, exitCode) => emitHostTerminalExit({ terminalId, exitCode }),
    },
  );
  const hosts = new HostsService({
    store,
    registry,
    terminals,
    // Both are functions, so a changed setting counts at the next question without the service
    // being rebuilt.
    isAvailable: () => configManager.isAgentsAvailable(),
    isEnabled: () => configManager.isAgentsEnabled(),
    captureError: captureSeamError,
    logger,
  });
  const scheduler = new PreflightScheduler({
    listHosts: () => store.list(),
    isRunning: () => hosts.status().running,
    preflight: (id) => hosts.runPreflight(id),
    appVersion: version,
    logger,
  });
  // Runs on each configuration update, whichever setting changed. The page is told first;
  // terminals are closed only if the service no longer runs or remote hosts are killed.
  const onSettings = () => {
    emitHostsChanged({ kind: 'hosts' });
    if (!hosts.status().running || isRemoteHostsKilled()) terminals.destroyAll();
  };

  services.listHostShells = () => terminals.listOwnedShells();
  rpcContext.hosts = hosts;
  configManager.on('config-updated', onSettings);
  return {
    afterFirstPaint: () => scheduler.start(),
    // The listener goes first, so a late settings change cannot act on stopped services. The
    // scheduler stops before the hosts it sends its checks to. `off` needs the very function given
    // to `on`, hence the constant.
    stop() {
      configManager.off('config-updated', onSettings);
      scheduler.stop();
      hosts.shutdown();
    },
  };
}

/** A page that reloads or crashes can no longer close the terminals it has opened. */
function endWithPage(
  page: ShellPage | undefined,
  guarded: WeakSet<ShellPage>,
  endTerminals: () => void,
): void {
  // Three terminals opened from one page still leave one pair of listeners. Without a page there
  // is nothing to watch.
  if (!page || guarded.has(page)) return;
  guarded.add(page);
  page.on('navigationStarted', ({ isMainFrame, isSameDocument }) => {
    // A navigation inside a frame or within the same document leaves the page's code running, so
    // its terminals stay.
    if (isMainFrame && !isSameDocument) endTerminals();
  });
  page.on('renderProcessGone', endTerminals);
}
