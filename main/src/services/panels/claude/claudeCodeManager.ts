/*
 * Takes a prompt for a panel, workflow lane or assistant and sees it into a Claude process, new or
 * resting, then lets others stop, query or speak to it. Chats pass through `spawnChat` into
 * `spawnCliProcess`, where `admit` composes the options, `reuse` tries the resting process and
 * `startProcess` replaces it when that fails. A turn is listed in `starting` until it is handed
 * over, and from then on its process is found in `sdkRuns`; questions about turns in flight need
 * both. Stopping a turn on its way only sets a flag, so the flag has to be looked at again after
 * awaits.
 */
import type { CanUseTool, HookCallback, Options } from '@anthropic-ai/claude-agent-sdk';
import type { PermissionMode } from '../../../../../shared/types/permissionMode';
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { isRecord } from '../../../../../shared/utils/isRecord';
import { managedTestConcurrencyEnv } from '../../../../../shared/utils/testConcurrency';
import { reviveQuickRunToRunning } from '../../../orchestrator/chatSentinelProvider';
import { readInstalledPluginIds } from '../../../orchestrator/integrations/claudePlugins';
import { loadMergedPermissionRules, type PermissionRuleSet } from '../../../orchestrator/permissionRules';
import { detectClaudeBinary } from '../../../utils/claudeDetection';
import { errorMessage } from '../../../utils/errorMessage';
import { withLock } from '../../../utils/mutex';
import { logValidationFailure, SessionValidator } from '../../../utils/sessionValidation';
import { shellPathKnown } from '../../../utils/shellPath';
import type { Environment } from '../../../utils/spawnMarker';
import type { ConfigManager } from '../../configManager';
import type { HistoryItem } from '../ai/AbstractAIPanelManager';
import {
  AbstractCliManager,
  type CliAvailability,
  type CliSpawnOptions,
  type CliSpawnOutcome,
  type FastModeStateNotice,
} from '../cli/AbstractCliManager';
import { spokenBefore } from '../cli/earlierTalk';
import type { OptionsFingerprint } from '../cli/optionsFingerprint';
import { isWarmSdkEnabled } from '../cli/warmSwitch';
import type { LaneStart } from '../laneArguments';
import type { ChatToPrepare } from '../laneSeams';
import { AgentGates } from './agentGates';
import { AgentMessageReader } from './agentMessageReader';
import { AgentSettings, type ClaudeSessionRegistry } from './agentSettings';
import { AgentTurns, type StartedTurn } from './agentTurns';
import { hasAgentAtWork } from './backgroundTasks';
import { type ClaudeCollaborators, noCollaborators } from './claudeCollaborators';
import type { McpServers } from './mcpServers';
import { type PanelInputDeliverer, PanelInputQueue, type QueuedInput } from './panelInputQueue';
import { RunResources, type SpawnPipeline } from './runResources';
import { findClaudeExecutable, type SdkQuery } from './sdkQuery';
import { type ClaudeSpawnOptions, SdkRun } from './sdkRun';
import { SpawnComposer } from './spawnComposer';
import { identifySpawn, type SpawnIdentity } from './spawnIdentity';
import { makeIsolationPreToolUseHook } from './toolPermissions';
import { adoptChoices, judgeWarmReuse, type WarmReuse } from './warmSessions';

export { SdkSessionTerminalError } from './agentTurns';

/**
 * What the agent SDK puts into our own environment when it is loaded and first used. The agents of before and after
 * would seem to be started differently.
 */
const LEFT_BY_SDK = ['NoDefaultCurrentDirectoryInExePath', 'CLAUDE_AGENT_SDK_VERSION'];

/** A turn on its way to a process, which somebody may stop before it gets there. */
interface StartingTurn {
  /**
   * Its panel id, run id and spawn key are all names by which `stopStarting` finds the turn.
   */
  identity: SpawnIdentity;
  /**
   * Goes from false to true and never back. It interrupts nothing: the code that carries the turn
   * gives up at its next look.
   */
  isStopped: boolean;
  /** Nobody has said anything yet: only its process is on the way. */
  isAhead?: true;
}

/** Gives a new process its work. Nothing is awaited before. */
type Begin<Started> = (run: SdkRun, query: SdkQuery) => Started;

/**
 * Runs Claude Code through its agent SDK: for chats, workflow runs and the assistant.
 *
 * `spawnCliProcess` gives a turn to the resting process of its conversation when that still fits, else to a new
 * one. From there on agentTurns.ts has it. Turns with different spawn keys never wait for each other.
 */
