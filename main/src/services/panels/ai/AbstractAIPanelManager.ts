import { randomUUID } from 'node:crypto';
import type { LoggerLike } from '../../../../../shared/types/seams';
import type { ConfigManager } from '../../configManager';
import { panelEventBus } from '../../panelEventBus';
import type { AbstractCliManager } from '../cli/AbstractCliManager';
import type { LaneArgument, LaunchPhase } from '../laneArguments';
import { untilAccepted } from './turnAcceptance';

/** The part of a runtime manager that a chat panel needs. */
export type PanelCliManager = Pick<
  AbstractCliManager,
  | 'startPanel'
  | 'continuePanel'
  | 'stopPanel'
  | 'sendInput'
  | 'isPanelRunning'
  | 'getAgentProvider'
  | 'prependListener'
  | 'off'
>;

/** How a turn is launched. The agent's own settings come with the subclass. */
export interface AIPanelConfig {
  panelId: string;
  /** Counts for a start only; a follow-up runs under the session that the panel was registered with. */
  sessionId?: string;
  worktreePath: string;
  prompt: string;
  /** Earlier messages of the panel; for a follow-up only. */
  conversationHistory?: HistoryItem[];
}

export interface HistoryItem {
  id?: number | string;
  session_id?: string;
  message_type: string;
  content: string;
  timestamp?: string;
}

export interface PanelMapping<Config> {
  panelId: string;
  sessionId: string;
  resumeId: string;
  /** The last launch; undefined after a restart of the program. */
  config?: Partial<Config>;
}

export interface AIPanelState<Config> {
  /** Whether the panel's agent runs now. */
  isInitialized: boolean;
  resumeId: string;
  lastActivityTime: string;
  config?: Partial<Config>;
}

export interface InitialPanelState<Config> {
  resumeId?: string;
  config?: Partial<Config>;
}

/**
 * Knows which session each chat panel belongs to and which runtime runs it, and hands its turns on. It holds
 * no process, and stopping or unregistering are two different things.
 */
export abstract class AbstractAIPanelManager<Config extends AIPanelConfig = AIPanelConfig> {
  readonly panelMappings = new Map<string, PanelMapping<Config>>();
  readonly resumeIdToPanel = new Map<string, string>();

  /** `findCliManager` answers the runtime of a panel's own lane; nothing means `cliManager`. */
  constructor(
    protected readonly cliManager: PanelCliManager,
    protected readonly sessionManager: unknown,
    protected readonly logger?: LoggerLike,
    protected readonly configManager?: ConfigManager,
    protected readonly additionalCliManagers: readonly PanelCliManager[] = [],
    private readonly findCliManager: (panelId: string) => PanelCliManager | null | undefined = () => null,
  ) {}

  /** Stands before "PanelManager" in every log line. */
  protected abstract getAgentName(): string;

  /** The arguments that `manager` takes after the common ones. Their order differs by runtime and phase. */
  protected abstract extractAgentConfig(
    config: Config,
    manager: PanelCliManager,
    phase: LaunchPhase,
  ): LaneArgument[];

  /** Registering again replaces the earlier record. */
  registerPanel(
    panelId: string,
    sessionId: string,
    initialState?: InitialPanelState<Config> | null,
    _isUserInitiated = true,
  ): void {
    this.forget(panelId);
    const resumeId = initialState?.resumeId || randomUUID();
    this.panelMappings.set(panelId, { panelId, sessionId, resumeId, config: initialState?.config });
    this.resumeIdToPanel.set(resumeId, panelId);
    this.subscribeToGitEvents(panelId, sessionId);
    this.logger?.info(`${this.tag} Registered panel ${panelId} for session ${sessionId}`);
  }

  unregisterPanel(panelId: string): void {
    if (!this.panelMappings.has(panelId)) return;
    this.forget(panelId);
    this.logger?.info(`${this.tag} Unregistered panel ${panelId}`);
  }

