import type { ModelCatalog } from '../../../../../shared/types/modelCatalog';
import type { ToolDetection } from '../../../../../shared/types/onboardingDetection';
import { isPermissionMode, type PermissionMode } from '../../../../../shared/types/permissionMode';
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { DEFAULT_PERMISSION_MODE } from '../../../../../shared/types/sessionDefaults';
import { withoutAbsent } from '../../../../../shared/utils/withoutAbsent';
import { isFolderTrusted } from '../../../orchestrator/permissionRules';
import { errorMessage } from '../../../utils/errorMessage';
import type { Environment } from '../../../utils/spawnMarker';
import type { ConfigManager } from '../../configManager';
import { agentInstructions } from '../agentInstructions';
import type { ClaudeSessionRegistry } from '../claude/agentSettings';
import { ownerSessionOf, storedPermissions } from '../claude/sessionPermissions';
import {
  AbstractCliManager,
  type CliAvailability,
  type CliOutputEvent,
  type CliProcessEntry,
  type CliSpawnOptions,
  type CliSpawnOutcome,
  type OwnedProcess,
} from '../cli/AbstractCliManager';
import { fingerprintOf } from '../cli/optionsFingerprint';
import { type ChildIdentity, WarmChildren } from '../cli/warmChildren';
import type { LaneStart } from '../laneArguments';
import type { ApprovalRouterProvider, QuestionRouterProvider, ToolServerAddress } from '../laneSeams';
import { CodexRawNotificationSink } from './appServer/rawNotificationSink';
import { CodexAppServerEntry } from './codexAppServerEntry';
import {
  type CodexExecutable,
  prependCodexPathToEnvironment,
  resolveCodexExecutablePath,
} from './codexExecutablePath';
import { CodexProbes } from './codexProbes';
import {
  buildCodexAppServerEnvironment,
  buildCodexAppServerThreadConfiguration,
  type CodexSpawn,
} from './codexRunConfig';
import { CodexTurn } from './codexTurn';

export interface CodexSdkOptions {
  appVersion?: string;
  resolveExecutable?: () => CodexExecutable;
}

/** A turn from the moment it is asked for. Until it has a process, it can only be marked as stopped. */
interface RequestedTurn {
  identity: ChildIdentity;
  isStopped: boolean;
  turn?: CodexTurn;
}

/**
 * Runs Codex through its app-server: for chats, workflow runs and the assistant.
 *
 * Each spawn is one turn. It goes to the resting process of its conversation when that still fits, else to a new one.
 */
