/*
 * Runs one OMP process and exchanges JSON lines with it over stdin and stdout. Incoming bytes go
 * through the line decoder and the reassembler to `handleFrame`, which tells the ready frame,
 * responses and events apart. Responses settle the promises in `pendingRequests`, while events
 * reach the listeners first and may then end the active turn. `start` has to come before a
 * handshake, a command or a turn. Whichever way the client leaves the running state, by stop,
 * failure or exit, everyone still waiting is rejected.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { setTimeout as wait } from 'node:timers/promises';
import { assertAgentProviderAllowed } from '../../../../../../shared/agents';
import { isRecord } from '../../../../../../shared/utils/isRecord';
import { errorMessage } from '../../../../utils/errorMessage';
import { signalTree } from '../../../../utils/processTree';
import { TextTail } from '../../../../utils/textTail';
import { FLOODED, FloodWatch, readInTurns } from '../../floodWatch';
import {
  isOmpPiece,
  isOmpReadyFrame,
  isOmpRpcResponse,
  isTerminalAgentEnd,
  normalizeOmpEvent,
  OMP_RPC_MODE_ARGS,
  OMP_RPC_PROTOCOL_VERSION,
  OMP_RPC_PROTOCOL_VERSION_V2,
  type OmpAgentEnd,
  type OmpEvent,
  type OmpReadyFrame,
  type OmpRpcResponse,
  type OmpUiResponse,
} from './contract';
import { OmpRpcCommandError, OmpRpcExitedError, OmpRpcProtocolError, OmpRpcTransportError } from './errors';
import { OMP_MAX_FRAME_BYTES, OmpChunkReassembler, OmpFrameError, OmpLineDecoder } from './framing';
import {
  type OmpModel,
  type OmpSessionState,
  type OmpSessionStats,
  readLastAssistantText,
  readModels,
  readSessionState,
  readSessionStats,
} from './queries';

/**
 * Used for two steps of a stop, after the input is closed and after the first signal. With the
 * defaults, a process that ignores both is given 3000 + 3000 ms, then 2000 ms more after SIGKILL,
 * so 8000 ms in all.
 */
const DEFAULT_STOP_TIMEOUT_MS = 3_000;
const DEFAULT_FORCE_KILL_TIMEOUT_MS = 2_000;
/** An exit and the end of the output arrive in any order. The exit says more, so it gets this long to come first. */
const LAST_WORDS_MS = 200;
const KEPT_STDERR_CHARACTERS = 2_000;

export interface OmpRpcClientOptions {
  command?: string;
  /** `OMP_RPC_MODE_ARGS` or `OMP_RPC_UI_MODE_ARGS`. */
  modeArgs?: readonly string[];
  /**
   * Placed behind `modeArgs` on the command line.
   */
  args?: readonly string[];
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  spawn?: SpawnOmp;
  /**
   * Holds in both directions: for lines that the decoder reads and for frames that `writeFrame`
   * sends.
   */
  maxFrameBytes?: number;
  /** How long each gentle step of a stop may take. */
  stopTimeoutMs?: number;
  forceKillTimeoutMs?: number;
  /**
   * On unless set to false, but without effect when the ready frame does not offer v2.
   */
  negotiateProtocolV2?: boolean;
  /**
   * Subscribed in the constructor, so it hears each event before listeners that are added later.
   */
  onEvent?: (event: OmpEvent) => void;
  /** Hears of every fault, also of those that end nothing. */
  onError?: (error: Error) => void;
  onExit?: (exit: { code: number | null; signal: NodeJS.Signals | null }) => void;
}

/**
 * May throw, which `start` turns into a transport error. A failure after the return has to arrive
 * as the child's "error" event.
 */
export type SpawnOmp = (
  command: string,
  args: readonly string[],
  options: { cwd?: string; env?: NodeJS.ProcessEnv },
) => ChildProcessWithoutNullStreams;

export interface OmpHandshake {
  ready: OmpReadyFrame;
  /**
   * The version in use after the handshake, which can be v1 although `ready` offers v2 as well.
   */
  protocolVersion: number;
}

/** "local" is a prompt that OMP settled without its agent, such as a slash command. */
export type OmpTurnOutcome = { completion: 'agent_end'; agentEnd: OmpAgentEnd } | { completion: 'local' };

