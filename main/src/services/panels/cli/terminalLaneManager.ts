import { isPermissionMode, type PermissionMode } from '../../../../../shared/types/permissionMode';
import { DEFAULT_PERMISSION_MODE } from '../../../../../shared/types/sessionDefaults';
import { errorMessage } from '../../../utils/errorMessage';
import { withLock } from '../../../utils/mutex';
import type { AgentLane } from '../../panelLanes';
import { agentInstructions } from '../agentInstructions';
import type { ClaudeSessionRegistry } from '../claude/agentSettings';
import { type LaneArgument, type LaneSettings, laneSettings } from '../laneArguments';
import type { TerminalManagerLike } from '../laneSeams';
import {
  AbstractCliManager,
  type CliAvailability,
  type CliSpawnOptions,
  type CliTurnEvent,
  type PtyHandle,
} from './AbstractCliManager';
import { ReplKeyboard } from './replKeyboard';
import { TerminalActivity } from './terminalActivity';

/** One agent in its terminal. */
interface Terminal {
  sessionId: string;
  runId: string;
  activity: TerminalActivity;
  keyboard?: ReplKeyboard;
  agent?: PtyHandle;
}

const [RED, PLAIN] = ['\x1b[31m', '\x1b[0m'];

/**
 * A lane whose agents are used on their own screen, one for each panel. The program starts them, types for its user,
 * and sees nothing but text: by that it tells when they work and when they ask something.
 */
