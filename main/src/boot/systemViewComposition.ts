/*
 * Joins the live view of processes, worktrees and ports with the services that end them. One
 * snapshot provider is built here and serves both the system router and the reaping of what a
 * person picks from the monitor. Apart from that, a set of reapers clears orphans without asking,
 * started and stopped through the returned hooks. Most dependencies go in as closures, so
 * settings, projects and managers are looked up when they are needed and not at the start.
 */
import { join } from 'node:path';
import type { ProcessReapTarget } from '../../../shared/types/reaping';
import type { WatchedPort } from '../../../shared/types/systemSnapshot';
import {
  DEFAULT_SYSTEM_WATCHED_PORTS,
  isValidPort,
  normalizeSystemWatchedPorts,
} from '../../../shared/types/systemWatchedPorts';
import { managerOfLane } from '../ipc/chat/laneManagers';
import { DEFAULT_RENDERER_PORT } from '../ipc/senderGuard';
import { type AppServices, extendServices } from '../ipc/services';
import { safeRunId } from '../orchestrator/artifactSnapshots';
import { setMonitorReapProvider } from '../orchestrator/rpc/routers/monitorReap';
import { setSystemSnapshotProvider } from '../orchestrator/rpc/routers/system';
import { buildSystemSnapshot, type SystemSnapshotProvider } from '../orchestrator/system';
import { selectRun } from '../orchestrator/workflowStore';
import { LANE_OF_TOOL } from '../services/cliToolRegistry';
import { logsManager } from '../services/panels/logPanel';
import {
  createSiblingInstances,
  createSystemSnapshotProvider,
  ProcessSnapshotService,
} from '../services/processSnapshot';
import type { OwnedHostShell } from '../services/processSnapshot/processSnapshotService';
import type { SiblingInstances } from '../services/processSnapshot/siblingInstances';
import {
  CodexBrokerReaper,
  createWorktreePruner,
  McpOrphanTripwire,
  MonitorReapService,
  PrototypeServerReaper,
  ReapExecutorImpl,
  TestWorkerOrphanReaper,
} from '../services/reaping';
import { probeWorktreeGit } from '../services/reaping/probeWorktreeGit';
import { terminalPanelManager } from '../services/terminals';
import { createWorktreeMonitorProvider } from '../services/worktreeMonitorProvider';
import { isPackaged } from '../shell';
import { getHalvoranSubdirectory, locateHalvoranDirectory } from '../utils/halvoranDirectory';
import { isWithin } from '../utils/isWithin';
import { createSpawnMarkerReader } from '../utils/processes/spawnMarkerReader';
import { listPidPpidTable, listProcessTable } from '../utils/processListing';
import { getInstanceId } from '../utils/spawnMarker';
import type { BootHooks } from './bootStep';

/**
 * Both are optional, so a reader must cope with their absence. composeSystemView sets only
 * reapPrototypeServers; it merely reads listHostShells.
 */
declare module '../ipc/services' {
  interface AppServices {
    /** Terminals on other machines, as the processes that run here for them. */
    listHostShells?: () => OwnedHostShell[];
    /** Ends the servers by which a run has shown its prototype. Never rejects. */
    reapPrototypeServers?: (runId: string) => Promise<void>;
  }
}

