import { EventEmitter } from 'node:events';
import { type AgentProvider, providerForRuntime, providerForRuntimeValue } from '../../../shared/agents';
import type { LoggerLike } from '../../../shared/types/seams';
import { emitGuarded } from '../orchestrator/rpc/events';
import { TextTail } from '../utils/textTail';
import {
  FALLBACK_LANE,
  LANE_WIRING,
  type LaneManager,
  LaneTable,
  LiveTerminals,
  type RunRuntime,
  type TerminalIds,
  terminalAddresses,
  UnsettledSpawns,
} from './dispatch';
import { type AgentLane, isPtyLane } from './panelLanes';
import type {
  CliExitEvent,
  CliManagerEvents,
  CliSpawnOptions,
  CliSpawnOutcome,
  PtyOutputEvent,
} from './panels/cli/AbstractCliManager';

export {
  FALLBACK_LANE,
  LANE_WIRING,
  type LaneManager,
  resolveLaneManager,
  terminalAddresses,
} from './dispatch';

/** Characters of a terminal's output that are kept under each of its ids. */
export const PTY_BACKLOG_CAP_BYTES = 200_000;

type DispatchEvents = Pick<
  CliManagerEvents,
  'output' | 'spawned' | 'turn-start' | 'turn-end' | 'terminal-question' | 'pty-output'
>;

export interface SubstrateDispatchDeps {
  /** The order counts where a provider is looked for. */
  managers: readonly { lane: AgentLane; manager: LaneManager }[];
  registry: { getRunById(runId: string): RunRuntime | null | undefined };
  /** The manager of a chat panel; nothing for any other id. */
  panelOwnerLookup?: (panelId: string) => LaneManager | null | undefined;
  logger: LoggerLike;
}

/**
 * The one way to the agents of a run or a chat panel. It finds the runtime manager behind an id, and tells on what
 * all managers tell, unchanged and in their order.
 *
 * The manager of a run is read from its row at every call; dispatch/ holds what only memory knows: which lane has
 * which manager, which terminals live, and which spawns are under way.
 */
export class SubstrateDispatchFacade extends EventEmitter<DispatchEvents> {
  private readonly lanes = new LaneTable();
  private readonly terminals = new LiveTerminals();
  private readonly unsettled = new UnsettledSpawns();
  /** The manager that was last given a panel's turn. */
  private readonly panelOwners = new Map<string, LaneManager>();
  private readonly ptyBacklog = new Map<string, TextTail>();
  private subscriptions: (() => void)[] = [];

  constructor(private readonly deps: SubstrateDispatchDeps) {
    super();
    this.setMaxListeners(0); // every live run listens
    for (const { lane, manager } of deps.managers) this.registerManager(lane, manager);
    if (!this.lanes.managersByLane.has(FALLBACK_LANE)) {
      throw new Error(
        `[SubstrateDispatchFacade] no manager registered for the fallback lane '${FALLBACK_LANE}' — an unresolvable dispatch would have nowhere to floor`,
      );
    }
    const lanes = [...this.lanes.managersByLane.keys()];
    this.log('debug', 'subscribed to registered lane managers', { lanes, defaultSubstrate: 'sdk' });
  }

  /** One manager may serve several lanes. It is heard once. */
  private registerManager(lane: AgentLane, manager: LaneManager): void {
    const isHeard = this.lanes.lanesByManager.has(manager);
    this.lanes.register(lane, manager);
    if (isHeard) return;
    const { output, spawned, turnEnd, retainBacklogOnFailedExit } = LANE_WIRING[lane];
    this.listen(manager, 'output', (event) => output && this.tell('output', event));
    this.listen(manager, 'spawned', (event) => spawned && this.tell('spawned', event));
    this.listen(manager, 'turn-start', (event) => this.tell('turn-start', event));
    this.listen(manager, 'terminal-question', (event) => this.tell('terminal-question', event));
    this.listen(manager, 'turn-end', (event) => {
      this.recordInteractivePanelMapping(event, manager);
      if (turnEnd) this.tell('turn-end', event);
    });
    this.listen(manager, 'pty-output', (event) => {
      this.recordPtyBacklog(event);
      this.recordInteractivePanelMapping(event, manager);
      this.tell('pty-output', event);
    });
    this.listen(manager, 'exit', (event) => {
      if (!(retainBacklogOnFailedExit && isFailedExit(event))) this.dropBacklog(event.panelId);
      this.clearInteractivePanelMapping(event);
    });
  }

  private listen<Name extends keyof CliManagerEvents>(
    manager: LaneManager,
    name: Name,
    handler: (event: CliManagerEvents[Name][0]) => void,
  ): void {
    const listener = handler as never; // the compiler does not follow one name to its one kind of event
    manager.on(name, listener);
    this.subscriptions.push(() => manager.off(name, listener));
  }

