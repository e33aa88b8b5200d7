/*
 * Connects what the page may ask for with the services that answer it. One call puts the session
 * stopper on the shared services object, fills the RPC context with groups of operations, and
 * registers the remaining handlers on the shell's messaging. Where a handler needs more than the
 * services, `extendServices` adds it, often as a closure that looks up its answer when called.
 * What should happen later is not run here but returned as hooks.
 */
import { registerAppHandlers } from '../ipc/app';
import { registerArtifactHtmlHandlers } from '../ipc/artifactHtml';
import { registerBugReportHandlers } from '../ipc/bugReport';
import { getBlockedRunIds } from '../ipc/chat/blockedRuns';
import { managerOfLane } from '../ipc/chat/laneManagers';
import { registerDialogHandlers } from '../ipc/dialog';
import { createFileOps } from '../ipc/file';
import { backfillLandedSprintCloseOuts, createGitOps, finishCutOffWork } from '../ipc/git';
import { createGitPrerequisiteOps } from '../ipc/gitPrerequisite';
import { registerIdeaAttachmentHandlers } from '../ipc/ideaAttachments';
import { setupLogHandlers } from '../ipc/logs';
import { registerModelHandlers } from '../ipc/models';
import { registerProjectHandlers } from '../ipc/project';
import { registerProviderHandlers } from '../ipc/providers';
import { type AppServices, extendServices } from '../ipc/services';
import { registerSessionHandlers } from '../ipc/session';
import type { LandingDeps } from '../ipc/sessionGit/landing';
import { createSessionOps, type SessionOpsDeps } from '../ipc/sessionOps';
import { createStopSessionAgents, type StopSessionAgents } from '../ipc/sessions/sessionAgents';
import { registerTelemetryHandlers } from '../ipc/telemetry';
import { registerUIStateHandlers } from '../ipc/uiState';
import { registerUpdaterHandlers } from '../ipc/updater';
import { pushToPage } from '../pushToPage';
import { panelEventBus } from '../services/panelEventBus';
import { AGENT_LANES, isPtyLane } from '../services/panelLanes';
import { logsManager, scriptExecutionTracker } from '../services/panels/logPanel';
import {
  collectDiagnostics,
  readLogTail,
  resolveTelemetryCredentials,
  submitBugReport,
} from '../services/telemetry';
import { isPackaged } from '../shell';
import { appVersion } from '../utils/buildInfo';
import type { BootHooks } from './bootStep';
import { isExecuting } from './runComposition';

/**
 * Declaration merging adds these members to `AppServices` for the type checker only; nothing is
 * assigned by it. The optional ones may be absent, so code that reads them has to cope with
 * undefined.
 */
declare module '../ipc/services' {
  interface AppServices {
    stopSessionAgents: StopSessionAgents;
    /** Ends the live agent of a chat, by the run that its turns hang on. */
    killLiveSession: (chatRunId: string) => Promise<void>;
    /** Clears away what a run has shown and nobody has kept. */
    reapRunArtifacts?: LandingDeps['reapRunArtifacts'];
    getRunTokens?: SessionOpsDeps['getRunTokens'];
  }
}

/** Answers the named requests of the page. Runs once every service stands, and before there is a page. */
export function registerRequestHandlers(services: AppServices): BootHooks {
  const { messaging } = services.shell;
  // Set before the services go to `extendServices` and the registrations below, so that none of
  // them is built while this member is still missing.
  services.stopSessionAgents = createStopSessionAgents(services);
  // One object serves both the git operations and the work finished after the first paint, so both
  // go by the same time limit of 30 seconds and the same check for executing runs.
  const gitOpsDeps = extendServices(services, {
    panelEventBus,
    pushToPage,
    mainBranchTimeoutMs: 30_000,
    isRunExecuting: (runId: string) => isExecuting(services, runId),
  });
  services.rpcContext.sessionGitOps = createGitOps(gitOpsDeps);
  fillRpcContext(services);

  registerSessionHandlers(
    messaging,
    extendServices(services, {
      // Goes through the lanes that run in a pty and stops at the first whose manager has this
      // panel running. Managers are looked up on each call, and a lane without one counts as not
      // running.
      isTerminalRunning: (panelId: string) =>
        AGENT_LANES.some((lane) => isPtyLane(lane) && managerOfLane(services, lane)?.isPanelRunning(panelId)),
    }),
  );
  registerAppServices(services);
  registerProjectHandlers(
    messaging,
    extendServices(services, {
      logsManager,
      scriptExecutionTracker,
      // `void` drops whatever the prompter returns, so the project handlers go on without waiting
      // for the person's decision.
      askAboutTrust: (projectId: number) =>
        void services.permissionTrust.prompter.maybePromptForProject(projectId),
    }),
  );
  // Neither function runs here. The sprint close-outs belong to recovery, and the cut-off work
  // waits until the page has painted.
  return {
    recover: { landedSprints: () => backfillLandedSprintCloseOuts(services) },
    afterFirstPaint: () => finishCutOffWork(gitOpsDeps),
  };
}

/**
 * Fills the existing context object instead of replacing it, so whoever already holds a reference
 * sees the new members. `sessionGitOps` is set by the caller, because its dependencies are needed
 * there once more.
 */
function fillRpcContext(services: AppServices): void {
  const { rpcContext, logger } = services;
  rpcContext.sessionOps = createSessionOps(
    extendServices(services, {
      // The inner call reaches the imported function, since an object key opens no scope of its
      // own. The wrapper supplies the services, so the session operations can call it without
      // arguments.
      getBlockedRunIds: () => getBlockedRunIds(services),
    }),
  );
  rpcContext.workspaceFileOps = createFileOps(services);
  rpcContext.gitPrerequisiteOps = createGitPrerequisiteOps({ logger });
}

function registerAppServices(services: AppServices): void {
  const { shell, logger, configManager } = services;
  const { messaging, app, desktop } = shell;
  registerAppHandlers(messaging, { app, logger });
  registerUpdaterHandlers(messaging, services);
  registerDialogHandlers(messaging, extendServices(services, { desktop }));
  registerUIStateHandlers(messaging, services);
  registerTelemetryHandlers(messaging);
  setupLogHandlers(messaging);
  registerModelHandlers(messaging, services);
  registerProviderHandlers(messaging, services);
  registerIdeaAttachmentHandlers(messaging);
  registerArtifactHtmlHandlers(messaging, services);
  registerBugReportHandlers(
    messaging,
    extendServices(services, {
      submitBugReport,
      now: Date.now,
      // Tells only whether there is a DSN to send to, not which one. The credentials are resolved
      // anew on each call.
      hasAddress: () => resolveTelemetryCredentials().sentryDsn !== undefined,
      readLogTail: () => readLogTail(isPackaged()),
      // Gathered when a report asks for it, because the browser version has to be awaited. The
      // install id is therefore the one in the configuration at that moment.
      collectDiagnostics: async () =>
        collectDiagnostics({
          appVersion: appVersion(),
          shellVersion: (await app.getBrowser()).version,
          environment: resolveTelemetryCredentials().environment,
          installId: configManager.getConfig().telemetry.installId,
        }),
    }),
  );
}