/**
 * Nothing leads back to "running". "failed" says that the conversation is over, not that the
 * process is gone, and it stays "failed" after the exit.
 */
type ClientState = 'idle' | 'running' | 'stopping' | 'failed' | 'exited';

/**
 * The two ends of a promise that a later frame, a failure or a stop settles.
 */
interface Waiter<Value> {
  resolve: (value: Value) => void;
  reject: (error: Error) => void;
}

/** One OMP process and the conversation with it. Used once: after a failure or a stop there has to be a new one. */
export class OmpRpcClient {
  private currentState: ClientState = 'idle';
  private child: ChildProcessWithoutNullStreams | undefined;
  private readonly decoder: OmpLineDecoder;
  private readonly reassembler = new OmpChunkReassembler();
  private readonly flood = new FloodWatch();
  /**
   * Source of `lastWords`, which the error for an unexpected exit carries.
   */
  private readonly standardError = new TextTail(KEPT_STDERR_CHARACTERS);
  private readyFrame: OmpReadyFrame | undefined;
  private readyWaiters: Waiter<OmpReadyFrame>[] = [];
  /**
   * Keyed by request id. The command is kept too, so that a failure that comes without an id can
   * still find its request.
   */
  private readonly pendingRequests = new Map<string, Waiter<unknown> & { command: string }>();
  private nextRequestId = 1;
  /**
   * Kept apart from `pendingRequests` because the response to a prompt usually only accepts it,
   * and the turn goes on until an event ends it. One at a time.
   */
  private activeTurn: (Waiter<OmpTurnOutcome> & { promptId: string }) | undefined;
  private readonly eventListeners = new Set<(event: OmpEvent) => void>();
  private exitWaiters: (() => void)[] = [];
  /**
   * Needed beside the state, since a failed client stays "failed" and would not show that its
   * process has ended.
   */
  private hasEnded = false;
  private negotiatedVersion = OMP_RPC_PROTOCOL_VERSION;
  private readonly maxFrameBytes: number;
  private readonly stopTimeoutMs: number;
  private readonly forceKillTimeoutMs: number;

  constructor(private readonly options: OmpRpcClientOptions = {}) {
    this.maxFrameBytes = options.maxFrameBytes ?? OMP_MAX_FRAME_BYTES;
    this.stopTimeoutMs = options.stopTimeoutMs ?? DEFAULT_STOP_TIMEOUT_MS;
    this.forceKillTimeoutMs = options.forceKillTimeoutMs ?? DEFAULT_FORCE_KILL_TIMEOUT_MS;
    if (!Number.isSafeInteger(this.maxFrameBytes) || this.maxFrameBytes <= 0) {
      throw new OmpRpcTransportError('maxFrameBytes must be a positive safe integer');
    }
    // Zero is allowed and makes a stop go on to its next step almost at once.
    for (const name of ['stopTimeoutMs', 'forceKillTimeoutMs'] as const) {
      if (!Number.isSafeInteger(this[name]) || this[name] < 0) {
        throw new OmpRpcTransportError(`${name} must be a non-negative safe integer`);
      }
    }
    this.decoder = new OmpLineDecoder({
      maxFrameBytes: this.maxFrameBytes,
      // Such a line is reported and skipped, and the session goes on. An error thrown by the
      // decoder itself ends the session in `handleStdoutData`.
      onUnparseableLine: (line, error) =>
        this.report(
          new OmpRpcProtocolError(
            `Ignoring unparseable omp rpc line (${errorMessage(error)}): ${line.slice(0, 200)}`,
          ),
        ),
    });
    if (options.onEvent) this.subscribe(options.onEvent);
  }

  get state(): ClientState {
    return this.currentState;
  }

  get pid(): number | undefined {
    return this.child?.pid;
  }

