import { EventEmitter } from 'node:events';
import { statSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import {
  type AgentProvider,
  assertAgentProviderAllowed,
  isAgentProviderAllowed,
} from '../../../../../shared/agents';
import type { LoggerLike } from '../../../../../shared/types/seams';
import { managedTestConcurrencyEnv } from '../../../../../shared/utils/testConcurrency';
import { emitGuarded } from '../../../orchestrator/rpc/events';
import { emitSeamError } from '../../../orchestrator/telemetrySink';
import { inBackground } from '../../../utils/background';
import { errorMessage } from '../../../utils/errorMessage';
import { collectDescendantPidsAsync, runShellLine } from '../../../utils/processListing';
import { killTree } from '../../../utils/processTree';
import { readableText } from '../../../utils/readableText';
import { findScriptRuntimeExecutable } from '../../../utils/scriptRuntime';
import { getShellPath, shellPathKnown } from '../../../utils/shellPath';
import { type Environment, stampSpawnMarker } from '../../../utils/spawnMarker';
import { endStrays } from '../../../utils/strayProcesses';
import { TextTail } from '../../../utils/textTail';
import type { ConfigManager } from '../../configManager';
import type { LaneArgument } from '../laneArguments';
import type {
  CliAvailability,
  CliManagerEvents,
  CliOutputEvent,
  CliProcessEntry,
  CliSpawnOptions,
  CliSpawnOutcome,
  OwnedProcess,
  PtyHandle,
} from './cliContract';
import { TOO_SLOW } from './cliVersionProbe';
import {
  adviceIfInstalled,
  type FailureNotice,
  lastOutput,
  runtimeFailure,
  startupFailure,
  unavailableDetails,
} from './failureTexts';
import { exitCodeOf, spawnPty } from './ptyProcess';
import { agentSearchPath } from './spawnPath';

export type * from './cliContract';

/** Many parts of the program listen to one manager; beyond this Node warns of a leak. */
const EXPECTED_LISTENERS = 50;
/** Characters of a process's output that are kept in case it dies. */
const OUTPUT_TAIL = 16 * 1024;
/** Until an agent that was asked to end is made to. A quit does not wait much longer. */
const KILL_GRACE_MS = 2_000;
/** The news that an agent has ended comes a moment after its end. */
const EXIT_NEWS_MS = 1_000;

/** What the base asks of the session registry. Runs have no session, so none of it may be needed. */
export interface CliSessionRegistry {
  addSessionError?(sessionId: string, error: string, details: string): unknown;
}

/**
 * The base of every agent runtime: the table of live processes, the guard of switched-off providers, the
 * texts of failures, and the end of process trees.
 *
 * The terminal lanes use its whole cold spawn and fill in the abstract methods. The structured lanes bring
 * their own `spawnCliProcess` and `killProcess`; each of these begins with `assertProviderEnabled`, because
 * an override does not reach the one here.
 */
export abstract class AbstractCliManager<
  Sessions extends CliSessionRegistry = CliSessionRegistry,
> extends EventEmitter<CliManagerEvents> {
  /** By panel id, or by spawn key in lanes that run several agents for one panel. */
  readonly processes = new Map<string, CliProcessEntry>();
  availabilityCache: { result: CliAvailability; timestamp: number } | null = null;
  CACHE_TTL = 30_000;
  private availabilityLook: Promise<CliAvailability> | undefined;
  /** Undefined when the last look found no tool that runs. */
  private knownToolChangedAt: number | undefined;
  /** Runs a shell line and answers what it printed. */
  execAsync: (command: string) => Promise<string> = runShellLine;

  /** Processes, not ids: a panel often gets a new process under the id of the one that was killed. */
  private readonly endedByApplication = new WeakSet<object>();

  constructor(
    protected readonly sessionManager: Sessions,
    protected readonly logger?: LoggerLike,
    protected readonly configManager?: ConfigManager,
  ) {
    super();
    this.setMaxListeners(EXPECTED_LISTENERS);
  }

  abstract getCliToolName(): string;
  abstract getAgentProvider(): AgentProvider;
  abstract testCliAvailability(customPath?: string): Promise<CliAvailability>;
  abstract startPanel(
    panelId: string,
    sessionId: string,
    worktreePath: string,
    prompt: string,
    ...laneArguments: LaneArgument[]
  ): Promise<void>;
  abstract continuePanel(
    panelId: string,
    sessionId: string,
    worktreePath: string,
    prompt: string,
    conversationHistory: unknown[],
    ...laneArguments: LaneArgument[]
  ): Promise<void>;
  abstract stopPanel(panelId: string): Promise<void>;
  abstract restartPanelWithHistory(
    panelId: string,
    sessionId: string,
    worktreePath: string,
    initialPrompt: string,
    conversationHistory: unknown[],
  ): Promise<void>;

  /** What a terminal is opened with. Structured lanes have no command line of this kind. */
  buildCommandArgs(_options: CliSpawnOptions): string[] | Promise<string[]> {
    return [];
  }
  /** Comes before it: what belongs to the process and not to what it is asked. */
  async getLaunchArguments(_options: CliSpawnOptions): Promise<string[]> {
    return [];
  }
  async initializeCliEnvironment(_options: CliSpawnOptions): Promise<Environment> {
    return {};
  }
  async getCliEnvironment(_options: CliSpawnOptions): Promise<Environment> {
    return {};
  }
  /** Most terminals print for people alone. */
  parseCliOutput(_data: string, _panelId: string, _sessionId: string): CliOutputEvent[] {
    return [];
  }
  /** May run twice for one process, and touches only what belongs to this panel. */
  async cleanupCliResources(_panelId: string, _sessionId: string): Promise<void> {}

  /** The first statement of every spawn, before any lock, key or probe. */
  assertProviderEnabled(options?: Pick<CliSpawnOptions, 'userAcknowledgedProviderDisabled'>): void {
    const provider = this.getAgentProvider();
    const tool = this.getCliToolName();
    if (options?.userAcknowledgedProviderDisabled !== true) {
      assertAgentProviderAllowed(provider, `${tool} sessions`);
    } else if (!isAgentProviderAllowed(provider)) {
      this.logger?.warn(
        `[${tool}] Spawning a ${provider} process while ${provider} is switched off — the user explicitly acknowledged this.`,
      );
    }
  }

  /** Resolves once the process runs. Its end is told by `exit`. */
  async spawnCliProcess(options: CliSpawnOptions): Promise<CliSpawnOutcome | void> {
    this.assertProviderEnabled(options);
    const { panelId, sessionId, worktreePath } = options;
    const availability = await this.getCachedAvailability();
    if (!availability.available) {
      await this.handleCliNotAvailable(availability, panelId, sessionId);
      throw new Error(`${this.getCliToolName()} not available: ${availability.error ?? 'unknown error'}`);
    }
    const prepared = await this.initializeCliEnvironment(options);
    const args = [...(await this.getLaunchArguments(options)), ...(await this.buildCommandArgs(options))];
    const executable = await this.getCliExecutablePath();
    const env = {
      ...(await this.getSystemEnvironment()),
      ...prepared,
      ...(await this.getCliEnvironment(options)),
      ...options.laneEnv,
    };
    const agent = await this.spawnPtyProcess(
      executable,
      args,
      worktreePath,
      stampSpawnMarker(env, worktreePath, panelId),
    );
    this.processes.set(panelId, { process: agent, panelId, sessionId, worktreePath });
    this.setupProcessHandlers(agent, panelId, sessionId);
    this.tell('spawned', { panelId, sessionId });
  }

  async spawnPtyProcess(
    command: string,
    args: string[],
    cwd: string,
    env: Record<string, string>,
  ): Promise<PtyHandle> {
    return spawnPty(command, args, cwd, env);
  }

  setupProcessHandlers(agent: PtyHandle, panelId: string, sessionId: string): void {
    const tail = new TextTail(OUTPUT_TAIL);
    agent.onData((chunk) => {
      tail.append(chunk);
      for (const event of this.parseCliOutput(chunk, panelId, sessionId)) this.tell('output', event);
    });
    agent.onExit((exit) => {
      const entry = this.findEntryOf(agent);
      if (entry) entry[1].exited = true;
      const { signal } = exit;
      inBackground(`[${this.getCliToolName()}] the end of panel ${panelId}`, this.log, () =>
        this.finishExit(agent, panelId, sessionId, {
          exitCode: exitCodeOf(exit),
          signal: signal || null,
          tail: tail.toString(),
        }),
      );
    });
  }

  private async finishExit(
    agent: PtyHandle,
    panelId: string,
    sessionId: string,
    { exitCode, signal, tail }: { exitCode: number; signal: number | null; tail: string },
  ): Promise<void> {
    // Nobody needs to hear that an agent has gone whom they have sent away.
    if (exitCode !== 0 && !this.endedByApplication.has(agent)) {
      const report = tail ? this.handleProcessRuntimeFailure : this.handleProcessStartupFailure;
      await report.call(this, exitCode, signal, panelId, sessionId, readableText(tail));
      if (!isDeliberateTermination(exitCode, signal)) {
        const crash = new Error(`${this.getCliToolName()} process exited (code ${exitCode})`);
        emitSeamError('agent-process-exit', crash, { provider: this.getAgentProvider(), exitCode });
      }
    }
    const entry = this.findEntryOf(agent);
    if (entry) this.processes.delete(entry[0]);
    this.tell('exit', { panelId, sessionId, exitCode, signal });
    await this.cleanupCliResources(panelId, sessionId);
  }

  /** Undefined once a newer process has taken the id. */
  private findEntryOf(agent: PtyHandle): [id: string, entry: CliProcessEntry] | undefined {
    return [...this.processes].find(([, entry]) => entry.process === agent);
  }

  async handleProcessStartupFailure(
    exitCode: number | null,
    signal: number | string | null,
    panelId: string,
    sessionId: string,
    _lastOutput: string,
  ): Promise<void> {
    const tool = this.getCliToolName();
    this.logger?.error(`No output received from ${tool}. This might indicate a startup failure.`);
    this.emitFailureNotice(panelId, sessionId, startupFailure(tool, exitCode, signal));
  }

  async handleProcessRuntimeFailure(
    exitCode: number | null,
    _signal: number | string | null,
    panelId: string,
    sessionId: string,
    output: string,
  ): Promise<void> {
    const tool = this.getCliToolName();
    this.logger?.error(`Last output from ${tool}: ${lastOutput(output)}`);
    this.emitFailureNotice(panelId, sessionId, runtimeFailure(tool, exitCode, output));
  }

  async handleCliNotAvailable({ error }: CliAvailability, panelId: string, sessionId: string): Promise<void> {
    const tool = this.getCliToolName();
    const reason = error ?? 'unknown error';
    this.logger?.error(`${tool} not available: ${reason}`);
    this.logger?.error(`Current PATH: ${process.env.PATH}`);
    this.logger?.error(`Enhanced PATH searched: ${getShellPath()}`);
    const message = `${tool} not available`;
    this.emitFailureNotice(panelId, sessionId, { message, details: this.getCliNotAvailableMessage(reason) });
    const advice =
      this.missingInterpreterAdvice(error) ?? `Please install ${tool} or verify it is in your PATH.`;
    try {
      await this.sessionManager?.addSessionError?.(sessionId, message, `${reason}\n${advice}`);
    } catch (failure) {
      // A run has no session, and its own failure is already on its way.
      this.logger?.warn(
        `${tool} not-available session write skipped for ${sessionId} (no sessions row?): ${errorMessage(failure)}`,
      );
    }
  }

  /** Lanes put their own way of installing here, and the interpreter's advice in its place when there is one. */
  getCliNotAvailableMessage(error: string): string {
    const advice = this.missingInterpreterAdvice(error);
    return unavailableDetails(this.getCliToolName(), error, advice, getShellPath());
  }

  missingInterpreterAdvice(error?: string): string | null {
    return adviceIfInstalled(this.getCliToolName(), error);
  }

  /** Agents that start together share one look. */
  async getCachedAvailability(): Promise<CliAvailability> {
    const cached = this.availabilityCache;
    if (cached && Date.now() - cached.timestamp < this.CACHE_TTL) {
      this.logger?.debug(`Using cached ${this.getCliToolName()} availability check`);
      return cached.result;
    }
    this.availabilityLook ??= this.lookForTool(cached?.result).finally(() => {
      this.availabilityLook = undefined;
    });
    return this.availabilityLook;
  }

  /** On a busy computer a tool may not tell its version in time. One that did before, and is the same, still runs. */
  private async lookForTool(known?: CliAvailability): Promise<CliAvailability> {
    await shellPathKnown();
    const found = await this.testCliAvailability();
    const changedAt = known?.path && changeTimeOf(known.path);
    const isSame = changedAt !== undefined && changedAt === this.knownToolChangedAt;
    const result = !found.available && known && isSame ? known : found;
    this.knownToolChangedAt = result.available && result.path ? changeTimeOf(result.path) : undefined;
    const isKnown = !result.error?.includes(TOO_SLOW); // it may answer the next time
    this.availabilityCache = { result, timestamp: isKnown ? Date.now() : 0 };
    return result;
  }

  async getCliExecutablePath(): Promise<string> {
    const { available, path, error = 'unknown error' } = await this.getCachedAvailability();
    if (available && path) return path;
    throw new Error(`${this.getCliToolName()} CLI not available: ${error}`);
  }

  async getSystemEnvironment(): Promise<Environment> {
    const PATH = agentSearchPath(await findScriptRuntimeExecutable(), getShellPath());
    return { ...process.env, PATH, ...managedTestConcurrencyEnv() };
  }

  /** Writes the text as it is. */
  sendInput(panelId: string, input: string): void {
    const tool = this.getCliToolName();
    const entry = this.processes.get(panelId);
    if (!entry?.process?.write) throw new Error(`No ${tool} process found for panel ${panelId}`);
    if (entry.panelId !== panelId) {
      this.logger?.error(`[${tool}] Panel ID mismatch: process has ${entry.panelId}, expected ${panelId}`);
      throw new Error('Panel ID mismatch: process belongs to different panel');
    }
    this.logger?.debug(`[${tool}] Sending input to panel ${panelId} (session ${entry.sessionId})`);
    entry.process.write(input);
  }

  getProcess(panelId: string): CliProcessEntry | undefined {
    return this.processes.get(panelId);
  }

  isPanelRunning(panelId: string): boolean {
    return this.processes.has(panelId);
  }

  /** A run is the panel of its own agents, however many lanes it has. */
  hasActiveRunForId(runId: string): boolean {
    return [...this.processes].some(
      ([id, entry]) => !entry.exited && (id === runId || entry.panelId === runId),
    );
  }

  /** Lanes that can tell say more. */
  hasTurnInFlightForSession(_sessionId: string): boolean {
    return false;
  }

  /** What agents of the session have left running, such as a server, in their own words. */
  listBackgroundCommands(_sessionId: string): string[] {
    return [];
  }

  /** Starts nothing and reads nothing, so that supervision can ask on every scan. */
  listOwnedProcesses(): OwnedProcess[] {
    const provider = this.getAgentProvider();
    return [...this.processes.values()].flatMap(({ process: agent, exited, ...owner }) =>
      !exited && isRealPid(agent?.pid) ? [{ ...owner, pid: agent.pid, provider }] : [],
    );
  }

  async killAllProcesses(): Promise<void> {
    const ids = [...this.processes.keys()];
    const tool = this.getCliToolName();
    this.logger?.info(`[${tool}] Killing ${ids.length} ${tool} panel processes on shutdown`);
    await Promise.all(ids.map((id) => this.killProcess(id)));
  }

  /** Resolves when the whole tree is gone and the lane has cleaned up; does nothing for an unknown id. */
  async killProcess(id: string): Promise<void> {
    const entry = this.processes.get(id);
    if (!entry) return;
    const { process: agent, panelId, sessionId } = entry;
    if (agent) this.endedByApplication.add(agent);
    if (isRealPid(agent?.pid)) {
      const { onExit } = agent;
      const exitNews = !entry.exited && onExit && new Promise((resolve) => void onExit(resolve));
      await this.killProcessTree(agent.pid, panelId, sessionId);
      await endStrays({ spawnKey: panelId });
      // Whoever hears of it later would take it for the end of the panel's next agent.
      await Promise.race([exitNews, wait(EXIT_NEWS_MS, undefined, { ref: false })]);
    } else {
      agent?.kill?.();
    }
    const current = this.processes.get(id);
    if (current && current !== entry) return; // the old process has cleaned up at its exit
    this.processes.delete(id);
    await this.cleanupCliResources(panelId, sessionId);
  }

  async killProcessTree(pid: number, _panelId: string, _sessionId: string): Promise<void> {
    const descendantPids = await this.getAllDescendantPids(pid);
    await killTree(pid, { descendantPids, graceMs: KILL_GRACE_MS });
  }

  getAllDescendantPids(parentPid: number): Promise<number[]> {
    return collectDescendantPidsAsync(parentPid, {
      posixChildPids: async (pid) => {
        const printed = await this.execAsync(`pgrep -P ${pid} 2>/dev/null || true`);
        const pids = printed.split('\n').map((line) => Number.parseInt(line.trim(), 10));
        return pids.filter((child) => Number.isInteger(child) && child !== pid);
      },
      onWalkError: (error) =>
        this.logger?.warn(`Error getting descendant PIDs for ${parentPid}:`, { error: errorMessage(error) }),
    });
  }

  /** An `error` that nobody listens for would end the program. */
  protected emitError(panelId: string, sessionId: string, error: string): void {
    if (this.listenerCount('error') > 0) this.tell('error', { panelId, sessionId, error });
    else this.logger?.error(`[${this.getCliToolName()}] ${error}`);
  }

  protected emitFailureNotice(panelId: string, sessionId: string, notice: FailureNotice): void {
    const data = { type: 'session', data: { status: 'error', ...notice } };
    this.tell('output', { panelId, sessionId, type: 'json', data, timestamp: new Date() });
  }

  /** A listener that fails must not take the agent along. */
  protected tell<Name extends keyof CliManagerEvents>(name: Name, payload: CliManagerEvents[Name][0]): void {
    emitGuarded(this, name, payload);
  }

  /** For work that has to tell somebody of a failure. */
  protected get log(): LoggerLike {
    return this.logger ?? console;
  }
}

/**
 * Whether the process ended because somebody asked it to: a stopped session, an interrupted turn, the end of
 * the program. SIGKILL is none of them; it may be the system, out of memory.
 */
export function isDeliberateTermination(
  exitCode: number | null | undefined,
  signal: number | string | null | undefined,
): boolean {
  const requested = [1, 2, 15]; // SIGHUP, SIGINT, SIGTERM
  return requested.some((number) => signal === number || exitCode === 128 + number);
}

/** Undefined for a file that is gone. */
const changeTimeOf = (path: string): number | undefined => statSync(path, { throwIfNoEntry: false })?.ctimeMs;

function isRealPid(pid: number | undefined): pid is number {
  return Number.isSafeInteger(pid) && pid! > 0;
}
