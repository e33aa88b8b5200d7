import { isPermissionMode, type PermissionMode } from '../../../../../shared/types/permissionMode';
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { DEFAULT_PERMISSION_MODE } from '../../../../../shared/types/sessionDefaults';
import { withoutAbsent } from '../../../../../shared/utils/withoutAbsent';
import { errorMessage } from '../../../utils/errorMessage';
import { shellPathKnown } from '../../../utils/shellPath';
import type { ConfigManager } from '../../configManager';
import type { AgentLane } from '../../panelLanes';
import type { ClaudeSessionRegistry } from '../claude/agentSettings';
import { ownerSessionOf, storedPermissions } from '../claude/sessionPermissions';
import { type LaneArgument, type LaneSettings, laneSettings } from '../laneArguments';
import type { QuestionRouterProvider, ToolServerAddress } from '../laneSeams';
import {
  AbstractCliManager,
  type CliProcessEntry,
  type CliSpawnOptions,
  type CliSpawnOutcome,
  type OwnedProcess,
} from './AbstractCliManager';
import { type ChildIdentity, type WarmChild, WarmChildren } from './warmChildren';

/** The process of an agent that is spoken to over its streams. */
export interface TurnLaneChild extends WarmChild {
  readonly pid: number | undefined;
}

/** One turn on one process. */
export interface LaneTurn {
  /** Resolves when the turn is over; with nothing when somebody has stopped it. */
  run(): Promise<CliSpawnOutcome | void>;
  /** Whoever stops it ends the process as well. */
  stop(): void;
}

/** A turn from the moment it is asked for. Until it has a process, it can only be marked as stopped. */
interface RequestedTurn {
  identity: ChildIdentity;
  isStopped: boolean;
  /** By a person, and not by the end of the program. */
  isInterrupted?: boolean;
  turn?: LaneTurn;
}

export interface TurnLaneNames {
  /** Begins the lines in the log. */
  manager: string;
  /** For people, such as "OMP RPC session". */
  process: string;
}

/**
 * A lane whose agents are spoken to over their streams: each spawn is one turn. It goes to the resting process of its
 * conversation when that still fits, else to a new one.
 */
export abstract class TurnLaneManager<
  Spawn extends { identity: ChildIdentity },
  Child extends TurnLaneChild,