  start(): void {
    // Comes first, so that a refusal leaves the client idle and no process behind.
    assertAgentProviderAllowed('omp', 'the OMP RPC session');
    if (this.currentState !== 'idle') {
      throw new OmpRpcTransportError(`Cannot start omp rpc from ${this.currentState} state`);
    }
    const { command = 'omp', modeArgs = OMP_RPC_MODE_ARGS, args = [], cwd, env } = this.options;
    const start = this.options.spawn ?? spawnOmp;
    try {
      this.child = start(command, [...modeArgs, ...args], { cwd, env });
    } catch (cause) {
      const text = `Failed to spawn omp --mode rpc: ${errorMessage(cause)}`;
      const error = new OmpRpcTransportError(text, { cause });
      // There is no child to signal yet. The call moves the client to "failed", so a second
      // `start` is refused.
      this.fail(error);
      throw error;
    }
    // Set before the streams are bound, because `handleStdoutData` drops whatever arrives in
    // another state.
    this.currentState = 'running';
    this.bindProcess(this.child);
  }

  /** Has no time limit of its own: it ends with the process at the latest. */
  async handshake(): Promise<OmpHandshake> {
    const ready = await this.awaitReady();
    const offered = ready.supportedProtocolVersions;
    // v1 is required even when v2 is offered, since it is what the session stays on when the
    // negotiation fails.
    if (!offered.includes(OMP_RPC_PROTOCOL_VERSION)) {
      const error = new OmpRpcProtocolError(
        `omp rpc ready frame does not support protocol v${OMP_RPC_PROTOCOL_VERSION} (advertised: [${offered.join(', ')}])`,
      );
      this.fail(error);
      throw error;
    }
    const { negotiateProtocolV2 = true } = this.options;
    if (negotiateProtocolV2 && offered.includes(OMP_RPC_PROTOCOL_VERSION_V2)) await this.negotiate();
    return { ready, protocolVersion: this.negotiatedVersion };
  }

  async awaitReady(): Promise<OmpReadyFrame> {
    // Checked before the state, so a frame that has already arrived is still handed out after the
    // process has ended.
    if (this.readyFrame) return this.readyFrame;
    this.requireRunning();
    return new Promise((resolve, reject) => this.readyWaiters.push({ resolve, reject }));
  }

  /** Answers the `data` of the response. */
  async send(command: { type: string; id?: string; [field: string]: unknown }): Promise<unknown> {
    const id = command.id ?? this.createRequestId();
    return new Promise((resolve, reject) => {
      // Registered before the write, so that a failing write or a quick response finds the
      // request.
      this.pendingRequests.set(id, { command: command.type, resolve, reject });
      try {
        this.writeFrame({ ...command, id });
      } catch (error) {
        this.pendingRequests.delete(id);
        // If the write went wrong through `fail`, the request was already rejected there and this
        // has no effect. For a frame over the limit, or a client that is not running, this is the
        // rejection that counts.
        reject(error);
      }
    });
  }

  /** Resolves when the agent rests, or the prompt needed no agent. */
  async runTurn(prompt: string): Promise<OmpTurnOutcome> {
    this.requireRunning();
    if (this.activeTurn) throw new OmpRpcTransportError('omp rpc is already running a turn');
    const promptId = this.createRequestId();
    // The executor runs at once, so the turn is in place before the prompt is sent and no early
    // event can miss it.
    const turn = new Promise<OmpTurnOutcome>((resolve, reject) => {
      this.activeTurn = { promptId, resolve, reject };
    });
    // A successful response leaves the turn open unless it says that no agent was invoked. The
    // same news can also come as a "prompt_result" event; whichever is second finds no turn with
    // this id and does nothing.
    this.send({ type: 'prompt', id: promptId, message: prompt }).then(
      (data) => {
        if (isRecord(data) && data['agentInvoked'] === false) this.endTurnLocally(promptId);
      },
      (error: Error) => this.refuseTurn(promptId, error),
    );
    return turn;
  }

  async abort(): Promise<void> {
    // Waits for the response to the command only. The active turn stays open until its own end
    // arrives.
    await this.send({ type: 'abort' });
  }

  async getLastAssistantText(): Promise<string | null> {
    // Null when the answer holds no text.
    return readLastAssistantText(await this.send({ type: 'get_last_assistant_text' }));
  }

  async getAvailableModels(): Promise<OmpModel[]> {
    return readModels(await this.send({ type: 'get_available_models' }));
  }

  async getState(): Promise<OmpSessionState> {
    return readSessionState(await this.send({ type: 'get_state' }));
  }

