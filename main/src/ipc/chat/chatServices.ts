import {
  AGENT_PROVIDER_LABELS,
  type EffortLevel,
  normalizeAgentModelSelection,
  normalizeEffortSelection,
  providerForRuntime,
} from '../../../../shared/agents';
import type { ToolPanel } from '../../../../shared/types/panels';
import type { LoggerLike } from '../../../../shared/types/seams';
import { QUICK_RUN_TYPE_KEY } from '../../../../shared/types/sessionDefaults';
import type { DatabaseService, DbSession } from '../../database';
import type { OmpSessionManager } from '../../orchestrator/omp';
import type { SessionSummaryScheduler } from '../../orchestrator/sessionSummary';
import { requireWorktree } from '../../orchestrator/sessions/requireWorktree';
import type { ConfigManager } from '../../services/configManager';
import { type AgentLane, isPtyLane, resolvePanelLane } from '../../services/panelLanes';
import type { PanelManager } from '../../services/panelManager';
import type { AbstractCliManager } from '../../services/panels/cli/AbstractCliManager';
import type { SessionManager } from '../../services/sessionManager';
import type { SubstrateDispatchFacade } from '../../services/substrateDispatchFacade';
import { type LaneManagers, managerOfLane } from './laneManagers';

/** What it takes to hand a message to the agent of a chat. */
export interface ChatServices extends LaneManagers {
  databaseService: DatabaseService;
  sessionManager: SessionManager;
  panelManager: PanelManager;
  configManager: Pick<
    ConfigManager,
    'getDefaultLaunchModel' | 'getDefaultAgentPermissionMode' | 'isDemoMode'
  >;
  dispatchFacade: Pick<SubstrateDispatchFacade, 'registerPtyPanel' | 'hasTurnInFlightForSession'>;
  sessionSummaryScheduler?: Pick<SessionSummaryScheduler, 'noteTurnStart'>;
  /** Absent in a start without OMP's fleet. */
  fleetWorkers?: OmpSessionManager;
  /** Answers the run on which the next turn of a session's chat hangs. */
  chatSentinelProvider: (sessionId: string) => string;
  logger: LoggerLike;
}

export function laneOfPanel(
  { sessionManager }: Pick<ChatServices, 'sessionManager'>,
  panel: Pick<ToolPanel, 'sessionId' | 'substrate'>,
): AgentLane {
  return resolvePanelLane(sessionManager.getDbSession(panel.sessionId), panel);
}

export interface ChatAtWork {
  panel: ToolPanel;
  session: DbSession;
}

/** A chat whose agent is about to work. */
export function requireChat(
  {
    panelManager,
    sessionManager,
    databaseService,
  }: Pick<ChatServices, 'panelManager' | 'sessionManager' | 'databaseService'>,
  panelId: string,
): ChatAtWork {
  const panel = panelManager.getPanel(panelId);
  const session = panel && sessionManager.getDbSession(panel.sessionId);
  if (!panel || !session) throw new Error(`Panel ${panelId} not found`);
  requireWorktree(databaseService.getDb(), session.id);
  return { panel, session };
}

export function requireManager(services: LaneManagers, lane: AgentLane): AbstractCliManager {
  const manager = managerOfLane(services, lane);
  if (manager) return manager;
  const label = AGENT_PROVIDER_LABELS[providerForRuntime(lane)];
  const agent = isPtyLane(lane) ? `The terminal of ${label}` : label;
  throw new Error(`${agent} cannot be used in Halvoran yet.`);
}

/** What a turn runs with. */
export interface TurnSettings {
  /** Absent leaves the choice to the agent tool. */
  model?: string;
  fastMode: boolean;
  reasoningEffort?: EffortLevel;
}

/** What the user has set for the chat. `chosen` counts for this turn only. */
export function readTurnSettings(
  services: Pick<ChatServices, 'databaseService' | 'sessionManager' | 'configManager'>,
  panel: ToolPanel,
  chosen: { model?: string; fastMode?: boolean } = {},
): TurnSettings {
  const stored = services.databaseService.getPanelSettings(panel.id);
  const provider = providerForRuntime(laneOfPanel(services, panel));
  const model = chosen.model || selectedModel(services, panel);
  return {
    model: model === AUTO ? undefined : model,
    fastMode: chosen.fastMode ?? stored['fastMode'] === true,
    reasoningEffort: normalizeEffortSelection(provider, stored['reasoningEffort']),
  };
}

const AUTO = 'auto';

/**
 * The model that the chat's picker shows and its next turn runs on: the chat's own, the session's, or the user's
 * default for quick sessions. A choice that belongs to another provider counts as none.
 */
export function selectedModel(
  services: Pick<ChatServices, 'databaseService' | 'sessionManager' | 'configManager'>,
  panel: Pick<ToolPanel, 'id' | 'sessionId' | 'substrate'>,
): string {
  const { databaseService, sessionManager, configManager } = services;
  const provider = providerForRuntime(laneOfPanel(services, panel));
  const choices = [
    databaseService.getPanelSettings(panel.id)['model'],
    sessionManager.getDbSession(panel.sessionId)?.agent_model,
    configManager.getDefaultLaunchModel(QUICK_RUN_TYPE_KEY),
  ];
  for (const choice of choices) {
    const model = typeof choice === 'string' && normalizeAgentModelSelection(provider, choice);
    if (model) return model;
  }
  return AUTO;
}