  private tell<Name extends keyof DispatchEvents>(name: Name, event: DispatchEvents[Name][0]): void {
    emitGuarded(this, name, event);
  }

  laneFor(provider: AgentProvider, substrate?: string | null): AgentLane | null {
    return this.lanes.laneFor(provider, substrate);
  }

  laneForRun(run: RunRuntime, context: string): { lane: AgentLane | null; provider: AgentProvider } {
    return this.lanes.laneForRun(run, context);
  }

  /** The manager behind the id of a run or a chat panel. */
  resolveManager(id: string): LaneManager {
    const run = this.deps.registry.getRunById(id);
    if (run) {
      const { lane, provider } = this.laneForRun(run, `run ${id}`);
      return this.lanes.managerForLane(lane, lane ? `run ${id}` : `run ${id} (provider '${provider}')`);
    }
    const owner = this.deps.panelOwnerLookup?.(id);
    if (owner) {
      this.log('debug', 'resolved a non-run id as a chat panel', { panelId: id });
      return owner;
    }
    return this.lanes.managerForLane(FALLBACK_LANE, `id ${id}`);
  }

  /** A spawn may name a runtime or provider of its own. That never changes the run. */
  resolveManagerForSpawn({ panelId, agentRuntime, agentProvider }: CliSpawnOptions): LaneManager {
    const context = `spawn for panel ${panelId}`;
    if (agentRuntime) {
      const lane =
        this.lanes.laneNamed(agentRuntime) ?? this.laneFor(providerForRuntimeValue(agentRuntime, context));
      return this.lanes.managerForLane(lane, context);
    }
    const own = this.resolveManager(panelId);
    const ownLane = this.lanes.lanesByManager.get(own);
    if (!agentProvider || (ownLane && providerForRuntime(ownLane) === agentProvider)) return own;
    return this.lanes.managerForLane(this.laneFor(agentProvider), context);
  }

  async spawnCliProcess(options: CliSpawnOptions): Promise<CliSpawnOutcome | void> {
    const { panelId } = options;
    const manager = this.resolveManagerForSpawn(options);
    const lane = this.lanes.lanesByManager.get(manager);
    const substrate = lane && isPtyLane(lane) ? 'interactive' : 'sdk';
    // Both are known before the agent starts, so that it can be stopped while it does.
    this.panelOwners.set(panelId, manager);
    const settle = this.unsettled.add(options, manager);
    this.log('info', 'dispatch spawn', { panelId, substrate, lane });
    try {
      return await manager.spawnCliProcess(options);
    } finally {
      settle();
    }
  }

  /** Stops a panel's agent, every agent of a run, or the one lane of a run that the spawn key names. */
  async abort(id: string): Promise<void> {
    const spawn = this.unsettled.ofKey(id);
    if (spawn && spawn.panelId !== id) {
      await spawn.manager.killProcess(id);
      return;
    }
    const owner = this.panelOwners.get(id);
    if (owner) this.log('info', 'dispatch abort to spawning manager', { panelId: id });
    else this.log('warn', 'abort for untracked panel — resolving by substrate', { panelId: id });
    await this.endAll(id, owner ?? this.resolveManager(id), id);
    if (this.panelOwners.get(id) === owner) this.panelOwners.delete(id);
  }

  /** Ends whatever runs for the run, at once. A busy terminal agent would not hear a polite request. */
  async killSession(runId: string): Promise<void> {
    const terminal = this.terminalOf(runId);
    if (terminal) return this.endAll(runId, terminal, this.terminals.toLivePanelId(runId));
    this.log('info', 'killSession dispatch kill for SDK substrate', { runId });
    return this.endAll(runId, this.resolveManager(runId), runId);
  }

  /** Lets a terminal agent finish; any other one has nothing to say goodbye to. */
  async endSession(runId: string): Promise<void> {
    const terminal = this.terminalOf(runId);
    if (terminal?.endSession) await terminal.endSession(this.terminals.toLivePanelId(runId));
    else await this.killSession(runId);
  }

  /** Kills one process and every spawn of the run that is under way, on whatever managers they run. */
  private async endAll(runId: string, owner: LaneManager, ownId: string): Promise<void> {
    const others = this.unsettled
      .ofRun(runId)
      .filter(({ manager, spawnKey }) => manager !== owner || spawnKey !== ownId);
    const kills = [owner.killProcess(ownId)];
    for (const { manager, spawnKey } of others) kills.push(manager.killProcess(spawnKey));
    const failure = (await Promise.allSettled(kills)).find(({ status }) => status === 'rejected');
    if (failure?.status === 'rejected') throw failure.reason;
  }

  /** Keystrokes. A terminal that has ended gets none. */
  relayInput(id: string, data: string): void {
    const terminal = this.terminalOf(id);
    const panelId = this.terminals.toLivePanelId(id);
    if (terminal?.isPanelRunning(panelId)) terminal.sendInput(panelId, data);
  }