/** What runs for a project, whose it is, and how it ends. */
export function composeSystemView(services: AppServices): BootHooks {
  const { configManager, databaseService, diskUsageService, orchSocketServer, runShellManager } = services;
  const siblings = createSiblingInstances({ selfDataDir: locateHalvoranDirectory() });
  const worktrees = createWorktreeMonitorProvider(
    extendServices(services, {
      database: databaseService,
      diskUsage: diskUsageService,
      // The same siblings object also serves the snapshot and the reap executor below, so all
      // three judge other instances by one source.
      readSiblingClaims: () => siblings.worktreeClaims(),
    }),
  );
  services.rpcContext.worktreeMonitor = worktrees;

  const snapshotProvider = createSystemSnapshotProvider({
    processSnapshot: new ProcessSnapshotService({
      // The list is built on every call, so a manager that is created later is still found. A lane
      // without a manager adds an empty list and drops out.
      agentManagers: () => Object.values(LANE_OF_TOOL).flatMap((lane) => managerOfLane(services, lane) ?? []),
      listShells: () =>
        [runShellManager, terminalPanelManager, logsManager].flatMap((manager) => manager.listOwnedShells()),
      // Looked up on every call, because the function may be put into the record after this step
      // has run. Until then there are no host shells.
      listHostShells: () => services.listHostShells?.() ?? [],
    }),
    worktrees,
    orchSocket: orchSocketServer,
    // The settings are read on each call, so a changed list of ports needs no restart.
    watchedPorts: () =>
      resolveWatchedPorts(
        normalizeSystemWatchedPorts(configManager.getConfig().systemWatchedPorts),
        !isPackaged(),
        process.env,
      ),
    // Only one process at a time holds the data directory, so every other record is of one that has ended.
    isPidAlive: () => false,
    // This finds other running instances by their processes, since isPidAlive above answers no for
    // each record.
    readSiblingMainPids: (readAges) => siblings.liveMainPids(readAges),
  });
  setSystemSnapshotProvider(snapshotProvider);
  setMonitorReapProvider(createMonitorReap(services, snapshotProvider, siblings));
  services.reapPrototypeServers = createPrototypeReaper(services);
  return tidyUp(services);
}

/**
 * Wires the reaping that a person asks for. The manifest side measures and probes what would go,
 * the executor stops owners and removes things, and both use the same git probe.
 */
function createMonitorReap(
  services: AppServices,
  snapshotProvider: SystemSnapshotProvider,
  siblings: SiblingInstances,
): MonitorReapService {
  const { databaseService, diskUsageService, gitStatusManager, worktreeManager, logger } = services;
  return new MonitorReapService({
    // The spread takes over everything from the shared provider but blanks the watched ports, so
    // this snapshot is built without the person's list of them.
    loadSnapshot: (projectId) =>
      buildSystemSnapshot({ ...snapshotProvider, watchedPorts: undefined }, projectId),
    manifestDeps: {
      measureFresh: (path) => diskUsageService.measureFresh(path),
      // Only the cached status is consulted here; null stands for a session that has none.
      peekGitStatus: (sessionId) => gitStatusManager.getCachedStatus(sessionId)?.status ?? null,
      probeWorktreeGit,
      listProcesses: listPidPpidTable,
    },
    executor: new ReapExecutorImpl({
      stopOwner: (target) => stopOwner(services, target),
      // The map is keyed by process id, and the executor needs only those keys.
      listOtherMainPids: async () => (await siblings.liveMainPids()).keys(),
      // Gets no isOurs test, unlike the reaper in tidyUp, because the worktree's path already says
      // which brokers are meant.
      reapBrokersForWorktree: (path) => new CodexBrokerReaper({ logger }).reapForWorktree(path),
      probeWorktreeGit,
      pruneWorktree: createWorktreePruner({
        worktreeManager,
        resolveProjectPath: (projectId) => databaseService.getProject(projectId)?.path ?? null,
        clearGitStatusCache: (sessionId) => gitStatusManager.clearGitStatusCache(sessionId),
      }),
    }),
  });
}

/** As a person would do it in the chat or on the screen of the run. */
async function stopOwner(
  { sessionManager, panelManager, stopSessionAgents, runControl }: AppServices,
  { sessionId, runId }: ProcessReapTarget,
): Promise<void> {
  // The session goes before the run. A target with both ids whose session is found has only that
  // session's agents stopped; if the session is no longer in the database, the run is cancelled
  // instead. With neither id nothing happens.
  const session = sessionId ? sessionManager.getDbSession(sessionId) : undefined;
  if (session) await stopSessionAgents(session, panelManager.getPanelsForSession(session.id));
  else if (runId) await runControl?.cancel(runId);
}

/**
 * One reaper looks in two places, one after the other: the run's artifact folder, then the
 * .halvoran folder of its worktree.
 */
