import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import type { PermissionMode } from '../../../../../shared/types/permissionMode';
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { readInstalledPluginIds } from '../../../orchestrator/integrations/claudePlugins';
import type { TerminalNotice } from '../../../orchestrator/mcpServer';
import { errorMessage } from '../../../utils/errorMessage';
import { withLock } from '../../../utils/mutex';
import { findExecutableInPath } from '../../../utils/shellPath';
import type { Environment } from '../../../utils/spawnMarker';
import type { ConfigManager } from '../../configManager';
import { AbstractCliManager, type CliAvailability, type PtyHandle, probeCliVersion } from '../cli';
import { exitCodeOf } from '../cli/ptyProcess';
import { ReplKeyboard } from '../cli/replKeyboard';
import { TerminalActivity } from '../cli/terminalActivity';
import type { LaneStart } from '../laneArguments';
import { AgentSettings, type ClaudeSessionRegistry } from './agentSettings';
import { type ClaudeCollaborators, noCollaborators } from './claudeCollaborators';
import { RunResources } from './runResources';
import { identifySpawn } from './spawnIdentity';
import {
  type InteractiveRun,
  openInteractiveRun,
  type TerminalSpawnOptions,
} from './terminal/interactiveRun';
import { ReplTurns } from './terminal/replTurns';
import { TerminalComposer } from './terminal/terminalComposer';
import {
  DISCOVERY_TIMEOUT_MS,
  TerminalConversations,
  type TranscriptCallbacks,
} from './terminal/terminalConversations';
import type { TranscriptSource } from './transcript/transcriptSource';
import { TranscriptTailSource } from './transcript/transcriptTailSource';

/** Ctrl-D, with which one leaves a terminal program. */
export const EOF_BYTE = '\x04';
/** After an agent's exit, until its last words have been read. */
export const SETTLE_MS = 300;
/** Until a message is typed although the agent, whose user may have forbidden it, has not named its window. */
const LATEST_TYPING_MS = { start: 10_000, answer: 5 * 60_000 };

/** Among the open questions: what the agent asks before it takes any message, such as whether to trust the folder. */
const FIRST_QUESTION = 'first';

const LABEL = '[InteractiveClaudeManager]';

/**
 * Runs Claude Code in its own terminal, one for each panel, into which both the user and the program type. The
 * terminal lives on between turns.
 *
 * `spawnCliProcess` opens a terminal and resolves when the agent leaves it. What the agent says is read from its own
 * notes (terminalConversations.ts); what its hooks tell arrives at the `notify…` methods. Both decide when it is busy
 * (replTurns.ts).
 */
