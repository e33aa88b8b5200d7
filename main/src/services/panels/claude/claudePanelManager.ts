import {
  AbstractAIPanelManager,
  type AIPanelConfig,
  type HistoryItem,
  type LaunchPhase,
  type PanelCliManager,
} from '../ai/AbstractAIPanelManager';

export interface ClaudePanelConfig extends AIPanelConfig {
  /** The session's older mode, "approve" or "ignore". */
  permissionMode?: string;
  model?: string;
  fastMode?: boolean;
  reasoningEffort?: string;
}

type AgentSetting = 'permissionMode' | 'model' | 'fastMode' | 'reasoningEffort';

/**
 * The settings that each runtime takes after the common arguments, in its order. A follow-up on the structured
 * lanes reads the permission mode from the session, so its first place belongs to the model.
 */
const SETTING_ORDER: Record<'structured' | 'other', Record<LaunchPhase, readonly AgentSetting[]>> = {
  structured: {
    start: ['permissionMode', 'model', 'fastMode', 'reasoningEffort'],
    continue: ['model', 'fastMode', 'reasoningEffort'],
  },
  other: {
    start: ['permissionMode', 'model'],
    continue: ['permissionMode', 'model'],
  },
};

/** The agent chats of all sessions. They are all of the panel type "claude", whichever agent runs in them. */
export class ClaudePanelManager extends AbstractAIPanelManager<ClaudePanelConfig> {
  protected getAgentName(): string {
    return 'Claude';
  }

  protected extractAgentConfig(
    config: ClaudePanelConfig,
    manager: PanelCliManager,
    phase: LaunchPhase,
  ): unknown[] {
    return SETTING_ORDER[familyOf(manager)][phase].map((setting) => config[setting]);
  }

  override startPanel(config: ClaudePanelConfig): Promise<void>;
  override startPanel(
    panelId: string,
    worktreePath: string,
    prompt: string,
    permissionMode?: string,
  ): Promise<void>;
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
function familyOf(manager: PanelCliManager): keyof typeof SETTING_ORDER {
  const isStructured = !('relayUserTurn' in manager);
  const provider = manager.getAgentProvider();
  return isStructured && (provider === 'claude' || provider === 'codex') ? 'structured' : 'other';
}