> extends AbstractCliManager<ClaudeSessionRegistry> {
  protected abstract readonly lane: AgentLane;
  protected readonly children: WarmChildren<Child>;
  private readonly requested = new Map<string, RequestedTurn>();
  private toolServer: Promise<ToolServerAddress> | undefined;
  private questionRouter: QuestionRouterProvider | undefined;

  constructor(
    private readonly names: TurnLaneNames,
    sessionManager: ClaudeSessionRegistry,
    logger: LoggerLike | undefined,
    configManager: ConfigManager | undefined,
    protected readonly db: DatabaseLike,
  ) {
    super(sessionManager, logger, configManager);
    this.children = new WarmChildren({ name: names.manager, logger: this.log });
  }

  setHalvoranMcpRuntimeConfig(address: ToolServerAddress | Promise<ToolServerAddress>): void {
    this.toolServer = Promise.resolve(address);
    this.toolServer.catch(() => {}); // whoever needs it hears of the failure
  }

  setQuestionRouterProvider(provider: QuestionRouterProvider): void {
    this.questionRouter = provider;
  }

  /** Everything that is fixed when the turn begins. */
  protected abstract prepare(identity: ChildIdentity, options: CliSpawnOptions): Promise<Spawn>;
  /** Takes the resting process or adds a new one, which the turn starts. */
  protected abstract childFor(spawn: Spawn, options: CliSpawnOptions): Promise<Child>;
  protected abstract createTurn(spawn: Spawn, child: Child, onOutput: (data: unknown) => void): LaneTurn;

  /** Runs one turn and resolves when it is over; with nothing when somebody has stopped it. */
  override async spawnCliProcess(options: CliSpawnOptions): Promise<CliSpawnOutcome | void> {
    this.assertProviderEnabled(options);
    const { panelId, sessionId, worktreePath, runId = panelId, spawnKey = panelId } = options;
    if (this.requested.has(spawnKey)) {
      throw new Error(`${this.names.process} already running for spawn ${spawnKey}`);
    }
    const identity = { panelId, sessionId, runId, spawnKey, worktreePath };
    const request: RequestedTurn = { identity, isStopped: false };
    this.requested.set(spawnKey, request);
    try {
      await shellPathKnown();
      const spawn = await this.prepare(identity, options);
      return await this.runTurn(request, spawn, await this.childFor(spawn, options), options);
    } finally {
      if (this.requested.get(spawnKey) === request) this.requested.delete(spawnKey);
    }
  }

  private async runTurn(
    request: RequestedTurn,
    spawn: Spawn,
    child: Child,
    { endsWithTurn }: CliSpawnOptions,
  ): Promise<CliSpawnOutcome | void> {
    const { panelId, sessionId, runId, spawnKey, worktreePath } = request.identity;
    const say = (data: unknown) =>
      this.tell('output', { panelId, sessionId, type: 'json', data, timestamp: new Date() });
    const turn = this.createTurn(spawn, child, say);
    request.turn = turn;
    if (request.isStopped) turn.stop();
    this.processes.set(spawnKey, { panelId, sessionId, worktreePath });
    this.tell('spawned', { panelId, sessionId });
    let outcome: CliSpawnOutcome | void = undefined;
    let exitCode = 0;
    try {
      outcome = await turn.run();
      // These agents do not say it themselves.
      if (request.isInterrupted && runId !== panelId)
        say({ type: 'system', subtype: 'assistant_interrupted' });
      return outcome;
    } catch (error) {
      exitCode = 1;
      if (runId !== panelId) this.emitError(panelId, sessionId, errorMessage(error));
      throw error;
    } finally {
      this.processes.delete(spawnKey);
      this.requested.delete(spawnKey);
      const isLane = spawnKey !== panelId;
      if (!outcome) this.children.endSoon(child);
      else if (isLane || endsWithTurn) this.children.endWhenDone(child);
      else this.children.rest(child);
      // Whoever hears it asks whether the session is still at work.
      this.tell('exit', { panelId, sessionId, exitCode, signal: null });
    }
  }

  /** Somebody works for the panel, or has just been asked to, or rests there. Whoever is about to leave does so first. */
  protected async isTaken(panelId: string): Promise<boolean> {
    const leaving = this.children.of(panelId).filter((child) => this.children.isEnding(child));
    await Promise.all(leaving.map((child) => this.children.end(child)));
    return this.requested.has(panelId) || this.children.of(panelId).length > 0;
  }

  protected async requireToolServer(): Promise<ToolServerAddress> {
    if (!this.toolServer)
      throw new Error(`${this.names.process} cannot start before the tool server is known`);
    return this.toolServer;
  }

  protected requireQuestionRouter(): ReturnType<QuestionRouterProvider> {
    if (!this.questionRouter) throw new Error(`${this.names.process} has nobody to ask yet`);
    return this.questionRouter();
  }

  /** The session that hosts a run decides, as it stands at this moment. */
  protected modeOf(runId: string, ofSpawn: PermissionMode | undefined): PermissionMode {
    const stored = storedPermissions(this.db, ownerSessionOf(this.db, runId));
    if (stored?.permission_mode === 'ignore') return 'dontAsk';
    if (ofSpawn) return ofSpawn;
    const mode = stored?.agent_permission_mode;
    if (isPermissionMode(mode)) return mode;
    return this.configManager?.getDefaultAgentPermissionMode() ?? DEFAULT_PERMISSION_MODE;
  }

  /** Stops the turns under way and leaves resting processes alone. */
  async abortInFlightTurn(id: string): Promise<void> {
    for (const request of this.requested.values()) {
      const { panelId, runId, spawnKey } = request.identity;
      if (![panelId, runId, spawnKey].includes(id)) continue;
      request.isInterrupted = true;
      stop(request);
    }
    const busy = this.children.of(id).filter((child) => !this.children.isResting(child));
    await Promise.all(busy.map((child) => this.children.end(child)));
  }

  /** Ends a run with all its lanes, or one panel or lane. Resolves when their processes are gone. */
  override async killProcess(id: string): Promise<void> {
    await this.abortInFlightTurn(id);
    await Promise.all(this.children.of(id).map((child) => this.children.end(child)));
  }

  override async killAllProcesses(): Promise<void> {
    for (const request of this.requested.values()) stop(request);
    await Promise.all(this.children.list().map((child) => this.children.end(child)));
  }

  override hasTurnInFlightForSession(sessionId: string): boolean {
    return (
      [...this.requested.values()].some(({ identity }) => identity.sessionId === sessionId) ||
      this.children.list().some((child) => child.identity.sessionId === sessionId && this.isAtWork(child))
    );
  }

  private isAtWork(child: Child): boolean {
    return child.isAtWork && !this.children.isEnding(child);
  }

  /** Resting processes as well, or they would pass for somebody else's. */
  override listOwnedProcesses(): OwnedProcess[] {
    const provider = this.getAgentProvider();
    return this.children
      .list()
      .flatMap(({ pid, identity: { panelId, sessionId, worktreePath } }) =>
        pid === undefined ? [] : [{ pid, provider, panelId, sessionId, worktreePath }],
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
    ...given: LaneArgument[]
  ): Promise<void> {
    const place = { panelId, sessionId, worktreePath, prompt };
    await this.startTurn(place, laneSettings(this.lane, 'start', given));
  }

  async continuePanel(
    panelId: string,
    sessionId: string,
    worktreePath: string,
    prompt: string,
    _conversationHistory: unknown[],
    ...given: LaneArgument[]
  ): Promise<void> {
    const place = { panelId, sessionId, worktreePath, prompt };
    await this.startTurn(place, laneSettings(this.lane, 'continue', given));
  }

  private async startTurn(
    place: Pick<CliSpawnOptions, 'panelId' | 'sessionId' | 'worktreePath' | 'prompt'>,
    { model, reasoningEffort, runId }: LaneSettings,
  ): Promise<void> {
    await this.spawnCliProcess({ ...place, ...withoutAbsent({ model, reasoningEffort, runId }) });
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
}

/** All agents of a run write into one transcript; by this, readers tell its steps and lanes apart. */
export function speakerOf(
  { spawnKey }: ChildIdentity,
  { agentInvocationStepId }: CliSpawnOptions,
): Record<string, string> {
  return agentInvocationStepId
    ? { halvoran_step_id: agentInvocationStepId, halvoran_spawn_key: spawnKey }
    : {};
}

function stop(request: RequestedTurn): void {
  request.isStopped = true;
  request.turn?.stop();
}