  async getSessionStats(): Promise<OmpSessionStats> {
    // Rejects when the token counts are missing as a whole, while a single missing count reads as
    // 0.
    return readSessionStats(await this.send({ type: 'get_session_stats' }));
  }

  sendUiResponse(response: OmpUiResponse): void {
    // Nothing is registered, as no response is awaited. Unlike `send`, it throws directly when the
    // client is not running or the frame is too large.
    this.writeFrame(response);
  }

  /** Answers how to stop listening. */
  subscribe(listener: (event: OmpEvent) => void): () => void {
    // A set, so the same function added twice is called once per event, and one unsubscribe
    // removes it.
    this.eventListeners.add(listener);
    return () => this.eventListeners.delete(listener);
  }

  /**
   * Ends the process from polite to firm, with all that it started. `signal` is what it gets when it goes on although
   * its input has ended.
   */
  async stop(signal: NodeJS.Signals = 'SIGTERM'): Promise<void> {
    switch (this.currentState) {
      case 'idle':
        // A client stopped before its start can no longer be started.
        this.currentState = 'exited';
        return;
      case 'exited':
        return;
      case 'stopping':
        // Another call is already going through the steps, so this one sends no signal. It waits
        // for one step at most and can return before the process has ended.
        await this.waitForExit(this.stopTimeoutMs);
        return;
      case 'failed':
        // `fail` has already tried SIGTERM, so the gentle steps are left out.
        await this.signalAndWait('SIGKILL', 'Failed to force-kill failed omp rpc process');
        return;
      case 'running':
        return this.stopRunning(signal);
    }
  }

  private async stopRunning(signal: NodeJS.Signals): Promise<void> {
    // Has to come first: in this state `fail` ignores errors from closing pipes, and `handleExit`
    // does not report the exit as unexpected.
    this.currentState = 'stopping';
    // Output is no longer read from here on, so no answer could arrive for those who wait.
    this.settleAllPending(new OmpRpcTransportError('omp rpc transport stopped'));
    try {
      this.child?.stdin.end();
    } catch (cause) {
      this.reportFault('Failed to close omp rpc stdin', cause);
    }
    if (await this.waitForExit(this.stopTimeoutMs)) return;
    if (await this.signalAndWait(signal, 'Failed to stop omp rpc process')) return;
    await this.signalAndWait('SIGKILL', 'Failed to force-kill omp rpc process');
  }

  /** True when nothing is left to do: the process has ended, or it cannot be signalled. */
  private async signalAndWait(signal: NodeJS.Signals, fault: string): Promise<boolean> {
    try {
      this.killChild(signal);
    } catch (cause) {
      // Lets a later `stop` go straight to SIGKILL instead of waiting for steps that are no longer
      // under way.
      this.currentState = 'failed';
      this.reportFault(fault, cause);
      return true;
    }
    return this.waitForExit(signal === 'SIGKILL' ? this.forceKillTimeoutMs : this.stopTimeoutMs);
  }

  private async waitForExit(timeoutMs: number): Promise<boolean> {
    // Without a pid the process never came to life, and no exit would wake the waiter.
    if (this.hasEnded || !this.child?.pid) return true;
    const giveUp = new AbortController();
    // After a timeout this entry stays in the list. Waking it later only resolves a promise that
    // has lost its race.
    const exit = new Promise<true>((resolve) => this.exitWaiters.push(() => resolve(true)));
    // Aborting the timer rejects it, which would go unhandled without the catch.
    const timeout = wait(timeoutMs, false as const, { signal: giveUp.signal }).catch(() => false as const);
    const hasExited = await Promise.race([exit, timeout]);
    // Clears the timer when the exit won, as it would otherwise keep the event loop alive until it
    // runs out.
    giveUp.abort();
    return hasExited;
  }

