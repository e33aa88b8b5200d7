/*
 * Builds the services around sessions, panels, worktrees and shells, and puts them on the shared
 * services object in one go. Saved panels and sessions are loaded first, and the parts that depend
 * on the session manager are built after that. The returned hooks belong to the end of the
 * program: one gives clean-up work a limited time, the other saves the terminals and closes every
 * shell. The database service, the logger and the rpc context must already be there.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { spawn } from 'node-pty';
import { wakeWaitingMessages } from '../database/repositories/waitingMessages';
import type { AppServices } from '../ipc/services';
import { pushToPage } from '../pushToPage';
import { ArchiveProgressManager } from '../services/archiveProgressManager';
import { DiskUsageService } from '../services/diskUsageService';
import { ExecutionTracker } from '../services/executionTracker';
import { GitDiffManager } from '../services/gitDiffManager';
import { type PanelManager, panelManager } from '../services/panelManager';
import { logsManager } from '../services/panels/logPanel';
import { CodexBrokerReaper } from '../services/reaping/codexBrokerReaper';
import { type PanelStoppers, SessionManager } from '../services/sessionManager';
import { TaskQueue } from '../services/taskQueue';
import {
  createShellOps,
  findRunWorktree,
  RunShellManager,
  terminalPanelManager,
} from '../services/terminals';
import { WorktreeManager } from '../services/worktreeManager';
import { SessionValidator } from '../utils/sessionValidation';
import type { BootHooks } from './bootStep';

declare module '../ipc/services' {
  interface AppServices {
    panelManager: PanelManager;
    panelStoppers: PanelStoppers;
    sessionManager: SessionManager;
    sessionValidator: SessionValidator;
    diskUsageService: DiskUsageService;
    worktreeManager: WorktreeManager;
    gitDiffManager: GitDiffManager;
    executionTracker: ExecutionTracker;
    taskQueue: TaskQueue;
    archiveProgressManager: ArchiveProgressManager;
    runShellManager: RunShellManager;
  }
}

/** How long a quit waits for sessions that were dismissed just before it. */
const LONGEST_CLEAN_UP_MS = 2000;

/** Brings sessions and their panels back as the last run left them, without starting anything in them. */
export function restoreSessions(services: AppServices): BootHooks {
  const { databaseService, logger } = services;
  panelManager.loadPanelsFromDatabase();
  const panelStoppers: PanelStoppers = {
    terminal: (panelId) => terminalPanelManager.destroyTerminal(panelId),
    logs: (panelId) => logsManager.stopScript(panelId),
  };
  const sessionManager = new SessionManager(databaseService, { panelStoppers, logger });
  // Done before the task queue and the execution tracker are given this manager, so neither of
  // them meets it empty.
  sessionManager.initializeFromDatabase();
  const diskUsageService = new DiskUsageService({ logger });
  // Takes the disk usage service as its invalidator, which is why that one is constructed first.
  const worktreeManager = new WorktreeManager({
    logger,
    diskUsageInvalidator: diskUsageService,
    codexBrokerReaper: new CodexBrokerReaper({ logger }),
  });
  const gitDiffManager = new GitDiffManager(logger);
  const archiveProgressManager = new ArchiveProgressManager(logger);
  const taskQueue = new TaskQueue({ sessionManager, worktreeManager, panelManager, logger });

  const db = databaseService.getDb();
  wakeWaitingMessages(db);
  // Each terminal has a channel of its own that ends in its id, so the output of two shells does
  // not mix. The worktree is looked up through the function when the manager asks for it.
  const runShellManager = new RunShellManager(
    (runId) => findRunWorktree(db, runId),
    (terminalId, chunk) => pushToPage(`halvoran:shell:${terminalId}`, chunk),
    spawn,
    logger,
  );
  // Written into the existing context object, which has to be on services already.
  services.rpcContext.shellOps = createShellOps({
    db,
    terminalPanels: terminalPanelManager,
    runShells: runShellManager,
  });

  // Until here the new parts exist only as local constants, so the constructors above must not
  // look for them on services. The `satisfies` check compares names and types with the interface,
  // which Object.assign alone would not do.
  Object.assign(services, {
    panelManager,
    panelStoppers,
    sessionManager,
    sessionValidator: new SessionValidator({
      // Both lookups happen at the time of a validation, so they see sessions and panels created
      // after this start.
      getSession: (id) => databaseService.getSession(id),
      getPanel: (id) => panelManager.getPanel(id),
    }),
    diskUsageService,
    worktreeManager,
    gitDiffManager,
    executionTracker: new ExecutionTracker(sessionManager, gitDiffManager, logger),
    taskQueue,
    archiveProgressManager,
    runShellManager,
  } satisfies Partial<AppServices>);

  return {
    /** Most of them take less. The next start ends the others. */
    settle: () => Promise.race([archiveProgressManager.settled(), wait(LONGEST_CLEAN_UP_MS)]),
    async stop() {
      // The list is taken and all saves are begun before any terminal is destroyed, because a save
      // needs the terminal it describes.
      const open = terminalPanelManager.listOwnedShells();
      const saved = open.map(({ terminalId }) => terminalPanelManager.saveTerminalState(terminalId));
      // The four parts run side by side, and a rejection in one does not cut the others short.
      // Only the terminals have an order of their own: they are destroyed once each save has
      // settled, even if some saves failed.
      await Promise.allSettled([
        runShellManager.destroyAll(),
        Promise.allSettled(saved).then(() => terminalPanelManager.destroyAllTerminals()),
        logsManager.cleanup(),
        taskQueue.close(),
      ]);
    },
  };
}