export class InteractiveClaudeManager
  extends AbstractCliManager<ClaudeSessionRegistry>
  implements LaneStart<'claude-interactive'>
{
  readonly interactiveRuns = new Map<string, InteractiveRun>();
  resolvedExecutablePath = '';

  private readonly collaborators: ClaudeCollaborators;
  private readonly settings: AgentSettings;
  private readonly composer: TerminalComposer;
  private readonly resources: RunResources;
  private readonly turns: ReplTurns;
  private readonly conversations: TerminalConversations;

  constructor(
    sessionManager: ClaudeSessionRegistry,
    logger: LoggerLike | undefined,
    configManager: ConfigManager | undefined,
    db: DatabaseLike,
    given: Partial<ClaudeCollaborators> = {},
  ) {
    super(sessionManager, logger, configManager);
    if (!db) {
      throw new TypeError(
        `${LABEL} db argument is required; RawEventsSink cannot operate without a database handle.`,
      );
    }
    const collaborators = { ...noCollaborators, ...given };
    const common = { db, logger: this.log, collaborators, sessions: sessionManager };
    this.collaborators = collaborators;
    this.settings = new AgentSettings({ ...common, config: configManager });
    this.composer = new TerminalComposer({
      ...common,
      settings: this.settings,
      installedPluginIds: () => this.getInstalledPluginIds(),
    });
    this.resources = new RunResources(db, collaborators, this.log);
    this.turns = new ReplTurns({
      db,
      tell: (name, event) => this.tell(name, event),
      expectConversation: (panelId) => this.conversations.expect(panelId),
      isPersistent: (run) => this.isPersistent(run),
      sendAway: (panelId) => this.writeExitToRepl(panelId),
    });
    this.conversations = new TerminalConversations({
      ...common,
      resources: this.resources,
      createSource: (worktreePath, callbacks) => this.createTranscriptSource(worktreePath, callbacks),
      onEvent: (run, event) => {
        if (run.keyboard) run.keyboard.hasListened = true; // one that names no window shows it only so
        this.closeFirstQuestion(run);
        const { panelId, sessionId } = run;
        this.tell('output', { panelId, sessionId, type: 'json', data: event, timestamp: new Date() });
        this.turns.read(run, event);
      },
      onTurnEnd: (run) => {
        if (!run.hasTurnEndHook) this.turns.end(run);
      },
    });
  }

  get turnInFlightPanelIds(): Set<string> {
    return this.turns.inFlightPanelIds;
  }
  get tailSources(): Map<string, TranscriptSource> {
    return this.conversations.tailSources;
  }

  setOrchSocketPath(socketPath: string): void {
    this.composer.orchSocketPath = socketPath;
  }

  /** Opens a terminal, with a first turn if there is a prompt. Resolves when the agent has left. */
  override async spawnCliProcess(options: TerminalSpawnOptions): Promise<void> {
    this.assertProviderEnabled(options);
    const run = await this.inOrder(options.panelId, () => this.openTerminal(options));
    await run.completion;
  }

  private async openTerminal(options: TerminalSpawnOptions): Promise<InteractiveRun> {
    const { panelId, prompt, resumeSessionId } = options;
    if (this.isPanelRunning(panelId)) {
      throw new Error(`${this.getCliToolName()} is already running for panel ${panelId}`);
    }
    await this.cleanupCliResources(panelId); // an agent that has just left may still be read
    const { sessionManager: sessions, collaborators } = this;
    const run = openInteractiveRun(identifySpawn(options, { sessions, collaborators }), {
      conversation: { id: resumeSessionId ?? this.mintSessionUuid(), isResumed: !!resumeSessionId },
      dispatch: this.configManager?.getFanOutDispatch(),
    });
    this.interactiveRuns.set(panelId, run);
    try {
      this.resources.register(run);
      await super.spawnCliProcess(options);
      if (prompt) this.turns.submitPrompt(run);
      await this.conversations.follow(run, prompt !== '');
      return run;
    } catch (error) {
      run.isStopped = true;
      await super.killProcess(panelId);
      await this.teardownRun(run);
      throw error;
    }
  }

  /** Starts and ends of a panel's terminal wait for each other, or an end could miss a terminal that opens. */
  private inOrder<Result>(panelId: string, work: () => Promise<Result>): Promise<Result> {
    return withLock(`claude-terminal-${panelId}`, work, Infinity);
  }

  override async initializeCliEnvironment({ panelId }: TerminalSpawnOptions): Promise<Environment> {
    const run = this.runOf(panelId);
    await this.composer.writeFiles(run);
    run.hasBundle = true;
    await this.resources.takeBundle(run, run.dispatch);
    return {};
  }

  override buildCommandArgs(options: TerminalSpawnOptions): Promise<string[]> {
    return this.composer.commandArgs(options, this.runOf(options.panelId));
  }

  override getCliEnvironment({ panelId }: TerminalSpawnOptions): Promise<Environment> {
    return this.composer.environment(this.runOf(panelId));
  }

  override setupProcessHandlers(agent: PtyHandle, panelId: string, sessionId: string): void {
    const run = this.runOf(panelId);
    const { runId } = run;
    const keyboard = new ReplKeyboard({
      write: (keys) => this.sendInput(panelId, keys),
      latestMs: LATEST_TYPING_MS,
      isLive: () => this.processes.get(panelId)?.process === agent,
      onFailure: (error) =>
        this.log.warn(`${LABEL} deferred submit '\\r' failed for panel ${panelId}: ${errorMessage(error)}`),
    });
    const beginning = new TerminalActivity((name) => {
      if (name === 'turn-start' || keyboard.hasListened) return;
      run.openQuestions.add(FIRST_QUESTION);
      this.tell('terminal-question', { panelId, sessionId, runId, isOpen: true });
    });
    beginning.begin();
    run.agent = agent;
    run.keyboard = keyboard;
    agent.onData((data) => {
      keyboard.noticeOutput(data);
      beginning.noticeOutput();
      this.turns.noticeOutput(run);
      if (keyboard.hasListened) this.closeFirstQuestion(run);
      this.tell('pty-output', { panelId, sessionId, runId, type: 'pty', data, timestamp: new Date() });
    });
    agent.onExit((exit) => {
      beginning.stop();
      run.settled ??= this.settle(run, exitCodeOf(exit));
    });
    super.setupProcessHandlers(agent, panelId, sessionId); // last, as its clean-up waits for that
  }

  private closeFirstQuestion({ panelId, sessionId, runId, openQuestions }: InteractiveRun): void {
    if (!openQuestions.delete(FIRST_QUESTION)) return;
    this.tell('terminal-question', { panelId, sessionId, runId, isOpen: false });
  }

  private async settle(run: InteractiveRun, exitCode: number): Promise<void> {
    await wait(SETTLE_MS);
    await this.teardownRun(run);
    const { panelId, isStopped } = run;
    if (exitCode === 0 || isStopped) {
      this.log.info(`${LABEL} panel ${panelId} exited cleanly (code ${exitCode})`);
      run.resolve();
    } else {
      this.log.error(`${LABEL} panel ${panelId} exited with code ${exitCode}`);
      run.reject(new Error(`Interactive Claude exited with code ${exitCode}`));
    }
  }

  private runOf(panelId: string): InteractiveRun {
    const run = this.interactiveRuns.get(panelId);
    if (!run) throw new Error(`There is no terminal for panel ${panelId}`);
    return run;
  }

  createTranscriptSource(worktreePath: string, callbacks: TranscriptCallbacks): TranscriptSource {
    const { logger } = this;
    if (!logger) throw new Error(`${LABEL} logger is required for TranscriptTailSource`);
    return new TranscriptTailSource({
      worktreePath,
      discoveryTimeoutMs: DISCOVERY_TIMEOUT_MS,
      logger,
      ...callbacks,
    });
  }

  mintSessionUuid(): string {
    return randomUUID();
  }

  getInstalledPluginIds(): string[] {
    return readInstalledPluginIds();
  }

  /** Whether agents of ours still need the files that were written for them into the folder. */
  usesWorktree(worktreePath: string): boolean {
    return this.resources.usesWorktree(worktreePath);
  }

  /** Keystrokes, as they are. An Enter begins a turn. */
  override sendInput(panelId: string, input: string): void {
    super.sendInput(panelId, input);
    const run = this.interactiveRuns.get(panelId);
    if (run && input.includes('\r')) this.turns.pressEnter(run);
  }

  /** A message from outside the terminal. The agent reads it now, or after its present turn. */
  relayUserTurn(panelId: string, text: string): void {
    this.submitToRepl(panelId, text);
  }

  submitToRepl(panelId: string, line: string): void {
    if (this.isPanelRunning(panelId)) this.interactiveRuns.get(panelId)?.keyboard?.submit(line);
  }

  /** Lets an agent that rests leave by itself. A busy one does not read it. */
  endSession(panelId: string): void {
    this.writeExitToRepl(panelId);
  }

  private writeExitToRepl(panelId: string): void {
    const run = this.interactiveRuns.get(panelId);
    if (!run?.agent || !this.isPanelRunning(panelId)) return;
    run.isLeaving = true;
    try {
      run.agent.write(EOF_BYTE);
      this.submitToRepl(panelId, '/exit'); // in case there is a text in the composer
    } catch (error) {
      this.log.warn(`${LABEL} failed to write EOF/exit for panel ${panelId}: ${errorMessage(error)}`);
    }
  }

  resizePanel(panelId: string, cols: number, rows: number): void {
    if (this.isPanelRunning(panelId)) this.interactiveRuns.get(panelId)?.agent?.resize(cols, rows);
  }

  /** Whether the agent waits for another turn when it has finished one. */
  protected isPersistent(_run: InteractiveRun): boolean {
    return true;
  }

  /** The agent has finished its turn. False when it is none of ours. */
  notifyTurnEnd(runId: string, { panelId, isGoingOn }: TerminalNotice = {}): boolean {
    const run = this.findLiveRun(runId, panelId);
    if (!run) {
      this.log.debug(`${LABEL} notifyTurnEnd: no live interactive run for runId ${runId}`);
      return false;
    }
    run.hasTurnEndHook = true;
    if (!isGoingOn) this.turns.end(run); // else an agent that it has sent off wakes it for another one
    return true;
  }

  notifyQuestion(runId: string, { panelId, toolUseId = '' }: TerminalNotice = {}): void {
    this.findLiveRun(runId, panelId)?.openQuestions.add(toolUseId);
  }

  /** The user has turned to another conversation, in which no turn is under way. */
  async notifyConversation(runId: string, notice: TerminalNotice): Promise<void> {
    const { panelId, conversationId: id, isResumed = false } = notice;
    const run = this.findLiveRun(runId, panelId);
    if (!run || !id) return;
    run.conversation = { id, isResumed };
    run.announcedPrompts = 0; // it was the command that led here
    await this.conversations.follow(run, false);
    this.turns.end(run);
  }

  private findLiveRun(runId: string, panelId?: string): InteractiveRun | undefined {
    return [...this.interactiveRuns.values()].find(
      (run) => run.runId === runId && (panelId ?? run.panelId) === run.panelId && !run.settled,
    );
  }

  override hasTurnInFlightForSession(sessionId: string): boolean {
    return [...this.interactiveRuns.values()].some(
      (run) =>
        run.sessionId === sessionId &&
        this.turnInFlightPanelIds.has(run.panelId) &&
        this.isPanelRunning(run.panelId),
    );
  }

  /** The runs whose agents have asked their user something and wait for the answer. */
  getAwaitingInputRunIds(): Set<string> {
    const asking = [...this.interactiveRuns.values()].filter(({ openQuestions }) => openQuestions.size > 0);
    return new Set(asking.map(({ runId }) => runId));
  }

  override async killProcess(panelId: string): Promise<void> {
    await this.inOrder(panelId, async () => {
      const run = this.interactiveRuns.get(panelId);
      if (run) run.isStopped = true;
      await super.killProcess(panelId);
    });
  }

  override async killAllProcesses(): Promise<void> {
    await super.killAllProcesses();
    await Promise.all([...this.interactiveRuns.keys()].map((panelId) => this.killProcess(panelId)));
  }

  /** Leaves a terminal alone that has taken the panel in the meantime. */
  override async cleanupCliResources(panelId: string): Promise<void> {
    const run = this.interactiveRuns.get(panelId);
    if (run?.isStopped) await this.teardownRun(run);
    else await run?.settled;
  }

  private teardownRun(run: InteractiveRun): Promise<void> {
    run.teardown ??= this.removeTraces(run);
    return run.teardown;
  }

  private async removeTraces(run: InteractiveRun): Promise<void> {
    const { panelId, sessionId } = run;
    this.conversations.stop(panelId);
    this.turnInFlightPanelIds.delete(panelId);
    const others = [...this.interactiveRuns.values()].filter((other) => other !== run);
    this.composer.removeFiles(run, !others.some((other) => other.sessionId === sessionId));
    this.resources.cleanupPipeline(panelId);
    this.resources.removeSpawn(run);
    if (run.hasBundle) await this.resources.releaseBundle(sessionId);
    this.interactiveRuns.delete(panelId);
  }

  async startPanel(
    panelId: string,
    sessionId: string,
    worktreePath: string,
    prompt: string,
    permissionMode?: string,
    model?: string,
    effort?: string,
    fastMode?: boolean,
    resumeSessionId?: string,
    reasoningEffort?: string,
    userAcknowledgedProviderDisabled?: boolean,
    sessionBriefing?: string,
  ): Promise<void> {
    const place = { panelId, sessionId, worktreePath };
    const chosen = { permissionMode, model, effort, fastMode, reasoningEffort, sessionBriefing };
    await this.spawnChat({ ...place, prompt, ...chosen, resumeSessionId, userAcknowledgedProviderDisabled });
  }

  async continuePanel(
    panelId: string,
    sessionId: string,
    worktreePath: string,
    prompt: string,
    _conversationHistory: unknown[],
    permissionMode?: string,
    model?: string,
  ): Promise<void> {
    await this.killProcess(panelId);
    await this.spawnChat({ panelId, sessionId, worktreePath, prompt, permissionMode, model });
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
    await this.spawnChat({ panelId, sessionId, worktreePath, prompt: initialPrompt, permissionMode });
  }

  private async spawnChat(options: TerminalSpawnOptions): Promise<void> {
    const { sessionId, permissionMode } = options;
    const agentPermissionMode = this.resolveSessionAgentPermissionMode(sessionId, permissionMode);
    await this.spawnCliProcess({ ...options, agentPermissionMode });
  }

  async stopPanel(panelId: string): Promise<void> {
    await this.killProcess(panelId);
  }

  resolveSessionAgentPermissionMode(
    sessionId: string,
    legacyMode?: string | null,
  ): PermissionMode | undefined {
    return this.settings.resolveSessionAgentPermissionMode(sessionId, legacyMode);
  }

  resolveSessionDisabledMcps(sessionId: string): string[] {
    return this.settings.resolveSessionDisabledMcps(sessionId);
  }

  getCliToolName(): string {
    return 'Claude Code (Interactive)';
  }

  getAgentProvider(): 'claude' {
    return 'claude';
  }

  /** A configured path counts alone. */
  async testCliAvailability(
    configured = this.configManager?.getConfig().claudeExecutablePath,
  ): Promise<CliAvailability> {
    const path = configured || findExecutableInPath('claude');
    if (!path) return { available: false, error: 'claude executable not found in PATH' };
    try {
      const probe = await probeCliVersion(path, await this.getSystemEnvironment());
      // It has answered only on another way than the one that a terminal takes.
      if (probe.usedScriptRuntimeFallback) throw new Error('env: node: No such file or directory');
      this.resolvedExecutablePath = path;
      return { available: true, path, version: /\d+(\.\d+)+\S*/.exec(probe.version)?.[0] };
    } catch (error) {
      return { available: false, path, error: errorMessage(error) };
    }
  }

  override async getCliExecutablePath(): Promise<string> {
    if (this.resolvedExecutablePath) return this.resolvedExecutablePath;
    const { available, path, error = 'unknown error' } = await this.testCliAvailability();
    if (available && path) return path;
    throw new Error(`${this.getCliToolName()} not available: ${error}`);
  }

  override getCliNotAvailableMessage(error: string): string {
    const advice =
      this.missingInterpreterAdvice(error) ??
      'Please install the `claude` CLI or set a custom executable path in Settings.';
    return [`Error: ${error}`, '', `${this.getCliToolName()} is not available.`, '', advice].join('\n');
  }
}