function createPrototypeReaper({ databaseService, logger }: AppServices) {
  const reaper = new PrototypeServerReaper({ logger });
  return async (runId: string) => {
    // The id goes through safeRunId before it becomes part of a path.
    await reaper.reapForRun(getHalvoranSubdirectory('artifacts', 'runs', safeRunId(runId)));
    // A run that has no row or no worktree is finished after the artifact folder.
    const worktreePath = selectRun(databaseService.getDb(), runId)?.worktree_path;
    if (worktreePath) await reaper.reapForRun(join(worktreePath, '.halvoran')); // where agents write it first
  };
}

/** What ends without a question, because it surely serves nobody, and surely is ours. */
function tidyUp({ databaseService, mcpServerLifecycle, logger }: AppServices): BootHooks {
  const brokers = new CodexBrokerReaper({
    logger,
    // The projects are read again for each folder, so one added since the start counts too. A
    // folder outside every project is not ours.
    isOurs: (folder) => databaseService.getAllProjects().some(({ path }) => isWithin(folder, path)),
  });
  const readMarkers = createSpawnMarkerReader();
  // Splits the process table by spawn marker. With true it lists the processes that carry this
  // instance's id; with false all the rest, which includes those with another instance's id and
  // those with no marker at all.
  const listStarted = async (isByUs: boolean) => {
    const rows = await listProcessTable();
    const markers = await readMarkers(rows);
    return rows.filter(({ pid }) => (markers.get(pid)?.instanceId === getInstanceId()) === isByUs);
  };
  // Sees only processes that this instance started, so the test workers of another running
  // instance are left alone.
  const testWorkers = new TestWorkerOrphanReaper({ logger, listProcesses: () => listStarted(true) });
  // Agents may have started others since.
  const prototypes = new PrototypeServerReaper({ logger, listProcesses: () => listStarted(false) });
  const toolServers = new McpOrphanTripwire({
    logger,
    resolveScriptPath: () => mcpServerLifecycle.resolveScriptPath(),
  });
  return {
    async afterFirstPaint() {
      testWorkers.start();
      toolServers.start();
      // The two sweeps run side by side. If one fails the hook rejects, but the other still runs
      // to its end.
      await Promise.all([
        brokers.sweepOrphans(),
        prototypes.sweepOrphans(getHalvoranSubdirectory('artifacts', 'runs')),
      ]);
    },
    // Only the two that were started need an end; the broker and prototype sweeps run once.
    stop() {
      testWorkers.stop();
      toolServers.stop();
    },
  };
}

/** `saved` is what the person has chosen, if anything. An empty list watches nothing. */
export function resolveWatchedPorts(
  saved: readonly number[] | null,
  isDevelopment: boolean,
  env: Record<string, string | undefined>,
): WatchedPort[] {
  // Maps a port to its name. Stays empty in a packaged program, where each watched port then gets
  // the general label.
  const labels = new Map<number, string>();
  if (isDevelopment) {
    // An unset or empty variable falls back to the default, because || also skips the empty
    // string. Text that is no number becomes NaN, which the check below is there to drop.
    const own = [
      { port: Number(env.HALVORAN_RENDERER_PORT || DEFAULT_RENDERER_PORT), label: 'halvoran dev renderer' },
      { port: Number(env.HALVORAN_CDP_PORT || 9223), label: 'halvoran CDP' },
    ];
    // The first name wins: if both variables hold the same port, it is called the renderer and not
    // listed twice.
    for (const { port, label } of own) if (isValidPort(port) && !labels.has(port)) labels.set(port, label);
  }
  // Only null brings in the defaults and the program's own ports, with duplicates removed by the
  // Set. A saved list is taken as it is, yet still gets the names: in development with
  // HALVORAN_CDP_PORT at 9300, a saved [9300, 8080] yields "halvoran CDP" for 9300 and "Watched
  // port" for 8080.
  const ports = saved ?? new Set([...DEFAULT_SYSTEM_WATCHED_PORTS, ...labels.keys()]);
  return [...ports].map((port) => ({ port, label: labels.get(port) ?? 'Watched port' }));
}
