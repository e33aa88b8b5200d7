import {
  type AgentProvider,
  type AgentRuntime,
  DEFAULT_AGENT_PROVIDER,
  isWorkflowLaunchableRuntime,
  PROVIDER_DEFAULT_RUNTIME,
  providerForRuntime,
} from '../../../shared/agents';
import { type CliSubstrate, DEFAULT_SUBSTRATE } from '../../../shared/types/executionModel';
import type { PermissionMode } from '../../../shared/types/permissionMode';
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import type { Session } from '../../../shared/types/session';
import type { DatabaseService } from '../database';
import { updateSession } from '../database/repositories/sessions';
import { statement } from '../database/statement';
import { hostChat } from '../orchestrator/chatSentinelProvider';
import { announceRun } from '../orchestrator/runs/transitions';
import type { WorkflowRegistry } from '../orchestrator/workflowRegistry';
import { errorMessage } from '../utils/errorMessage';
import { type AgentLane, isPtyLane, resolvePanelLane } from './panelLanes';
import type { SessionManager } from './sessionManager';
import { generateQuickWorktreeBranchName } from './sessions/quickSessionNames';
import type { TaskQueue } from './taskQueue';

export interface QuickSessionServices {
  databaseService: DatabaseService;
  sessionManager: SessionManager;
  taskQueue: Pick<TaskQueue, 'createSessionAndWait'>;
  workflowRegistry: Pick<WorkflowRegistry, 'ensureQuickWorkflow' | 'createRun' | 'getRunById'>;
  /** Throws where this run of the program does not have the agent. */
  requireLane: (lane: AgentLane) => void;
  /** Takes back a session that nobody has used, with its worktree and its branch. */
  discardSession: (sessionId: string) => Promise<void>;
  logger: LoggerLike;
}

/** Who is to work in a session. Nobody in particular leaves it to the settings. */
export interface AgentWish {
  agentProvider?: AgentProvider;
  agentRuntime?: AgentRuntime;
}

export interface QuickSessionPlan extends AgentWish {
  projectId: number;
  /** The wanted name of worktree and branch; an invented one when absent or blank. */
  worktreeName?: string;
  /** What the session is called; as its worktree when absent. */
  displayName?: string;
  baseBranch?: string;
  inPlace?: boolean;
  agentModel?: string;
  substrate?: CliSubstrate;
  agentPermissionMode?: PermissionMode;
  effort?: 'ultracode';
  /** Refuses the session rather than giving it a terminal. */
  requireSdkSubstrate?: boolean;
}

export interface ProvisionedQuickSession {
  sessionId: string;
  /** The run that the turns of its chat hang on. */
  runId: string;
  worktreePath: string;
  name: string;
  substrate: CliSubstrate;
}

/**
 * Makes a session in which a person can talk with an agent, and lets it rest until they do. Rejects when it cannot
 * be, and then leaves nothing behind.
 */
export async function createQuickSessionCore(
  services: QuickSessionServices,
  plan: QuickSessionPlan,
): Promise<ProvisionedQuickSession> {
  const { taskQueue, databaseService, sessionManager, discardSession, logger } = services;
  const { worktreeName, displayName, projectId, baseBranch, inPlace, agentModel } = plan;
  const session = await taskQueue.createSessionAndWait({
    prompt: '',
    worktreeTemplate: worktreeName?.trim() || generateQuickWorktreeBranchName(),
    projectId,
    baseBranch,
    inPlace,
    agentProvider: plan.agentProvider,
    agentRuntime: plan.agentRuntime,
    agentModel,
  });
  try {
    const runId = hostQuickSession(services, session, plan);
    if (displayName) databaseService.updateSession(session.id, { name: displayName });
    const stored = databaseService.getSession(session.id);
    services.requireLane(resolvePanelLane(stored));
    databaseService.updateSession(session.id, { status: 'completed' });
    await sessionManager.markSessionAsViewed(session.id); // nobody has said anything yet; tells of everything above
    return {
      sessionId: session.id,
      runId,
      name: stored?.name ?? session.name,
      worktreePath: session.worktreePath,
      substrate: stored?.substrate ?? DEFAULT_SUBSTRATE,
    };
  } catch (error) {
    await discardSession(session.id).catch((cause: unknown) =>
      logger.warn(`[QuickSession] ${session.worktreePath} could not be removed again`, {
        error: errorMessage(cause),
      }),
    );
    throw error;
  }
}