export class CodexSdkManager
  extends AbstractCliManager<ClaudeSessionRegistry>
  implements LaneStart<'codex-sdk'>
{
  private readonly children: WarmChildren<CodexAppServerEntry>;
  private readonly requested = new Map<string, RequestedTurn>();
  private readonly probes: CodexProbes;
  private readonly resolveExecutable: () => CodexExecutable;
  private readonly clientVersion: string;
  private toolServer: Promise<ToolServerAddress> | undefined;
  private approvalRouter: ApprovalRouterProvider | undefined;
  private questionRouter: QuestionRouterProvider | undefined;

  constructor(
    sessionManager: ClaudeSessionRegistry,
    logger: LoggerLike | undefined,
    configManager: ConfigManager | undefined,
    private readonly db: DatabaseLike,
    { appVersion = 'development', resolveExecutable = resolveCodexExecutablePath }: CodexSdkOptions = {},
  ) {
    super(sessionManager, logger, configManager);
    this.clientVersion = appVersion;
    this.resolveExecutable = resolveExecutable;
    this.children = new WarmChildren({ name: 'CodexSdkManager', logger: this.log });
    this.probes = new CodexProbes({
      resolveExecutable,
      environment: () => this.getSystemEnvironment(),
      clientVersion: appVersion,
      logger: this.log,
    });
  }

  setHalvoranMcpRuntimeConfig(address: ToolServerAddress | Promise<ToolServerAddress>): void {
    this.toolServer = Promise.resolve(address);
    this.toolServer.catch(() => {}); // whoever needs it hears of the failure
  }

  setApprovalRouterProvider(provider: ApprovalRouterProvider): void {
    this.approvalRouter = provider;
  }

  setQuestionRouterProvider(provider: QuestionRouterProvider): void {
    this.questionRouter = provider;
  }

  /** Runs one turn and resolves when it is over; with nothing when somebody has stopped it. */
  override async spawnCliProcess(options: CliSpawnOptions): Promise<CliSpawnOutcome | void> {
    this.assertProviderEnabled(options);
    const { panelId, sessionId, worktreePath, runId = panelId, spawnKey = panelId } = options;
    if (this.requested.has(spawnKey)) {
      throw new Error(`Codex app-server process already running for spawn ${spawnKey}`);
    }
    const identity = { panelId, sessionId, runId, spawnKey, worktreePath };
    const request: RequestedTurn = { identity, isStopped: false };
    this.requested.set(spawnKey, request);
    try {
      const spawn = await this.prepare(identity, options);
      const child = await this.childFor(spawn);
      return await this.runTurn(request, spawn, child);
    } finally {
      this.requested.delete(spawnKey);
    }
  }

  private async prepare(identity: ChildIdentity, options: CliSpawnOptions): Promise<CodexSpawn> {
    if (!this.toolServer) throw new Error('Codex cannot start before the tool server is known');
    const { sessionManager: sessions, configManager: config } = this;
    const { sessionId, runId, worktreePath } = identity;
    return {
      identity,
      options,
      mode: this.modeOf(runId, options.agentPermissionMode),
      instructions: agentInstructions({ sessions, config }, sessionId, options.systemPromptAppend),
      toolServer: await this.toolServer,
      isTrusted: !options.isolation && isFolderTrusted(worktreePath),
    };
  }

  /** The session that hosts a run decides, as it stands at this moment. */
  private modeOf(runId: string, ofSpawn: PermissionMode | undefined): PermissionMode {
    const stored = storedPermissions(this.db, ownerSessionOf(this.db, runId));
    if (stored?.permission_mode === 'ignore') return 'dontAsk';
    if (ofSpawn) return ofSpawn;
    const mode = stored?.agent_permission_mode;
    if (isPermissionMode(mode)) return mode;
    return this.configManager?.getDefaultAgentPermissionMode() ?? DEFAULT_PERMISSION_MODE;
  }

  private async childFor(spawn: CodexSpawn): Promise<CodexAppServerEntry> {
    const { identity, options } = spawn;
    const executable = this.resolveExecutable();
    const environment = buildCodexAppServerEnvironment(spawn);
    const thread = buildCodexAppServerThreadConfiguration(spawn);
    const { combined: fingerprint } = fingerprintOf({ environment, thread, executable });
    const resting = await this.children.take(identity.spawnKey, options, fingerprint);
    if (resting) return resting;
    const env = withoutAbsent({ ...(await this.getSystemEnvironment()), ...environment });
    const child = new CodexAppServerEntry({
      identity,
      fingerprint,
      isolation: options.isolation,
      client: {
        command: executable.executablePath,
        cwd: identity.worktreePath,
        env: prependCodexPathToEnvironment(env as Record<string, string>, executable.pathDir),
      },
      clientVersion: this.clientVersion,
      notifications: options.isolation ? undefined : new CodexRawNotificationSink(this.db, this.log),
      onIdleFailure: (entry) => this.children.endSoon(entry),
      logger: this.log,
    });
    this.children.add(child);
    return child;
  }

  private async runTurn(
    request: RequestedTurn,
    spawn: CodexSpawn,
    child: CodexAppServerEntry,
  ): Promise<CliSpawnOutcome | void> {
    const { panelId, sessionId, spawnKey, worktreePath } = spawn.identity;
    if (!this.approvalRouter || !this.questionRouter) throw new Error('Codex has nobody to ask yet');
    const turn = new CodexTurn(spawn, child, {
      db: this.db,
      approvalRouter: this.approvalRouter(),
      questionRouter: this.questionRouter(),
      isAllowedUnasked: undefined,
      onOutput: (data) =>
        this.tell('output', { panelId, sessionId, type: 'json', data, timestamp: new Date() }),
      logger: this.log,
    });
    request.turn = turn;
    if (request.isStopped) turn.stop();
    this.processes.set(spawnKey, { panelId, sessionId, worktreePath });
    this.tell('spawned', { panelId, sessionId });
    let outcome: CliSpawnOutcome | void = undefined;
    let exitCode = 0;
    try {
      outcome = await turn.run();
      return outcome;
    } catch (error) {
      exitCode = 1;
      if (spawn.identity.runId !== panelId) this.emitError(panelId, sessionId, errorMessage(error));
      throw error;
    } finally {
      this.processes.delete(spawnKey);
      this.tell('exit', { panelId, sessionId, exitCode, signal: null });
      const isLane = spawnKey !== panelId;
      if (outcome && !isLane) this.children.rest(child);
      else this.children.endSoon(child);
    }
  }

  /** Stops the turns under way and leaves resting processes alone. */
  async abortInFlightTurn(id: string): Promise<void> {
    await this.stopTurns(id);
  }

  /** Ends a run with all its lanes, or one panel or lane. Resolves when their processes are gone. */
  override async killProcess(id: string): Promise<void> {
    await this.stopTurns(id);
    await Promise.all(this.children.of(id).map((child) => this.children.end(child)));
  }

  override async killAllProcesses(): Promise<void> {
    for (const request of this.requested.values()) stop(request);
    const children = this.children.list().map((child) => this.children.end(child));
    await Promise.all([...children, this.probes.stop()]);
  }

  private async stopTurns(id: string): Promise<void> {
    for (const request of this.requested.values()) {
      const { panelId, runId, spawnKey } = request.identity;
      if ([panelId, runId, spawnKey].includes(id)) stop(request);
    }
    const busy = this.children.of(id).filter(({ turn }) => turn !== null);
    await Promise.all(busy.map((child) => this.children.end(child)));
  }

  override hasTurnInFlightForSession(sessionId: string): boolean {
    return (
      [...this.requested.values()].some(({ identity }) => identity.sessionId === sessionId) ||
      this.children.list().some((child) => child.identity.sessionId === sessionId && child.isAtWork)
    );
  }

  /** Resting processes as well, or they would pass for somebody else's. */
  override listOwnedProcesses(): OwnedProcess[] {
    return this.children
      .list()
      .flatMap(({ pid, identity: { panelId, sessionId, worktreePath } }) =>
        pid === undefined ? [] : [{ pid, provider: 'codex' as const, panelId, sessionId, worktreePath }],
      );
  }

  override getProcess(panelId: string): CliProcessEntry | undefined {
    const known = this.processes.get(panelId);
    const child = this.children.of(panelId).find(({ identity }) => identity.spawnKey === panelId);
    return known ?? (child && { ...child.identity, process: { pid: child.pid } });
  }

  async startPanel(
    panelId: string,
    sessionId: string,
    worktreePath: string,
    prompt: string,
    _permissionMode?: string,
    model?: string,
    _fastMode?: boolean,
    reasoningEffort?: string,
  ): Promise<void> {
    const chosen = withoutAbsent({ model, reasoningEffort });
    await this.spawnCliProcess({ panelId, sessionId, worktreePath, prompt, ...chosen });
  }

  async continuePanel(
    panelId: string,
    sessionId: string,
    worktreePath: string,
    prompt: string,
    _conversationHistory: unknown[],
    model?: string,
    fastMode?: boolean,
    reasoningEffort?: string,
  ): Promise<void> {
    const settings = [undefined, model, fastMode, reasoningEffort] as const;
    await this.startPanel(panelId, sessionId, worktreePath, prompt, ...settings);
  }

  async stopPanel(panelId: string): Promise<void> {
    await this.killProcess(panelId);
  }

  async restartPanelWithHistory(
    panelId: string,
    sessionId: string,
    worktreePath: string,
    initialPrompt: string,
  ): Promise<void> {
    await this.killProcess(panelId);
    await this.startPanel(panelId, sessionId, worktreePath, initialPrompt);
  }

  getCodexModelCatalog(): Promise<ModelCatalog> {
    return this.probes.readModelCatalog();
  }

  detectChatGptAccount(): Promise<ToolDetection> {
    return this.probes.detectAccount();
  }

  readRateLimits(): Promise<unknown> {
    return this.probes.readRateLimits();
  }

  getCliToolName(): string {
    return 'Codex SDK';
  }

  getAgentProvider(): 'codex' {
    return 'codex';
  }

  testCliAvailability(): Promise<CliAvailability> {
    return this.probes.testAvailability();
  }

  async getCliExecutablePath(): Promise<string> {
    return this.resolveExecutable().executablePath;
  }

  /** The app-server is spoken to over its streams; there is no command line of ours. */
  buildCommandArgs(): string[] {
    return [];
  }
  parseCliOutput(): CliOutputEvent[] {
    return [];
  }
  async initializeCliEnvironment(): Promise<Environment> {
    return {};
  }
  async getCliEnvironment(): Promise<Environment> {
    return {};
  }
  async cleanupCliResources(): Promise<void> {}
}

function stop(request: RequestedTurn): void {
  request.isStopped = true;
  request.turn?.stop();
}