  private bindProcess(child: ChildProcessWithoutNullStreams): void {
    // Node throws an "error" event that has no listener, so each stream and the process itself get
    // a handler, named after its source.
    const failWith = (what: string) => (cause: Error) =>
      this.fail(new OmpRpcTransportError(`omp rpc ${what} failed: ${cause.message}`, { cause }));
    readInTurns(child.stdout, (bytes) => this.handleStdoutData(bytes));
    child.stdout.once('end', () => this.handleStdoutEnd());
    // Decoding in the stream keeps a character whole when its bytes are split over two chunks.
    child.stderr.setEncoding('utf8').on('data', (text: string) => this.standardError.append(text));
    child.stdout.on('error', failWith('stdout'));
    child.stdin.on('error', failWith('stdin'));
    child.stderr.on('error', failWith('stderr'));
    // A command that does not exist usually arrives here, after `start` has returned, and not in
    // its catch block.
    child.on('error', failWith('process'));
    // The exit can come before standard error has been read to its end, and the exit error quotes
    // that text. Handling it waits for the stream to close, but at most 200 ms, since a surviving
    // descendant may hold the stream open.
    child.once('exit', (code, signal) => {
      const explained = new Promise((resolve) => child.stderr.once('close', resolve));
      // A stream that has already closed emits no second "close", so this is checked first.
      const isRead = child.stderr.closed || Promise.race([explained, wait(LAST_WORDS_MS)]);
      void Promise.resolve(isRead).then(() => this.handleExit(code, signal));
    });
  }

  private handleStdoutData(bytes: Buffer): void {
    if (this.currentState !== 'running') return;
    let values: unknown[];
    try {
      values = this.decoder.push(bytes);
    } catch (cause) {
      return this.fail(asProtocolFault(cause, 'stdout decoding failed'));
    }
    for (const value of values) {
      // Checked for each value, because a listener or a fault in the frame before may have ended
      // the session. The rest of the batch is then dropped.
      if (this.currentState !== 'running') return;
      let frame: unknown;
      try {
        frame = this.reassembler.push(value);
      } catch (cause) {
        return this.fail(asProtocolFault(cause, 'stdout decoding failed'));
      }
      // No complete frame to handle yet.
      if (frame === undefined) continue;
      try {
        this.handleFrame(frame);
      } catch (cause) {
        return this.fail(asProtocolFault(cause, 'frame handling failed'));
      }
    }
  }

  private handleStdoutEnd(): void {
    if (this.currentState !== 'running') return;
    // Text left over in the decoder is a line that was cut off.
    const hasIncompleteFrame = this.decoder.end() !== '';
    // `handleExit` may itself wait 200 ms for standard error, so twice that, 400 ms, lets an exit
    // be handled first. Its error has the exit code and the last words, and the check inside then
    // finds the client no longer running.
    setTimeout(() => {
      if (this.currentState !== 'running') return;
      this.fail(
        hasIncompleteFrame
          ? new OmpRpcProtocolError('omp rpc stdout ended with an incomplete frame')
          : new OmpRpcTransportError('omp rpc stdout ended before the process exited'),
      );
    }, 2 * LAST_WORDS_MS);
  }

  private handleFrame(frame: unknown): void {
    if (isOmpReadyFrame(frame)) return this.handleReady(frame);
    // Anything marked as a response stays out of the event path, even when it is malformed.
    if (isRecord(frame) && frame['type'] === 'response') {
      if (isOmpRpcResponse(frame)) this.handleResponse(frame);
      else this.report(new OmpRpcProtocolError('omp rpc emitted a malformed response frame'));
      return;
    }
    const event = normalizeOmpEvent(frame);
    // Pieces skip the flood check altogether. For other events a reached flood ends the session,
    // and the event is not delivered.
    if (!isOmpPiece(event) && this.flood.isReached()) this.fail(new OmpRpcTransportError(FLOODED));
    else this.handleEvent(event);
  }

  private handleReady(frame: OmpReadyFrame): void {
    // The first ready frame stays in force, as a handshake may already rest on it.
    if (this.readyFrame) {
      this.report(new OmpRpcProtocolError('omp rpc emitted a second ready frame'));
      return;
    }
    this.readyFrame = frame;
    for (const { resolve } of this.readyWaiters.splice(0)) resolve(frame);
  }