const markQuick = statement<
  [provider: AgentProvider, effort: string | null, runId: string, sessionId: string]
>('UPDATE sessions SET is_quick = 1, agent_provider = ?, effort = ?, run_id = ? WHERE id = ?');

/** Creates the session's run, which settles what was left open, and writes the same into the session. */
function hostQuickSession(
  { databaseService, workflowRegistry }: QuickSessionServices,
  session: Session,
  plan: QuickSessionPlan,
): string {
  const db = databaseService.getDb();
  const { runId, move } = db.transaction(() => {
    const { runId, substrate } = workflowRegistry.createRun(
      workflowRegistry.ensureQuickWorkflow(plan.projectId),
      plan.substrate ?? claudeSubstrate(plan.agentRuntime),
      session.id,
      plan.agentPermissionMode,
      {
        ...runAgent(plan),
        ...(plan.agentModel && { requestedModel: plan.agentModel }),
        ...(plan.requireSdkSubstrate && { requireSdkSubstrate: true }),
      },
    );
    const provider = workflowRegistry.getRunById(runId)?.agent_provider ?? DEFAULT_AGENT_PROVIDER;
    const agent = requestedProvider(plan) === provider ? plan : { agentProvider: provider };
    stampQuickSessionRuntimeConfig(db, session.id, {
      resolvedSubstrate: substrate,
      sessionAgentRuntime: resolveNonClaudeSessionRuntime(agent),
      requestedAgentMode: plan.agentPermissionMode,
    });
    markQuick(db).run(provider, plan.effort ?? null, runId, session.id);
    return { runId, move: hostChat(db, { id: session.id, worktree_path: session.worktreePath }, runId) };
  })();
  announceRun(db, move);
  return runId;
}

function requestedProvider({ agentProvider, agentRuntime }: AgentWish): AgentProvider | undefined {
  return agentRuntime ? providerForRuntime(agentRuntime) : agentProvider;
}

/** Of Claude, a runtime also says whether there is a terminal. */
function claudeSubstrate(runtime: AgentRuntime | undefined): CliSubstrate | undefined {
  if (runtime === 'claude-sdk') return 'sdk';
  return runtime === 'claude-interactive' ? 'interactive' : undefined;
}

/** Not every terminal can carry a run. In place of one that cannot it gets the provider's structured runtime. */
function runAgent(plan: AgentWish): { requestedAgentProvider?: string; requestedAgentRuntime?: string } {
  const provider = requestedProvider(plan);
  if (!provider) return {};
  const { agentRuntime } = plan;
  const isRunnable = isWorkflowLaunchableRuntime(agentRuntime);
  return {
    requestedAgentProvider: provider,
    ...(isRunnable && { requestedAgentRuntime: agentRuntime }),
  };
}

/** Undefined for Claude, whose runtime follows from the session's substrate. */
export function resolveNonClaudeSessionRuntime({
  agentProvider,
  agentRuntime,
}: AgentWish): AgentRuntime | undefined {
  const runtime = agentRuntime ?? (agentProvider && PROVIDER_DEFAULT_RUNTIME[agentProvider]);
  return runtime && providerForRuntime(runtime) !== 'claude' ? runtime : undefined;
}

const stampRuntime = statement<[substrate: CliSubstrate, runtime: AgentRuntime, sessionId: string]>(
  'UPDATE sessions SET substrate = ?, agent_runtime = ? WHERE id = ?',
);

/** Writes down on what a session runs, as the creation of its run has settled it. */
export function stampQuickSessionRuntimeConfig(
  db: DatabaseLike,
  sessionId: string,
  config: {
    resolvedSubstrate: CliSubstrate;
    /** For agents other than Claude. */
    sessionAgentRuntime?: AgentRuntime;
    requestedAgentMode?: PermissionMode;
  },
): void {
  const { resolvedSubstrate, sessionAgentRuntime, requestedAgentMode } = config;
  const isTerminal = sessionAgentRuntime
    ? isPtyLane(sessionAgentRuntime)
    : resolvedSubstrate === 'interactive';
  const substrate = isTerminal ? 'interactive' : resolvedSubstrate;
  const runtime = sessionAgentRuntime ?? (isTerminal ? 'claude-interactive' : 'claude-sdk');
  stampRuntime(db).run(substrate, runtime, sessionId);
  if (requestedAgentMode) updateSession(db, sessionId, { agent_permission_mode: requestedAgentMode });
}
