/*
 * Lets callers start or continue an agent chat with either positional arguments or one config
 * object, and turns both into the config that the base class works with. The base class does the
 * rest, while `extractAgentConfig` supplies the settings in the order that the chosen runtime
 * takes them. No state is kept here.
 */
import { RUNTIMES_OF } from '../../../../../shared/agents';
import type { AgentLane } from '../../panelLanes';
import {
  AbstractAIPanelManager,
  type AIPanelConfig,
  type HistoryItem,
  type PanelCliManager,
} from '../ai/AbstractAIPanelManager';
import { type LaneArgument, type LaneSettings, type LaunchPhase, laneArguments } from '../laneArguments';
import { isTurnRelay } from '../laneSeams';

export interface ClaudePanelConfig extends AIPanelConfig, LaneSettings {}

/** The agent chats of all sessions. They are all of the panel type "claude", whichever agent runs in them. */
export class ClaudePanelManager extends AbstractAIPanelManager<ClaudePanelConfig> {
  protected getAgentName(): string {
    return 'Claude';
  }

  /**
   * The result is positional, so it must match the runtime's parameters. On continuing, a terminal
   * takes permission mode, then model; the SDK takes model, fast mode, then effort.
   */
  protected extractAgentConfig(
    config: ClaudePanelConfig,
    manager: PanelCliManager,
    phase: LaunchPhase,
  ): LaneArgument[] {
    return laneArguments(laneOf(manager), phase, config);
  }

  override startPanel(config: ClaudePanelConfig): Promise<void>;
  override startPanel(
    panelId: string,
    worktreePath: string,
    prompt: string,
    permissionMode?: string,
  ): Promise<void>;
  /**
   * The defaults serve the positional form; a config object passes through untouched. A model can
   * be chosen at the start only through the object.
   */
  override startPanel(
    first: string | ClaudePanelConfig,
    worktreePath = '',
    prompt = '',
    permissionMode?: string,
  ): Promise<void> {
    if (typeof first !== 'string') return super.startPanel(first);
    return super.startPanel({ panelId: first, worktreePath, prompt, permissionMode });
  }

  override continuePanel(config: ClaudePanelConfig): Promise<void>;
  override continuePanel(
    panelId: string,
    worktreePath: string,
    prompt: string,
    conversationHistory: HistoryItem[],
    model?: string,
    fastMode?: boolean,
    reasoningEffort?: string,
  ): Promise<void>;
  override continuePanel(
    first: string | ClaudePanelConfig,
    worktreePath = '',
    prompt = '',
    conversationHistory: HistoryItem[] = [],
    model?: string,
    fastMode?: boolean,
    reasoningEffort?: string,
  ): Promise<void> {
    if (typeof first !== 'string') return super.continuePanel(first);
    const common = { panelId: first, worktreePath, prompt, conversationHistory };
    return super.continuePanel({ ...common, model, fastMode, reasoningEffort });
  }
}

/** Terminal agents are the ones that a turn is typed into. */
function laneOf(manager: PanelCliManager): AgentLane {
  // Decided anew for each call. A 'claude' runtime that has `relayUserTurn` gets the 'interactive'
  // lane, one without it 'sdk', so adding that method to a runtime also changes the order of its
  // arguments.
  return RUNTIMES_OF[manager.getAgentProvider()][isTurnRelay(manager) ? 'interactive' : 'sdk'];
}