  private async negotiate(): Promise<void> {
    try {
      await this.send({ type: 'negotiate_protocol', protocolVersion: OMP_RPC_PROTOCOL_VERSION_V2 });
      // Reached only after OMP has accepted, so a refusal leaves v1 in place.
      this.negotiatedVersion = OMP_RPC_PROTOCOL_VERSION_V2;
    } catch (cause) {
      // Only very large frames arrive shortened.
      const text = `omp rpc protocol v2 negotiation failed, staying on v1: ${errorMessage(cause)}`;
      this.report(new OmpRpcProtocolError(text, { cause }));
    }
  }

  private handleResponse(response: OmpRpcResponse): void {
    const { command, id, success, data, error = '', code } = response;
    // Taken out before it is settled, so a second response with the same id finds no request and
    // falls through to the checks below.
    const pending = this.takePendingFor(response);
    if (pending) {
      if (success) pending.resolve(data);
      else pending.reject(new OmpRpcCommandError(command, error, code));
      return;
    }
    // OMP accepts a prompt first and then finds out that it has no sign-in. No "agent_end" follows.
    if (!success && id !== undefined && this.activeTurn?.promptId === id) {
      this.refuseTurn(id, new OmpRpcCommandError(command, error, code));
      return;
    }
    const which = id === undefined ? `command=${command}` : `command=${command}, id=${id}`;
    this.report(new OmpRpcProtocolError(`Ignoring omp rpc response with no matching request (${which})`));
  }

  private takePendingFor({ id, command, success }: OmpRpcResponse): Waiter<unknown> | undefined {
    let match = id;
    // A failure without an id goes to the one request with that command. If two "get_state"
    // requests are waiting, it could belong to either, so neither is rejected and the response is
    // only reported. A success without an id is never matched.
    if (id === undefined && !success) {
      const ofCommand = [...this.pendingRequests].filter(([, pending]) => pending.command === command);
      if (ofCommand.length === 1) match = ofCommand[0]?.[0];
    }
    if (match === undefined) return undefined;
    const pending = this.pendingRequests.get(match);
    this.pendingRequests.delete(match);
    return pending;
  }

  /** Listeners hear of the end before whoever awaits the turn. */
  private handleEvent(event: OmpEvent): void {
    // Goes over a copy, so listeners added or removed during the round do not change who hears
    // this event.
    for (const listener of [...this.eventListeners]) {
      try {
        listener(event);
      } catch (cause) {
        // A listener that throws keeps neither the others from hearing the event nor the turn from
        // ending.
        this.reportFault('omp rpc event listener failed', cause);
      }
    }
    // An "agent_end" that is not terminal is a pause, and the turn stays open. No id is compared
    // here, as only one turn can be active.
    if (event.type === 'agent_end' && isTerminalAgentEnd(event)) {
      this.takeActiveTurn()?.resolve({ completion: 'agent_end', agentEnd: event });
    } else if (event.type === 'prompt_result' && !event.agentInvoked) {
      this.endTurnLocally(event.id);
    }
  }

  private endTurnLocally(promptId: string): void {
    // Comparing the id keeps late news about an earlier prompt from ending the turn that runs now.
    if (this.activeTurn?.promptId === promptId) this.takeActiveTurn()?.resolve({ completion: 'local' });
  }

  private refuseTurn(promptId: string, error: Error): void {
    if (this.activeTurn?.promptId === promptId) this.takeActiveTurn()?.reject(error);
  }

  private takeActiveTurn(): Waiter<OmpTurnOutcome> | undefined {
    const turn = this.activeTurn;
    // Cleared before the caller settles the turn, so it cannot be settled twice and the next one
    // may start.
    this.activeTurn = undefined;
    return turn;
  }

  private handleExit(code: number | null, signal: NodeJS.Signals | null): void {
    this.hasEnded = true;
    // Read before the state changes. Only an exit while running is unexpected, whatever its code,
    // even 0; after a stop or a failure the waiters have already been rejected.
    const wasRunning = this.currentState === 'running';
    if (this.currentState !== 'failed') this.currentState = 'exited';
    if (wasRunning) {
      const error = new OmpRpcExitedError(code, signal, this.lastWords());
      this.settleAllPending(error);
      this.report(error);
    }
    try {
      this.options.onExit?.({ code, signal });
    } catch (cause) {
      this.reportFault('omp rpc exit listener failed', cause);
    }
    // Woken last, so a `stop` that waits here returns after `onExit` has been called.
    for (const wake of this.exitWaiters.splice(0)) wake();
  }

