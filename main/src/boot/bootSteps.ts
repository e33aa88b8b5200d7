/*
 * Holds the order in which the program starts and the loop that carries it out. The steps share
 * one services object: a step puts what it makes on it, and later steps read it there. A step may
 * also answer with hooks, which the loop gathers in a list owned by the caller. Recovery stands
 * near the end because it reads the hooks gathered until then. A failure in an essential slot ends
 * the start, while one in a feature slot can be logged and passed over.
 */
import { setupEventListeners } from '../events';
import type { AppServices } from '../ipc/services';
import { createAgentCatalogue } from './agentCatalogueComposition';
import { createAgentManagers } from './agentComposition';
import { openAgentSocket } from './agentToolsComposition';
import { createArtifacts } from './artifactComposition';
import { createBacklog } from './backlogComposition';
import { startBackups } from './backupComposition';
import { runBootRecovery } from './bootRecovery';
import type { BootHooks, BootSlot, BootStep } from './bootStep';
import { openChats } from './chatComposition';
import { composeCloudAccount } from './cloudComposition';
import { openDatabase } from './databaseComposition';
import { openDemoProject } from './demoComposition';
import { composeDesignMode } from './designModeComposition';
import { followDynamicWorkflows } from './dynamicWorkflowComposition';
import { createFeedback } from './feedbackComposition';
import { composeFleet } from './fleetComposition';
import { followWorktrees } from './gitComposition';
import { registerRequestHandlers } from './handlerComposition';
import { composeHosts } from './hostsComposition';
import { createInbox } from './inboxComposition';
import { composeMonitors } from './monitorComposition';
import { composePermissionTrust, honourProjectTrust } from './permissionTrustComposition';
import { composePersistentAgents } from './persistentAgentsComposition';
import { createPlatformServices } from './platformComposition';
import { createProviderServices } from './providerComposition';
import { wireRemoteSync } from './remoteSyncComposition';
import { composeRuns, createRunQueues } from './runComposition';
import { composeRunControl } from './runControlComposition';
import { connectRunRouters } from './runSetters';
import { restoreSessions } from './sessionComposition';
import { createSettingsAndLogger } from './settingsComposition';
import { settleEndedRuns } from './settlementComposition';
import { summarizeSessions } from './summaryComposition';
import { composeSystemView } from './systemViewComposition';
import { connectTelemetryAndSettings } from './telemetryComposition';
import { composeTrackerSync } from './trackerComposition';
import { composeWebViewer } from './webViewerComposition';
import { openMainWindow } from './windowComposition';
import { createWorkflows } from './workflowComposition';

/**
 * Steps run in the order of the arguments, so a later one may count on an earlier one of the same
 * slot: openDemoProject takes the `databaseService` that openDatabase has set just before it.
 */
const essential = (name: string, ...steps: BootStep[]): BootSlot => ({ name, steps, isEssential: true });
/**
 * When the start is forgiving, a failure costs only the step that threw. The loop goes on with the
 * next step of the same slot, not with the next slot.
 */
const feature = (name: string, ...steps: BootStep[]): BootSlot => ({ name, steps, isEssential: false });

/**
 * The start of the program, in order. A step uses directly only what the slots before it made. The process
 * itself, its data directory and its desktop stand before the first slot, see program.ts.
 */
export const BOOT_SLOTS: readonly BootSlot[] = [
  essential('settings and logger', createSettingsAndLogger),
  essential('database', openDatabase, openDemoProject, startBackups),
  essential('telemetry and provider access', connectTelemetryAndSettings, createPlatformServices),
  essential('panels and sessions', restoreSessions, followWorktrees),
  essential('run queues', createRunQueues),
  essential(
    'chokepoints',
    honourProjectTrust,
    createArtifacts,
    createFeedback,
    createInbox,
    createBacklog,
    createAgentCatalogue,
  ),
  essential('orchestrator socket', openAgentSocket),
  essential('agent managers', followDynamicWorkflows, createAgentManagers, createProviderServices),
  essential('workflow registry', createWorkflows, composePermissionTrust),
  feature('verification'),
  feature('runs', composeRuns, composeRunControl, settleEndedRuns),
  feature(
    'features',
    summarizeSessions,
    composeHosts,
    composeSystemView,
    composeFleet,
    composeDesignMode,
    composeWebViewer,
    composeCloudAccount,
    composePersistentAgents,
    wireRemoteSync,
    composeTrackerSync,
  ),
  feature('RPC setters', connectRunRouters, composeMonitors),
  essential('request handlers', registerRequestHandlers, openChats),
  essential('event forwarding', setupEventListeners),
  essential('boot recovery', recoverLastRun),
  essential('window', openMainWindow),
];

/**
 * BOOT_SLOTS names this function further up, which works because function declarations are
 * hoisted; a const arrow here would throw when the module loads. Only steps that have already run
 * can have a pass in `hooks`, so a step that answers with `recover` must stand above the recovery
 * slot. The promise is handed back, so the window waits for the end of recovery.
 */
function recoverLastRun({ logger }: AppServices, hooks: readonly BootHooks[]): Promise<void> {
  // Hooks without `recover` become an empty array, which flatMap drops. The steps for feedback and
  // design mode give one object each, so these two alone would make two entries, in the order in
  // which the steps ran.
  const passes = hooks.flatMap(({ recover }) => recover ?? []);
  return runBootRecovery(passes, logger);
}

/**
 * Runs the steps one after the other and collects their hooks in `hooks`, which later steps and the quit read.
 * `isForgiving` lets the program start without a feature that fails.
 */
export async function runBootSlots(
  slots: readonly BootSlot[],
  services: AppServices,
  hooks: BootHooks[],
  isForgiving: boolean,
): Promise<void> {
  for (const { name, steps, isEssential } of slots) {
    for (const step of steps) {
      try {
        // Awaited before the next step begins, so the order of the list holds for asynchronous
        // steps too. A promise that never settles stops the start here without an error, which is
        // how openDatabase ends it when the user chooses to quit.
        const answered = await step(services, hooks);
        // A step may answer nothing, as composeCloudAccount does when agents are not available.
        // The caller's own array is filled in place, so the hooks of the finished steps are still
        // there when a later step throws.
        if (answered) hooks.push(answered);
      } catch (error) {
        // `step.name` is the name of the function, as in `"runs" (composeRuns)`. An arrow written
        // straight into the list would have no name and leave the brackets empty.
        const place = `"${name}" (${step.name})`;
        // The throw leaves both loops, so no later step runs, and the first error stays readable
        // as `cause`.
        if (isEssential || !isForgiving) throw new Error(`The start failed at ${place}.`, { cause: error });
        services.logger.error(`[Main] ${place} is unavailable in this run`, { error: String(error) });
      }
    }
  }
}