export class ClaudeCodeManager
  extends AbstractCliManager<ClaudeSessionRegistry>
  implements LaneStart<'claude-sdk'>
{
  /**
   * The latest notice by panel id. `reportFastMode` compares with it, so that a state repeated in
   * message after message is told once.
   */
  readonly fastModeReports = new Map<string, FastModeStateNotice>();

  private readonly db: DatabaseLike;
  private readonly collaborators: ClaudeCollaborators;
  private readonly settings: AgentSettings;
  private readonly gates: AgentGates;
  private readonly composer: SpawnComposer;
  private readonly resources: RunResources;
  private readonly inputQueue: PanelInputQueue;
  private readonly reader: AgentMessageReader;
  private readonly turns: AgentTurns;
  /**
   * Holds objects and not keys, because several turns may wait for one spawn key at the same time
   * and each carries its own stop flag.
   */
  private readonly starting = new Set<StartingTurn>();

  /**
   * The order of construction matters: the gates take the settings, the composer takes both, and
   * the turns take the reader and the resources.
   */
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
        '[ClaudeCodeManager] db argument is required; RawEventsSink cannot operate without a database handle.',
      );
    }
    // A property that is present in `given` but undefined also replaces its default, as the spread
    // copies it like any other value.
    const collaborators = { ...noCollaborators, ...given };
    const common = { db, logger: this.log, collaborators };
    this.db = db;
    this.collaborators = collaborators;
    this.settings = new AgentSettings({ ...common, sessions: sessionManager, config: configManager });
    this.gates = new AgentGates(this.settings, logger);
    this.composer = new SpawnComposer({
      ...common,
      settings: this.settings,
      gates: this.gates,
      // A closure, because the two need each other: `getSystemEnvironment` asks this same composer
      // for the PATH. It works as long as the composer does not call it while being constructed.
      systemEnvironment: () => this.getSystemEnvironment(),
      installedPluginIds: () => this.getInstalledPluginIds(),
    });
    this.resources = new RunResources(db, collaborators, this.log);
    this.inputQueue = new PanelInputQueue(db, this.log);
    this.reader = new AgentMessageReader({
      ...common,
      // Looked up by spawn key at each call, since the pipelines come and go while the reader
      // stays the same.
      pipelineOf: (spawnKey) => this.pipelines.get(spawnKey),
      emitOutput: ({ identity: { panelId, sessionId } }, data) =>
        this.tell('output', { panelId, sessionId, type: 'json', data, timestamp: new Date() }),
      reportFastMode: (run, message) => this.reportFastMode(run, message),
      reportBlindLeader: (runId) => {
        const message = `The agent that leads run ${runId} has none of Halvoran's tools, so its steps cannot be followed.`;
        this.log.error(`[ClaudeCodeManager] ${message}`);
        collaborators.reportMissingTools(message);
      },
    });
    // Comes last, as it is given the reader and the resources made above and the process table of
    // the base class.
    this.turns = new AgentTurns({
      ...common,
      reader: this.reader,
      resources: this.resources,
      processes: this.processes,
      tell: (name, payload) => this.tell(name, payload),
      tellError: ({ identity }, error) => this.emitError(identity.panelId, identity.sessionId, error),
      fingerprint: (options, runId) => this.computeOptionsFingerprint(options, runId),
      drainInput: (panelId) => this.maybeDrainPanelInputQueue(panelId),
    });
  }

  /**
   * This getter and those below read through to the parts that own the state. The manager keeps no
   * second record that could drift from theirs.
   */
  get sdkRuns(): Map<string, SdkRun> {
    return this.turns.runs;
  }
  get warmCloseReasonBySpawn(): Map<string, string> {
    return this.turns.closeReasons;
  }
  get pipelines(): Map<string, SpawnPipeline> {
    return this.resources.pipelines;
  }
  /**
   * Whether an id is a key here also decides how `killProcess` and `abortInFlightTurn` understand
   * it: as a run with all its lanes, or as a single spawn key.
   */
  get spawnKeysByRunId(): Map<string, Set<string>> {
    return this.resources.spawnKeysByRunId;
  }
  get trackerRefcountByRunId(): Map<string, number> {
    return this.resources.trackerRefcountByRunId;
  }
  get bundleWorktrees(): Map<string, string> {
    return this.resources.bundleWorktrees;
  }
  get bundleRefcountBySession(): Map<string, number> {
    return this.resources.bundleRefcountBySession;
  }
  get panelInputQueues(): Map<string, QueuedInput[]> {
    return this.inputQueue.queues;
  }
  get panelInputDeliverer(): PanelInputDeliverer | undefined {
    return this.inputQueue.deliverer;
  }
  get orchSocketPath(): string | null {
    return this.composer.orchSocketPath;
  }
  get cachedRuntimePathPromise(): Promise<string> | null {
    return this.composer.runtimePath;
  }
  get mcpConfigParseCache(): AgentSettings['mcpFiles']['cache'] {
    return this.settings.mcpFiles.cache;
  }

  /** Runs one turn and resolves when it is over. A person's chat resolves also when the turn has failed. */
  override async spawnCliProcess(spawn: ClaudeSpawnOptions): Promise<CliSpawnOutcome | void> {
    // Comes before the turn is entered in `starting`. The entry is removed in `admit`, so a
    // refusal at this point must not leave one behind.
    this.assertProviderEnabled(spawn);
    const turn: StartingTurn = { identity: this.identify(spawn), isStopped: false };
    // Entered before the lock is asked for, so that a turn still waiting behind another one counts
    // as in flight and can be stopped.
    this.starting.add(turn);
    // `prepareChat` builds the same name from the panel id, which is the spawn key of a chat. For
    // panel p1 both wait for `claude-spawn-p1`, so a message and a preparation cannot start two
    // processes side by side.
    const lock = `claude-spawn-${turn.identity.spawnKey}`;
    // It lasts as long as the turn, and a turn may wait for days until a person answers.
    return withLock(lock, async () => (await this.admit(spawn, turn))?.outcome, Infinity);
  }

  /** Undefined when the turn was stopped before it began. */
  private async admit(spawn: ClaudeSpawnOptions, turn: StartingTurn): Promise<StartedTurn | undefined> {
    // The started turn comes back as an object around its outcome. Were the outcome returned by
    // itself, this async method would wait for it, and the turn would stay in `starting` until it
    // was over.
    const { identity } = turn;
    try {
      // It may have been stopped while it waited for the lock, possibly behind a long turn.
      if (turn.isStopped) return undefined;
      // While it stands still, nobody can be asked about anything in its name.
      if (!identity.isRunTurn) reviveQuickRunToRunning(this.db, identity.runId);
      // Needed even when a process is resting, because `reuse` compares these options with those
      // the process has.
      const fixed = await this.composeFixedOptions(spawn, identity);
      // Composing awaits, so the flag is read again. Up to here the resting process has not been
      // touched and simply goes on resting.
      if (turn.isStopped) return undefined;
      const reuse = await this.reuse(spawn, turn, fixed);
      // Only a turn that a process has accepted carries `outcome`. Otherwise the object holds at
      // most the reason why a new process is needed.
      if ('outcome' in reuse) return reuse;
      const { reason } = reuse;
      const begin: Begin<StartedTurn> = (run, query) => this.turns.start(run, query, spawn, reason);
      // The `await` keeps the `finally` back until the new process has its turn. Without it the
      // turn would leave `starting` while the process is still being built, and for that time
      // nobody could see or stop it.
      return await this.startProcess(spawn, turn, fixed, begin, reason);
    } finally {
      this.starting.delete(turn);
    }
  }

  /**
   * Starts the agent of a chat while its person is still typing. The message reaches it like any other that rests: only
   * if everything is still as it was at the start.
   */
  async prepareChat(chat: ChatToPrepare): Promise<void> {
    const { panelId, sessionId } = chat;
    // Without a run of its own the chat has nothing to start an agent under, and with warm
    // processes switched off a prepared one would be of no use.
    const session = this.sessionManager.getDbSession(sessionId);
    if (!session?.chat_run_id || !isWarmSdkEnabled()) return;
    const permissionMode = session.permission_mode ?? undefined;
    const agentPermissionMode = this.resolveSessionAgentPermissionMode(sessionId, permissionMode);
    // The permission modes are worked out as `spawnChat` does it for a message, so that the two
    // ask for the same ones.
    const choices = { permissionMode, agentPermissionMode, runId: session.chat_run_id };
    // `isResume` makes `buildSdkOptions` take up the conversation stored for the panel, if there
    // is one.
    const spawn: ClaudeSpawnOptions = { ...chat, ...choices, prompt: '', isResume: true };
    this.assertProviderEnabled(spawn);
    // `isAhead` keeps the preparation out of `hasTurnInFlight`: typing alone must not make the
    // chat look busy. It can be stopped like any other turn.
    const turn: StartingTurn = { identity: this.identify(spawn), isStopped: false, isAhead: true };

    // Asked before the lock, which a turn holds until it ends. Otherwise the preparation would
    // wait for all of that turn.
    if (this.hasTurnInFlightForPanel(panelId)) return;
    this.starting.add(turn);
    try {
      await withLock(`claude-spawn-${panelId}`, async () => {
        // Looked up inside the lock, because a process may have appeared during the wait. One that
        // is ending does not count; `startProcess` waits for it to finish and then takes its
        // place.
        const known = this.sdkRuns.get(panelId);
        if (known && !known.isEnding) return this.turns.keepPrepared(known);
        await shellPathKnown();
        const executable = this.findExecutable();
        // A missing executable ends the preparation quietly. The person hears of it from
        // `composeFixedOptions` when a message is really sent.
        if (!executable || turn.isStopped) return;
        const fixed = await this.composer.composeFixedOptions(spawn, turn.identity, executable);
        await this.startProcess(spawn, turn, fixed, (run, query) => this.turns.prepare(run, query));
      });
    } finally {
      this.starting.delete(turn);
    }
  }

  /** The turn, once the resting process has it, or why it cannot. */
  private async reuse(
    spawn: ClaudeSpawnOptions,
    turn: StartingTurn,
    fixed: Options,
  ): Promise<StartedTurn | { reason?: string }> {
    // There are three ways out: the process fits as it is, it fits once it has adopted the changed
    // choices, or the verdict goes back and its reason becomes the reason for closing the process.
    const { identity } = turn;
    const run = this.sdkRuns.get(identity.spawnKey);
    if (!run) return {};
    const fingerprint = this.computeOptionsFingerprint(fixed, identity.runId);
    const verdict = this.evaluateWarmReuse(run, spawn, identity.panelId, fingerprint);
    if (!verdict.eligible) {
      if (!verdict.changed || !(await this.adopt(run, fixed, verdict.changed))) return verdict;
      // The process already has the new choices while its fingerprint tells the old ones. The
      // empty answer leads to `startProcess`, which closes it as `no-warm` and, finding the same
      // flag, begins nothing.
      if (turn.isStopped) return {};
      // Written only after the choices were adopted. Left as it was, it would make the next turn
      // find the same differences again.
      run.fingerprint = fingerprint;
    }
    // A new process gets its rules in `createRun`. A resting one still has those of an earlier
    // turn, so they are loaded again.
    run.rules = this.loadRules(identity);
    // The push can still come back without a turn although the verdict was good. The new process
    // then takes over.
    return this.turns.push(run, spawn) ?? { reason: 'no-warm' };
  }

  /**
   * False stands for a refusal as well as for a failure. Neither ends the turn, which goes on in a
   * new process.
   */
  private async adopt(run: SdkRun, fixed: Options, changed: readonly string[]): Promise<boolean> {
    try {
      // Without the `await` a rejection would pass by the `catch` and fail the whole turn.
      return await adoptChoices(run, fixed, changed);
    } catch (error) {
      this.log.warn(`[ClaudeCodeManager] a resting agent refuses a choice: ${errorMessage(error)}`);
      return false;
    }
  }

  /**
   * The caller must hold the lock of the spawn key: there are several awaits between the look at
   * `processes` and `begin`. Resolves to undefined when the turn was stopped on the way.
   */
  private async startProcess<Started>(
    spawn: ClaudeSpawnOptions,
    turn: StartingTurn,
    fixed: Options,
    begin: Begin<Started>,
    reason?: string,
  ): Promise<Started | undefined> {
    const { spawnKey, sessionId } = turn.identity;
    // Kept in a variable, because the map may no longer have it after the close and its end still
    // has to be awaited.
    const earlier = this.sdkRuns.get(spawnKey);
    if (earlier) await this.closeWarmSession(spawnKey, reason ?? 'no-warm');
    await earlier?.iteratorDone;
    // An entry that is left in spite of the close means that the key is still in use. It throws
    // before a share of the bundle is taken, so there is none to give back.
    if (this.processes.has(spawnKey)) {
      throw new Error(`Claude process already running for spawn ${spawnKey}`);
    }
    // Takes a share for the session. When the turn fails or is stopped before it begins,
    // `removeBundleForSession` below gives it back.
    await this.resources.takeBundle(turn.identity);
    if (fixed.projectConfigRoot) {
      await this.resources.copyBundle(turn.identity.runId, fixed.projectConfigRoot);
    }
    try {
      // The run comes before its options, which need its abort controller and its open questions.
      const run = this.createRun(turn.identity);
      run.options = await this.buildSdkOptions(spawn, run, fixed);
      const query = await this.collaborators.loadQuery();
      // Nothing is awaited between this look at the flag and `begin`. An earlier stop is therefore
      // noticed here, and a later one finds a process that has begun.
      if (!turn.isStopped) return begin(run, query);
    } catch (error) {
      await this.removeBundleForSession(sessionId);
      throw error;
    }
    // Reached only by a stopped turn: the other ways out of the block above return or throw.
    await this.removeBundleForSession(sessionId);
    return undefined;
  }

  private identify(spawn: CliSpawnOptions): SpawnIdentity {
    const { sessionManager: sessions, collaborators } = this;
    return identifySpawn(spawn, { sessions, collaborators });
  }

  private createRun(identity: SpawnIdentity): SdkRun {
    const asks = this.gates.openAsks(identity.runId, identity.spawnKey);
    return new SdkRun({ identity, rules: this.loadRules(identity), asks });
  }

  private loadRules({ worktreePath }: SpawnIdentity): PermissionRuleSet {
    return loadMergedPermissionRules(worktreePath);
  }

  private async composeFixedOptions(spawn: CliSpawnOptions, identity: SpawnIdentity): Promise<Options> {
    // Has to come before the search for the executable, which may go through the PATH.
    await shellPathKnown();
    const executable = this.findExecutable();
    if (executable) return this.composer.composeFixedOptions(spawn, identity, executable);
    const error = this.missingExecutable();
    // The panel is told first, and the error then ends the turn for the caller.
    await this.handleCliNotAvailable({ available: false, error }, spawn.panelId, spawn.sessionId);
    throw new Error(`Claude Code not available: ${error}`);
  }

  /**
   * `startProcess` hands in the run and the fixed options it already has. With a spawn alone both
   * are made here.
   */
  async buildSdkOptions(spawn: CliSpawnOptions, run?: SdkRun, fixed?: Options): Promise<Options> {
    const ownRun = run ?? this.createRun(this.identify(spawn));
    const options = fixed ?? (await this.composeFixedOptions(spawn, ownRun.identity));
    // A continued chat takes the id stored for its panel, any other spawn the one it brings along.
    // When neither exists, `resume` is left out and a new conversation begins.
    const resume = spawn.isResume
      ? this.sessionManager.getPanelClaudeSessionId(spawn.panelId)
      : spawn.resumeSessionId;
    // Set before `optionsFor` is given the run, so that the mode is there when the gates are
    // built.
    ownRun.agentMode = this.gates.modeForSpawn(spawn, ownRun.identity.runId);
    // Later entries win: an option that the gates set replaces a fixed one of the same name.
    return {
      ...options,
      ...(resume ? { resume } : {}),
      abortController: ownRun.abortController,
      ...this.gates.optionsFor(ownRun, spawn),
    };
  }

  computeOptionsFingerprint(options: Options, runId: string): OptionsFingerprint {
    return this.composer.fingerprint(options, runId);
  }

  effectiveAgentsDigest(runId: string): unknown[] | null {
    return this.composer.effectiveAgentsDigest(runId);
  }

  override async getSystemEnvironment(): Promise<Environment> {
    // A fresh object in which the later entries win, so the composed PATH replaces the inherited
    // one. The deletions below touch this copy and not our own environment.
    const env: Environment = {
      ...process.env,
      PATH: await this.composer.spawnPath(),
      ...managedTestConcurrencyEnv(),
    };
    for (const name of LEFT_BY_SDK) delete env[name];
    return env;
  }

  /** From now on every agent gets the system's own tools. */
  setOrchSocketPath(socketPath: string): void {
    this.composer.orchSocketPath = socketPath;
    this.composer.scriptRuntime().catch(() => {}); // whoever needs it hears of the failure
  }

  composeMcpServers(spawn: CliSpawnOptions): Promise<McpServers> {
    return this.composer.composeMcpServers(spawn, this.identify(spawn));
  }

  composeSystemPromptAppend(sessionId: string, ofSpawn?: string): string | undefined {
    return this.settings.systemPromptAppend(sessionId, ofSpawn);
  }

  resolveSessionDisabledMcps(sessionId: string): string[] {
    return this.settings.resolveSessionDisabledMcps(sessionId);
  }

  resolveSessionEnabledPlugins(sessionId: string): string[] | undefined {
    return this.settings.resolveSessionEnabledPlugins(sessionId);
  }

  getInstalledPluginIds(): string[] {
    return readInstalledPluginIds();
  }

  readMcpConfigCached(path: string): unknown {
    return this.settings.mcpFiles.read(path);
  }

  resolveOwnerSessionId(gateRunId: string): string | null {
    return this.settings.resolveOwnerSessionId(gateRunId);
  }

  readLiveSessionMode(ownerSessionId: string | null): PermissionMode {
    return this.settings.readLiveSessionMode(ownerSessionId);
  }

  resolveSessionAgentPermissionMode(
    sessionId: string,
    legacyMode?: string | null,
  ): PermissionMode | undefined {
    return this.settings.resolveSessionAgentPermissionMode(sessionId, legacyMode);
  }

  makePreToolUseHook(gateId: string, rules?: PermissionRuleSet): HookCallback {
    return this.gates.makePreToolUseHook(gateId, rules);
  }

  makeAutoModePreToolUseHook(gateId: string, rules?: PermissionRuleSet): HookCallback {
    return this.gates.makeAutoModePreToolUseHook(gateId, rules);
  }

  makeIsolationPreToolUseHook(): HookCallback {
    return makeIsolationPreToolUseHook();
  }

  makeCanUseTool(gateId: string, rules?: PermissionRuleSet): CanUseTool {
    return this.gates.makeCanUseTool(gateId, rules);
  }

  maybeFoldAutoDenyVisibility(runId: string, message: unknown): void {
    this.reader.maybeFoldAutoDenyVisibility(runId, message);
  }

  captureRunClaudeSessionId(runId: string, message: unknown): string | null {
    return this.reader.captureRunClaudeSessionId(runId, message);
  }

  evaluateWarmReuse(
    run: SdkRun,
    spawn: CliSpawnOptions,
    displayPanelId: string,
    fingerprint: OptionsFingerprint,
  ): WarmReuse {
    // Read from the panel at this moment and not from the run, so that an id changed since the
    // last turn is noticed.
    const stored = this.sessionManager.getPanelClaudeSessionId(displayPanelId);
    return judgeWarmReuse(run, spawn, stored, fingerprint);
  }

  closeWarmSession(spawnKey: string, reason: string): Promise<void> {
    return this.turns.closeWarmSession(spawnKey, reason);
  }

  /** Gives back the session's share in the files that its agents find in the worktree. */
  removeBundleForSession(sessionId: string): Promise<void> {
    return this.resources.releaseBundle(sessionId);
  }

  /** Whether agents of ours still need the files that were written for them into the folder. */
  usesWorktree(worktreePath: string): boolean {
    return this.resources.usesWorktree(worktreePath);
  }

  /**
   * The panel does not matter here, because the shares are counted by session.
   */
  override async cleanupCliResources(_panelId: string, sessionId: string): Promise<void> {
    await this.removeBundleForSession(sessionId);
  }

  getFastModeReport(panelId: string): FastModeStateNotice | null {
    return this.fastModeReports.get(panelId) ?? null;
  }

  private reportFastMode({ identity, options }: SdkRun, message: unknown): void {
    // Messages without one of the three known states are passed over and leave the last notice as
    // it is.
    const state = isRecord(message) ? message['fast_mode_state'] : undefined;
    if (state !== 'off' && state !== 'cooldown' && state !== 'on') return;
    const { panelId, sessionId } = identity;
    // The settings need not be an object, hence the check. What counts is what this process was
    // started with, not what the chat may ask for by now.
    const requestedFast = isRecord(options.settings) && options.settings['fastMode'] === true;
    const known = this.fastModeReports.get(panelId);
    // Both values must be the same. Two messages with `on` make one notice; `cooldown` after them
    // makes another, and so does `on` again with a different request.
    if (known?.state === state && known.requestedFast === requestedFast) return;
    const notice = { panelId, sessionId, state, requestedFast } as const;
    this.fastModeReports.set(panelId, notice);
    this.tell('fast-mode-state', notice);
  }

  /** Speaks into the turn that the spawn runs now. False when there is none. */
  injectSteering(spawnKey: string, text: string): boolean {
    return this.sdkRuns.get(spawnKey)?.steer(text) ?? false;
  }

  /**
   * Lanes whose process is resting, ending or not there yet are left out.
   */
  listLiveSpawnKeys(runId: string): string[] {
    return this.spawnKeysOf(runId).filter((spawnKey) => this.sdkRuns.get(spawnKey)?.state.name === 'in-turn');
  }

  /** Also while agents of the session go on by themselves: they edit its files like any other. */
  override hasTurnInFlightForSession(sessionId: string): boolean {
    // The second part catches a process without a turn. With one sub-agent in `live` it still
    // counts as busy; with nothing but a running server it does not.
    return (
      this.hasTurnInFlight(({ identity }) => identity.sessionId === sessionId) ||
      this.processesOf(sessionId).some(({ tasks }) => hasAgentAtWork(tasks))
    );
  }

  override listBackgroundCommands(sessionId: string): string[] {
    const tasks = this.processesOf(sessionId).flatMap((run) => [...run.tasks.live.values()]);
    // A task of unknown kind is not listed. `hasOnlyCommands` takes such a task for an agent.
    return tasks.filter(({ kind }) => kind === 'command').map(({ description }) => description);
  }

  private processesOf(sessionId: string): SdkRun[] {
    return [...this.sdkRuns.values()].filter(({ identity }) => identity.sessionId === sessionId);
  }

  /** A turn counts from the moment it is asked for. A resting process has none. */
  private hasTurnInFlight(isMeant: (turn: { identity: SpawnIdentity }) => boolean): boolean {
    // Both collections are asked, since a turn moves from one to the other. It may be in both for
    // a moment, which makes no difference to a yes or no.
    return (
      [...this.starting].some((turn) => !turn.isAhead && isMeant(turn)) ||
      [...this.sdkRuns.values()].some((run) => run.turn !== null && isMeant(run))
    );
  }

  /** Stops the turn under way and leaves a resting process alone. */
  async abortInFlightTurn(identity: string): Promise<void> {
    // Comes first and without an await, as a turn on its way may not have a process that could be
    // found below.
    this.stopStarting(identity);
    // A known run stands for all its lanes: with lanes a and b it gives both. Any other id is
    // taken for a spawn key itself.
    const keys = this.spawnKeysByRunId.has(identity) ? this.spawnKeysOf(identity) : [identity];
    // `abortCurrentRun` makes no difference between busy and resting, so the resting ones are
    // sorted out here.
    const busy = keys.filter((spawnKey) => this.sdkRuns.get(spawnKey)?.turn);
    await Promise.all(busy.map((spawnKey) => this.abortCurrentRun(spawnKey)));
  }

  /** Ends a run with all its lanes, or one panel or lane. */
  override async killProcess(id: string): Promise<void> {
    if (this.spawnKeysByRunId.has(id)) await this.killRun(id);
    else await this.killSpawn(id);
  }

  async killRun(runId: string): Promise<void> {
    // Turns on their way are flagged before the keys are read, since their lanes may not be
    // registered under the run yet.
    this.stopStarting(runId);
    await Promise.all(this.spawnKeysOf(runId).map((spawnKey) => this.killSpawn(spawnKey)));
  }

  override async killAllProcesses(): Promise<void> {
    // Flagged before the running processes are ended, so that no waiting turn starts a new one
    // behind them.
    for (const turn of this.starting) turn.isStopped = true;
    await super.killAllProcesses();
  }

  private async killSpawn(spawnKey: string): Promise<void> {
    // Remembered to tell afterwards whether the entry is still the same object. If there was none
    // before and there is none now, the delete does nothing.
    const entry = this.processes.get(spawnKey);
    await this.abortCurrentRun(spawnKey);
    // Meanwhile a new process may have taken the key.
    if (this.processes.get(spawnKey) === entry) this.processes.delete(spawnKey);
  }

  async abortCurrentRun(spawnKey: string): Promise<void> {
    // Includes turns that wait behind the present one for the same key. They would otherwise begin
    // as soon as it is gone.
    this.stopStarting(spawnKey);
    await this.turns.abort(spawnKey);
  }

  /**
   * Any of the three ids will do, so a panel id also stops the lanes shown in that panel.
   * Preparations are stopped as well.
   */
  private stopStarting(id: string): void {
    for (const turn of this.starting) {
      const { panelId, runId, spawnKey } = turn.identity;
      if ([panelId, runId, spawnKey].includes(id)) turn.isStopped = true;
    }
  }

  /**
   * A copy, so that lanes which leave the set while they are being ended do not disturb the loop
   * over them. Empty for an unknown run.
   */
  private spawnKeysOf(runId: string): string[] {
    return [...(this.spawnKeysByRunId.get(runId) ?? [])];
  }

  /** Keeps what a person types while the agent works; see `flushPanelInputQueueIfIdle`. */
  enqueuePanelInput(panelId: string, id: string, text: string): void {
    this.inputQueue.add(panelId, id, text);
  }

  dequeuePanelInput(panelId: string, id: string): boolean {
    return this.inputQueue.take(panelId, id);
  }

  listPanelInputQueue(panelId: string): QueuedInput[] {
    return this.inputQueue.list(panelId);
  }

  setPanelInputDeliverer(deliverer: PanelInputDeliverer | undefined): void {
    this.inputQueue.deliverer = deliverer;
  }

  /** For a message that comes just after the turn whose end would have delivered it. */
  flushPanelInputQueueIfIdle(panelId: string): void {
    if (!this.hasTurnInFlightForPanel(panelId)) this.maybeDrainPanelInputQueue(panelId);
  }

  /**
   * Compares the panel and not the spawn key, so a lane shown in the panel counts too.
   */
  hasTurnInFlightForPanel(panelId: string): boolean {
    return this.hasTurnInFlight(({ identity }) => identity.panelId === panelId);
  }

  /**
   * Does not look whether a turn is under way. `flushPanelInputQueueIfIdle` asks that first.
   */
  maybeDrainPanelInputQueue(panelId: string): void {
    this.inputQueue.drain(panelId);
  }

  async startPanel(
    panelId: string,
    sessionId: string,
    worktreePath: string,
    prompt: string,
    permissionMode?: string,
    model?: string,
    fastMode?: boolean,
    reasoningEffort?: string,
  ): Promise<void> {
    // Checked before anything is started: a panel that does not belong to the session must not run
    // an agent in its name.
    const validator = new SessionValidator({
      getSession: (id) => this.sessionManager.getDbSession(id),
      getPanel: this.collaborators.findPanel,
    });
    const validation = validator.validatePanelSessionOwnership(panelId, sessionId);
    if (!validation.valid) {
      logValidationFailure('ClaudeCodeManager.startPanel', validation);
      throw new Error(`Panel validation failed: ${validation.error}`);
    }
    const chosen = { permissionMode, model, fastMode, reasoningEffort };
    await this.spawnChat({ panelId, sessionId, worktreePath, prompt, isResume: false, ...chosen });
  }

  async continuePanel(
    panelId: string,
    sessionId: string,
    worktreePath: string,
    prompt: string,
    conversationHistory: HistoryItem[],
    model?: string,
    fastMode?: boolean,
    reasoningEffort?: string,
  ): Promise<void> {
    const history = spokenBefore(prompt, conversationHistory);
    const chosen = { model, fastMode, reasoningEffort, history };
    // Messages to one panel go one after another. The wait has no limit, because the lock is held
    // for the whole turn. It is taken before the spawn lock, and nothing in this class takes the
    // two the other way round.
    await withLock(
      `claude-continue-${panelId}`,
      () => {
        // Read inside the lock, so a message that has waited gets the permission mode of now and
        // not that of when it was sent.
        const permissionMode = this.sessionManager.getDbSession(sessionId)?.permission_mode ?? undefined;
        const panel = { panelId, sessionId, worktreePath };
        return this.spawnChat({ ...panel, prompt, isResume: true, permissionMode, ...chosen });
      },
      Infinity,
    );
  }

  /**
   * Ends the process even when it is resting, unlike `abortInFlightTurn`.
   */
  async stopPanel(panelId: string): Promise<void> {
    await this.killProcess(panelId);
  }

  async restartPanelWithHistory(
    panelId: string,
    sessionId: string,
    worktreePath: string,
    initialPrompt: string,
    conversationHistory: HistoryItem[],
  ): Promise<void> {
    // Awaited first, so that the new prompt cannot land in the old process. As `isResume` is
    // false, the earlier talk reaches the new conversation through `history`.
    await this.killProcess(panelId);
    const permissionMode = this.sessionManager.getDbSession(sessionId)?.permission_mode ?? undefined;
    const history = spokenBefore(initialPrompt, conversationHistory);
    const panel = { panelId, sessionId, worktreePath };
    await this.spawnChat({ ...panel, prompt: initialPrompt, isResume: false, permissionMode, history });
  }

  private async spawnChat(spawn: ClaudeSpawnOptions): Promise<void> {
    const { sessionId, permissionMode } = spawn;
    const agentPermissionMode = this.resolveSessionAgentPermissionMode(sessionId, permissionMode);
    // The mode worked out here comes last in the spread and replaces one that the spawn may have
    // brought.
    await this.spawnCliProcess({ ...spawn, agentPermissionMode });
  }

  getCliToolName(): string {
    return 'Claude Code';
  }

  getAgentProvider(): 'claude' {
    return 'claude';
  }

  /**
   * The default is worked out at each call, also when undefined is passed. A given path is tested
   * in place of the configured one.
   */
  async testCliAvailability(customPath = this.findExecutable()): Promise<CliAvailability> {
    const { found, path, version } = await detectClaudeBinary(customPath);
    if (!found) return { available: false, error: this.missingExecutable() };
    return { available: true, path: path ?? undefined, version: version ?? undefined };
  }

  override async getCliExecutablePath(): Promise<string> {
    await shellPathKnown();
    const path = this.findExecutable();
    if (!path) throw new Error(`Claude Code not available: ${this.missingExecutable()}`);
    return path;
  }

  /**
   * The configuration is read at each call, so a changed path holds from the next start on.
   */
  private findExecutable(): string | undefined {
    return findClaudeExecutable(this.configManager?.getConfig().claudeExecutablePath);
  }

  private missingExecutable(): string {
    // A configured path is named in the message, so that the person looks at the setting and not
    // at the PATH.
    const configured = this.configManager?.getConfig().claudeExecutablePath;
    if (!configured) return 'claude executable not found in PATH';
    return `the configured claude executable ${configured} cannot be run`;
  }
}
