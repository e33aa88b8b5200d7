import type { WatchedPort } from '../../../shared/types/systemSnapshot';
import {
  DEFAULT_SYSTEM_WATCHED_PORTS,
  isValidPort,
  normalizeSystemWatchedPorts,
} from '../../../shared/types/systemWatchedPorts';
import { managerOfLane } from '../ipc/chat/laneManagers';
import { DEFAULT_RENDERER_PORT } from '../ipc/senderGuard';
import { type AppServices, extendServices } from '../ipc/services';
import { setSystemSnapshotProvider } from '../orchestrator/rpc/routers/system';
import { LANE_OF_TOOL } from '../services/cliToolRegistry';
import { logsManager } from '../services/panels/logPanel';
import {
  createSiblingInstances,
  createSystemSnapshotProvider,
  ProcessSnapshotService,
} from '../services/processSnapshot';
import type { OwnedHostShell } from '../services/processSnapshot/processSnapshotService';
import { terminalPanelManager } from '../services/terminals';
import { createWorktreeMonitorProvider } from '../services/worktreeMonitorProvider';
import { isPackaged } from '../shell';
import { locateHalvoranDirectory } from '../utils/halvoranDirectory';

declare module '../ipc/services' {
  interface AppServices {
    /** Terminals on other machines, as the processes that run here for them. */
    listHostShells?: () => OwnedHostShell[];
  }
}

/** What runs for a project, whose it is, and how it ends. */
export function composeSystemView(services: AppServices): void {
  const { configManager, databaseService, diskUsageService, orchSocketServer, runShellManager } = services;
  const siblings = createSiblingInstances({ selfDataDir: locateHalvoranDirectory() });
  const worktrees = createWorktreeMonitorProvider(
    extendServices(services, {
      database: databaseService,
      diskUsage: diskUsageService,
      readSiblingClaims: () => siblings.worktreeClaims(),
    }),
  );
  services.rpcContext.worktreeMonitor = worktrees;

  const snapshotProvider = createSystemSnapshotProvider({
    processSnapshot: new ProcessSnapshotService({
      agentManagers: () => Object.values(LANE_OF_TOOL).flatMap((lane) => managerOfLane(services, lane) ?? []),
      listShells: () =>
        [runShellManager, terminalPanelManager, logsManager].flatMap((manager) => manager.listOwnedShells()),
      listHostShells: () => services.listHostShells?.() ?? [],
    }),
    worktrees,
    orchSocket: orchSocketServer,
    watchedPorts: () =>
      resolveWatchedPorts(
        normalizeSystemWatchedPorts(configManager.getConfig().systemWatchedPorts),
        !isPackaged(),
        process.env,
      ),
    // Only one process at a time holds the data directory, so every other record is of one that has ended.
    isPidAlive: () => false,
    readSiblingMainPids: (readAges) => siblings.liveMainPids(readAges),
  });
  setSystemSnapshotProvider(snapshotProvider);
}

/** `saved` is what the person has chosen, if anything. An empty list watches nothing. */
export function resolveWatchedPorts(
  saved: readonly number[] | null,
  isDevelopment: boolean,
  env: Record<string, string | undefined>,
): WatchedPort[] {
  const labels = new Map<number, string>();
  if (isDevelopment) {
    const own = [
      { port: Number(env.HALVORAN_RENDERER_PORT || DEFAULT_RENDERER_PORT), label: 'halvoran dev renderer' },
      { port: Number(env.HALVORAN_CDP_PORT || 9223), label: 'halvoran CDP' },
    ];
    for (const { port, label } of own) if (isValidPort(port) && !labels.has(port)) labels.set(port, label);
  }
  const ports = saved ?? new Set([...DEFAULT_SYSTEM_WATCHED_PORTS, ...labels.keys()]);
  return [...ports].map((port) => ({ port, label: labels.get(port) ?? 'Watched port' }));
}