export abstract class TerminalLaneManager
  extends AbstractCliManager<ClaudeSessionRegistry>
  implements TerminalManagerLike
{
  protected abstract readonly lane: AgentLane;
  private readonly terminals = new Map<string, Terminal>();

  /** Whether the agent names its window so while it waits for an answer. */
  protected isQuestion(_windowTitle: string): boolean {
    return false;
  }

  /** Resolves when the agent runs. */
  override async spawnCliProcess(options: CliSpawnOptions): Promise<void> {
    this.assertProviderEnabled(options);
    await this.inOrder(options.panelId, () => this.openTerminal(options));
  }

  private async openTerminal(options: CliSpawnOptions): Promise<void> {
    const { panelId, sessionId, runId = panelId, prompt } = options;
    const ids = { panelId, sessionId, runId };
    if (this.isPanelRunning(panelId)) {
      throw new Error(`${this.getCliToolName()} is already running for panel ${panelId}`);
    }
    const activity = new TerminalActivity((name) => {
      const { keyboard } = terminal;
      if (name === 'turn-start' || !keyboard || keyboard.hasListened) return this.tell(name, ids);
      // It rests before it was ever ready, so it asks something first, such as whom to trust.
      keyboard.isAsked = true;
      this.tell('terminal-question', { ...ids, isOpen: true });
    });
    const terminal: Terminal = { sessionId, runId, activity };
    this.terminals.set(panelId, terminal);
    if (prompt.trim()) activity.begin();
    try {
      await super.spawnCliProcess({ ...options, runId });
    } catch (error) {
      this.terminals.delete(panelId);
      const failure = `${RED}${this.getCliToolName()} failed to start: ${errorMessage(error)}${PLAIN}`;
      this.print(ids, `\r\n${failure}\r\n`);
      this.tell('exit', { panelId, sessionId, exitCode: 1, signal: null });
      throw error;
    }
  }

  private print(ids: CliTurnEvent, data: string): void {
    this.tell('pty-output', { ...ids, type: 'pty', data, timestamp: new Date() });
  }

  /** Nothing else of this lane is looked at than its terminal, so that says what to do. */
  override async handleCliNotAvailable(
    availability: CliAvailability,
    panelId: string,
    sessionId: string,
  ): Promise<void> {
    await super.handleCliNotAvailable(availability, panelId, sessionId);
    const advice = this.getCliNotAvailableMessage(availability.error ?? 'unknown error');
    const { runId = panelId } = this.terminals.get(panelId) ?? {};
    this.print({ panelId, sessionId, runId }, `${advice.replaceAll('\n', '\r\n')}\r\n`);
  }

  /** Starts and ends of a panel's terminal wait for each other, or an end could miss a terminal that opens. */
  private inOrder<Result>(panelId: string, work: () => Promise<Result>): Promise<Result> {
    return withLock(`agent-terminal-${panelId}`, work, Infinity);
  }

  override setupProcessHandlers(agent: PtyHandle, panelId: string, sessionId: string): void {
    const terminal = this.terminals.get(panelId);
    if (!terminal) throw new Error(`There is no terminal for panel ${panelId}`);
    const { activity, runId } = terminal;
    const ids = { panelId, sessionId, runId };
    const keyboard = new ReplKeyboard({
      write: (keys) => this.sendInput(panelId, keys),
      isQuestion: (title) => this.isQuestion(title),
      isLive: () => this.processes.get(panelId)?.process === agent,
      onFailure: (error) => {
        const tool = this.getCliToolName();
        this.log.warn(`[${tool}] deferred submit '\\r' failed for panel ${panelId}: ${errorMessage(error)}`);
      },
    });
    Object.assign(terminal, { agent, keyboard });
    agent.onData((data) => {
      const wasAsked = keyboard.isAsked;
      keyboard.noticeOutput(data);
      activity.noticeOutput();
      if (keyboard.isAsked !== wasAsked) {
        this.tell('terminal-question', { ...ids, isOpen: keyboard.isAsked });
      }
      this.print(ids, data);
    });
    agent.onExit(() => {
      activity.stop();
      if (this.terminals.get(panelId) === terminal) this.terminals.delete(panelId);
    });
    super.setupProcessHandlers(agent, panelId, sessionId);
  }

  /** Keystrokes, as they are. */
  override sendInput(panelId: string, input: string): void {
    super.sendInput(panelId, input);
    this.terminals.get(panelId)?.activity.noticeInput(input);
  }

  /** A message from outside the terminal. It waits until the agent has asked nothing else. */
  relayUserTurn(panelId: string, text: string): void {
    const keyboard = this.terminals.get(panelId)?.keyboard;
    if (!keyboard) throw new Error(`No ${this.getCliToolName()} process found for panel ${panelId}`);
    keyboard.submit(text);
  }

  resizePanel(panelId: string, cols: number, rows: number): void {
    this.terminals.get(panelId)?.agent?.resize(cols, rows);
  }

  override hasTurnInFlightForSession(sessionId: string): boolean {
    return [...this.terminals.values()].some(
      (terminal) => terminal.sessionId === sessionId && terminal.activity.isAtWork,
    );
  }

  /** The runs whose agents have asked their user something and wait for the answer. */
  getAwaitingInputRunIds(): Set<string> {
    const asking = [...this.terminals.values()].filter(({ keyboard }) => keyboard?.isAsked);
    return new Set(asking.map(({ runId }) => runId));
  }

  override async killProcess(panelId: string): Promise<void> {
    await this.inOrder(panelId, () => super.killProcess(panelId));
  }

  /** Those as well that open at this moment. */
  override async killAllProcesses(): Promise<void> {
    await Promise.all([...this.terminals.keys()].map((panelId) => this.killProcess(panelId)));
  }

  async startPanel(
    panelId: string,
    sessionId: string,
    worktreePath: string,
    prompt: string,
    ...given: LaneArgument[]
  ): Promise<void> {
    const place = { panelId, sessionId, worktreePath, prompt };
    await this.openChat(place, laneSettings(this.lane, 'start', given));
  }

  /** Goes on with the conversation, where the agent can. It knows that by itself, so nothing is told again. */
  async continuePanel(
    panelId: string,
    sessionId: string,
    worktreePath: string,
    prompt: string,
    _conversationHistory: unknown[],
    ...given: LaneArgument[]
  ): Promise<void> {
    await this.killProcess(panelId);
    const place = { panelId, sessionId, worktreePath, prompt, isContinue: true };
    await this.openChat(place, laneSettings(this.lane, 'continue', given));
  }

  async restartPanelWithHistory(
    panelId: string,
    sessionId: string,
    worktreePath: string,
    initialPrompt: string,
    _conversationHistory: unknown[],
  ): Promise<void> {
    await this.killProcess(panelId);
    const permissionMode = this.sessionManager.getDbSession(sessionId)?.permission_mode ?? undefined;
    await this.openChat({ panelId, sessionId, worktreePath, prompt: initialPrompt }, { permissionMode });
  }

  async stopPanel(panelId: string): Promise<void> {
    await this.killProcess(panelId);
  }

  private async openChat(
    place: CliSpawnOptions,
    { permissionMode, model, reasoningEffort, runId }: LaneSettings,
  ): Promise<void> {
    const agentPermissionMode = this.resolveSessionAgentPermissionMode(place.sessionId, permissionMode);
    const chosen = { permissionMode, agentPermissionMode, model, reasoningEffort, runId };
    await this.spawnCliProcess({ ...place, ...chosen });
  }

  protected modeOf(options: CliSpawnOptions): PermissionMode {
    const { agentPermissionMode, sessionId, permissionMode } = options;
    return agentPermissionMode ?? this.resolveSessionAgentPermissionMode(sessionId, permissionMode);
  }

  resolveSessionAgentPermissionMode(sessionId: string, legacyMode?: string | null): PermissionMode {
    if (legacyMode === 'ignore') return 'dontAsk';
    const mode = this.sessionManager.getDbSession(sessionId)?.agent_permission_mode;
    if (isPermissionMode(mode)) return mode;
    return this.configManager?.getDefaultAgentPermissionMode() ?? DEFAULT_PERMISSION_MODE;
  }

  /** What the user wants every agent to know. */
  protected instructionsFor({ sessionId, systemPromptAppend }: CliSpawnOptions): string | undefined {
    const { sessionManager: sessions, configManager: config } = this;
    return agentInstructions({ sessions, config }, sessionId, systemPromptAppend);
  }
}