  relayResize(id: string, cols: number, rows: number): void {
    const terminal = this.terminalOf(id);
    if (terminal?.resizePanel) terminal.resizePanel(this.terminals.toLivePanelId(id), cols, rows);
    else if (!terminal) this.log('debug', 'relayResize no-op for SDK substrate', { runId: id });
    else {
      const size = { runId: id, cols, rows };
      this.log('debug', 'relayResize no-op — interactive manager has no resize seam yet', size);
    }
  }

  /** The manager of the terminal behind the id; undefined for agents that have none. */
  private terminalOf(id: string): LaneManager | undefined {
    const live = this.terminals.livePtyOwners.get(id);
    if (live) return live;
    const manager = this.resolveManager(id);
    return this.lanes.isPtyManager(manager) ? manager : undefined;
  }

  /** Speaks into a turn that runs now. True when the agent will hear it. */
  injectSteering(spawnKey: string, runId: string, text: string): boolean {
    const manager = this.unsettled.ofKey(spawnKey)?.manager ?? this.resolveManager(runId);
    if (this.lanes.isPtyManager(manager)) return false;
    return manager.injectSteering?.(spawnKey, text) ?? false;
  }

  /** The spawns of a run whose turns are live, one for each lane that works. */
  listLiveSpawnKeys(runId: string): string[] {
    const reported = this.managers.flatMap((manager) => manager.listLiveSpawnKeys?.(runId) ?? []);
    const recorded = this.unsettled.ofRun(runId).filter(({ manager }) => !manager.listLiveSpawnKeys);
    return [...new Set([...reported, ...recorded.map(({ spawnKey }) => spawnKey)])];
  }

  hasTurnInFlightForSession(sessionId: string): boolean {
    return this.managers.some((manager) => manager.hasTurnInFlightForSession(sessionId));
  }

  listBackgroundCommands(sessionId: string): string[] {
    return this.managers.flatMap((manager) => manager.listBackgroundCommands(sessionId));
  }

  private get managers(): LaneManager[] {
    return [...this.lanes.lanesByManager.keys()];
  }

  recordPtyBacklog(event: PtyOutputEvent): void {
    if (typeof event.data !== 'string') return;
    for (const address of terminalAddresses(event)) {
      let backlog = this.ptyBacklog.get(address);
      if (!backlog) this.ptyBacklog.set(address, (backlog = new TextTail(PTY_BACKLOG_CAP_BYTES)));
      backlog.append(event.data);
    }
  }

  /** What a terminal has printed, for a view that opens late. */
  getPtyBacklog(id: string): string {
    return this.ptyBacklog.get(id)?.toString() ?? '';
  }

  private dropBacklog(panelId: string): void {
    this.ptyBacklog.delete(panelId);
    const runId = this.terminals.interactivePanelToRun.get(panelId);
    if (runId !== undefined) this.ptyBacklog.delete(runId);
  }

  /** Comes right before the start of a Claude terminal, so that nothing can ask for it too early. */
  registerInteractivePanel(runId: string, panelId: string): void {
    const manager = this.lanes.managersByLane.get('claude-interactive');
    if (manager) this.registerPtyPanel(runId, panelId, manager);
    else {
      const ids = { runId, panelId };
      this.log('warn', 'registerInteractivePanel no-op — claude-interactive lane not registered', ids);
    }
  }

  /** The same for the terminal of any agent. */
  registerPtyPanel(runId: string, panelId: string, manager: LaneManager): void {
    this.terminals.record({ runId, panelId }, manager);
  }

  recordInteractivePanelMapping({ runId, panelId }: Partial<TerminalIds>, manager?: LaneManager): void {
    if (runId && panelId) this.terminals.record({ runId, panelId }, manager);
  }

  clearInteractivePanelMapping({ panelId }: Partial<CliExitEvent>): void {
    if (panelId) this.terminals.evict(panelId);
  }

  /** Lets go of every manager. Ids can still be resolved afterwards. */
  dispose(): void {
    for (const unsubscribe of this.subscriptions) unsubscribe();
    this.subscriptions = [];
    this.removeAllListeners();
    this.panelOwners.clear();
    this.ptyBacklog.clear();
    this.terminals.clear();
    this.unsettled.clear();
    this.log('debug', 'disposed — unsubscribed from every registered manager');
  }

  private log(level: keyof LoggerLike, message: string, context?: Record<string, unknown>): void {
    this.deps.logger[level](`[SubstrateDispatchFacade] ${message}`, context);
  }
}

/** A process that a signal ended has not failed. */
function isFailedExit({ exitCode }: CliExitEvent): boolean {
  return typeof exitCode === 'number' && exitCode !== 0;
}
