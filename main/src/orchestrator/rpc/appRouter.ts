/*
 * Joins the separately written routers into one tRPC router, so that a single value carries the
 * whole call surface. Each router hangs under a key of the inner `halvoran` router, and that key,
 * not the name of the import, becomes the middle part of the path: `reviewItems:
 * reviewItemsRouter` puts its procedures at `halvoran.reviewItems.<procedure>`. Renaming a key
 * therefore breaks the callers that use it, while renaming an import does not. A router that is
 * imported but given no key can't be reached through this one. What a procedure works with comes
 * in through the `RpcContext` of its call, not from here.
 */
import { router } from './procedures';
import { agentsRouter } from './routers/agents';
import { agentThreadRouter } from './routers/agentThread';
import { approvalsRouter } from './routers/approvals';
import { artifactsRouter } from './routers/artifacts';
import { backupsRouter } from './routers/backups';
import { claudeAuthRouter } from './routers/claudeAuth';
import { cloudRouter } from './routers/cloud';
import { configRouter } from './routers/config';
import { designRouter } from './routers/design';
import { dynamicWorkflowsRouter } from './routers/dynamicWorkflows';
import { eventsRouter } from './routers/events';
import { feedbackRouter } from './routers/feedback';
import { filesRouter } from './routers/files';
import { gitPrerequisiteRouter } from './routers/gitPrerequisite';
import { gitStatusRouter } from './routers/gitStatus';
import { healthRouter } from './routers/health';
import { hostsRouter } from './routers/hosts';
import { ideaComponentsRouter } from './routers/ideaComponents';
import { insightsRouter } from './routers/insights';
import { mcpsRouter } from './routers/mcps';
import { modelAvailabilityRouter } from './routers/modelAvailability';
import { monitorRouter } from './routers/monitor';
import { monitorReapRouter } from './routers/monitorReap';
import { ompRouter } from './routers/omp';
import { ompCommandRouter } from './routers/ompCommand';
import { persistentAgentsRouter } from './routers/persistentAgents';
import { pluginsRouter } from './routers/plugins';
import { providerUsageRouter } from './routers/providerUsage';
import { questionsRouter } from './routers/questions';
import { remoteSyncRouter } from './routers/remoteSync';
import { reviewItemsRouter } from './routers/reviewItems';
import { runsRouter } from './routers/runs';
import { sessionGitRouter } from './routers/sessionGit';
import { sessionsRouter } from './routers/sessions';
import { shellsRouter } from './routers/shells';
import { substratesRouter } from './routers/substrates';
import { systemRouter } from './routers/system';
import { tasksRouter } from './routers/tasks';
import { trackerRouter } from './routers/tracker';
import { variantsRouter } from './routers/variants';
import { webViewerRouter } from './routers/webViewer';
import { workflowsRouter } from './routers/workflows';
import { workspaceFilesRouter } from './routers/workspaceFiles';
import { worktreeMonitorRouter } from './routers/worktreeMonitor';

/** Everything the page can call beyond the named request channels: `halvoran.<router>.<procedure>`. */
export const appRouter = router({
  halvoran: router({
    agents: agentsRouter,
    agentThread: agentThreadRouter,
    approvals: approvalsRouter,
    artifacts: artifactsRouter,
    backups: backupsRouter,
    claudeAuth: claudeAuthRouter,
    cloud: cloudRouter,
    config: configRouter,
    dynamicWorkflows: dynamicWorkflowsRouter,
    events: eventsRouter,
    design: designRouter,
    feedback: feedbackRouter,
    files: filesRouter,
    gitPrerequisite: gitPrerequisiteRouter,
    gitStatus: gitStatusRouter,
    health: healthRouter,
    hosts: hostsRouter,
    ideaComponents: ideaComponentsRouter,
    insights: insightsRouter,
    mcps: mcpsRouter,
    modelAvailability: modelAvailabilityRouter,
    monitor: monitorRouter,
    monitorReap: monitorReapRouter,
    persistentAgents: persistentAgentsRouter,
    omp: ompRouter,
    ompCommand: ompCommandRouter,
    plugins: pluginsRouter,
    providerUsage: providerUsageRouter,
    questions: questionsRouter,
    remoteSync: remoteSyncRouter,
    reviewItems: reviewItemsRouter,
    runs: runsRouter,
    sessionGit: sessionGitRouter,
    sessions: sessionsRouter,
    shells: shellsRouter,
    substrates: substratesRouter,
    system: systemRouter,
    tasks: tasksRouter,
    tracker: trackerRouter,
    variants: variantsRouter,
    webViewer: webViewerRouter,
    workflows: workflowsRouter,
    workspaceFiles: workspaceFilesRouter,
    worktreeMonitor: worktreeMonitorRouter,
  }),
});

/**
 * Taken from the value, so a router added above, or a changed input or answer, shows up here
 * without a second list to maintain. Code that needs it can use `import type`, which is erased
 * when compiled, and so gets checked calls without loading the routers and all they import. The
 * keys and the nesting are part of the type: a client typed with it finds runs under
 * `halvoran.runs`, and after that key is renamed the old path fails the type check instead of
 * failing at run time.
 */
export type AppRouter = typeof appRouter;