  /** What OMP wrote to standard error, where alone it says why it cannot start. */
  lastWords(): string {
    return this.standardError.toString().trim();
  }

  private writeFrame(frame: object): void {
    this.requireRunning();
    let line: string;
    try {
      // JSON escapes line breaks inside strings, so the one at the end is the only one and marks
      // where the frame stops.
      line = `${JSON.stringify(frame)}\n`;
    } catch (cause) {
      const error = new OmpRpcProtocolError('Failed to encode an omp rpc frame', { cause });
      this.fail(error);
      throw error;
    }
    // Counts bytes, not characters, and includes the line break: {"a":"é"} has 9 characters but
    // makes 11 bytes. A frame of exactly the limit passes; a larger one is refused without ending
    // the session.
    const length = Buffer.byteLength(line);
    if (length > this.maxFrameBytes) {
      throw new OmpRpcProtocolError(
        `omp rpc command exceeds the ${this.maxFrameBytes}-byte frame limit (${length} bytes)`,
      );
    }
    // Returns the error so that a write that throws can pass it on. When the failure arrives later
    // in the callback, `fail` has already rejected the request.
    const failWrite = (cause: unknown) => {
      const text = `Failed to write to omp rpc stdin: ${errorMessage(cause)}`;
      const error = new OmpRpcTransportError(text, { cause });
      this.fail(error);
      return error;
    };
    try {
      this.child?.stdin.write(line, (cause) => {
        if (cause) failWrite(cause);
      });
    } catch (cause) {
      throw failWrite(cause);
    }
  }

  private requireRunning(): void {
    if (this.currentState === 'running') return;
    throw new OmpRpcTransportError(`omp rpc transport is not running (state=${this.currentState})`);
  }

  private createRequestId(): string {
    return `halvoran-${this.nextRequestId++}`;
  }

  /**
   * Rejects open requests, those waiting for the ready frame and the active turn with the same
   * error, and drops any half-assembled frame.
   */
  private settleAllPending(error: Error): void {
    const requests = [...this.pendingRequests.values()];
    this.pendingRequests.clear();
    for (const { reject } of requests) reject(error);
    for (const { reject } of this.readyWaiters.splice(0)) reject(error);
    this.takeActiveTurn()?.reject(error);
    this.reassembler.reset();
  }

  private fail(error: Error): void {
    // The first failure wins, and errors that come while stopping are part of the stop.
    if (['stopping', 'failed', 'exited'].includes(this.currentState)) return;
    // Set before anyone hears of the error, so a further fault raised from there does not start
    // this again.
    this.currentState = 'failed';
    this.settleAllPending(error);
    this.report(error);
    try {
      this.killChild('SIGTERM');
    } catch {
      // `stop` tries again, by force.
    }
  }

  private killChild(signal: NodeJS.Signals): void {
    if (!this.child) return;
    const { pid } = this.child;
    // Signals the whole tree first. The child alone is signalled when there is no pid or the tree
    // could not be reached.
    if (!pid || signalTree(pid, signal) === 'failed') this.child.kill(signal);
  }

  private reportFault(what: string, cause: unknown): void {
    this.report(new OmpRpcTransportError(`${what}: ${errorMessage(cause)}`, { cause }));
  }

  private report(error: Error): void {
    this.options.onError?.(error);
  }
}

/**
 * Used when no `spawn` option is given. All three streams have to be pipes, since the client reads
 * two of them and writes to the third.
 */
const spawnOmp: SpawnOmp = (command, args, options) =>
  spawn(command, args, {
    ...options,
    stdio: ['pipe', 'pipe', 'pipe'],
    windowsHide: true,
    detached: process.platform !== 'win32', // leads a process group, by which everything it starts is ended
  });

/**
 * Keeps the message of a framing error as it is; `what` appears only in the message for other
 * causes.
 */
function asProtocolFault(cause: unknown, what: string): Error {
  return cause instanceof OmpFrameError
    ? new OmpRpcProtocolError(cause.message, { cause })
    : new OmpRpcTransportError(`omp rpc ${what}: ${errorMessage(cause)}`, { cause });
}