  /** Resolves once the agent has the turn, like `continuePanel`; the manager's events tell how it goes. */
  async startPanel(config: Config): Promise<void> {
    const panel = this.registered(config.panelId);
    panel.config = config;
    const sessionId = config.sessionId || panel.sessionId;
    this.logger?.info(`${this.tag} Starting panel ${panel.panelId} (session: ${sessionId})`);
    const manager = this.getCliManager(panel.panelId);
    const agentArguments = this.extractAgentConfig(config, manager, 'start');
    const { worktreePath, prompt } = config;
    return this.untilAccepted(panel.panelId, manager, () =>
      manager.startPanel(panel.panelId, sessionId, worktreePath, prompt, ...agentArguments),
    );
  }

  async continuePanel(config: Config): Promise<void> {
    const panel = this.registered(config.panelId);
    const { panelId, sessionId } = panel;
    const merged = { ...panel.config, ...config };
    panel.config = merged;
    this.logger?.info(`${this.tag} Continuing panel ${panelId} (session: ${sessionId})`);
    const manager = this.getCliManager(panelId);
    const history = toStoredMessages(config.conversationHistory ?? [], sessionId);
    const agentArguments = this.extractAgentConfig(merged, manager, 'continue');
    const { worktreePath, prompt } = config;
    return this.untilAccepted(panelId, manager, () =>
      manager.continuePanel(panelId, sessionId, worktreePath, prompt, history, ...agentArguments),
    );
  }

  async stopPanel(panelId: string): Promise<void> {
    this.registered(panelId);
    this.logger?.info(`${this.tag} Stopping panel ${panelId}`);
    return this.getCliManager(panelId).stopPanel(panelId);
  }

  /** Keystrokes for a terminal agent. */
  sendInputToPanel(panelId: string, input: string): void {
    this.registered(panelId);
    this.logger?.debug(`${this.tag} Sending input to panel ${panelId}`);
    this.getCliManager(panelId).sendInput(panelId, input);
  }

  getPanelState(panelId: string): AIPanelState<Config> | undefined {
    const panel = this.panelMappings.get(panelId);
    if (!panel) return undefined;
    return {
      isInitialized: this.isPanelRunning(panelId),
      resumeId: panel.resumeId,
      lastActivityTime: new Date().toISOString(),
      config: panel.config,
    };
  }

  isPanelRunning(panelId: string): boolean {
    return this.getCliManager(panelId).isPanelRunning(panelId);
  }

  protected getCliManager(panelId: string): PanelCliManager {
    return this.findCliManager(panelId) ?? this.cliManager;
  }

  private untilAccepted(
    panelId: string,
    manager: PanelCliManager,
    launch: () => Promise<void>,
  ): Promise<void> {
    return untilAccepted(manager, panelId, launch, {
      onLateFailure: (error) =>
        this.logger?.warn(`${this.tag} A turn of ${panelId} failed`, { error: String(error) }),
    });
  }

  private get tag(): string {
    return `[${this.getAgentName()}PanelManager]`;
  }

  private registered(panelId: string): PanelMapping<Config> {
    const panel = this.panelMappings.get(panelId);
    if (!panel) throw new Error(`Panel ${panelId} not registered`);
    return panel;
  }

  private forget(panelId: string): void {
    const panel = this.panelMappings.get(panelId);
    if (!panel) return;
    this.resumeIdToPanel.delete(panel.resumeId);
    this.panelMappings.delete(panelId);
    panelEventBus.unsubscribePanel(panelId);
  }

  private subscribeToGitEvents(panelId: string, sessionId: string): void {
    panelEventBus.subscribePanel(panelId, ({ type, source }) => {
      if (source.panelType !== 'git' || source.sessionId !== sessionId) return;
      this.logger?.debug(`${this.tag} Panel ${panelId} was told of ${type}`);
    });
  }
}

/** Fills in what the page leaves out of a panel's messages. */
function toStoredMessages(history: readonly HistoryItem[], sessionId: string): Required<HistoryItem>[] {
  return history.map(({ id, session_id, message_type, content, timestamp }, index) => ({
    id: id ?? index + 1,
    session_id: session_id ?? sessionId,
    message_type,
    content,
    timestamp: timestamp ?? new Date().toISOString(),
  }));
}
