/*
 * Runs one child process and exchanges JSON messages with it, one to a line. Output from stdout is
 * cut into lines, parsed, and passed on by kind: notifications go to a listener, answers settle
 * the promise that waits for them, and requests from Codex go to a handler that may answer later.
 * Everything sent goes through `write`, which throws unless the client is running. Two maps hold
 * the open requests of either side, and failure, exit and stop all empty them. `start` comes
 * first, and `initialize` is left to the caller.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { setTimeout as wait } from 'node:timers/promises';
import { z } from 'zod';
import { assertAgentProviderAllowed } from '../../../../../../shared/agents/providerGuard';
import { errorMessage } from '../../../../utils/errorMessage';
import { LineReader } from '../../../../utils/lineReader';
import { signalTree } from '../../../../utils/processTree';
import { TextTail } from '../../../../utils/textTail';
import { FLOODED, FloodWatch, readInTurns } from '../../floodWatch';
import {
  AppServerEndedError,
  AppServerExitedError,
  AppServerProtocolError,
  AppServerRpcError,
  AppServerTransportError,
} from './errors';
import { type IncomingFrame, parseFrame, type RequestId, type ServerNotification } from './frames';
import {
  cancelServerRequest,
  isServerRequestMethod,
  SERVER_REQUESTS,
  type ServerRequest,
} from './serverRequests';

/** Without the feature Codex refuses its agents the tool by which they ask the user. */
export const CODEX_APP_SERVER_ARGS: readonly string[] = [
  'app-server',
  '-c',
  'features.default_mode_request_user_input=true',
];

/**
 * Counted in bytes for one line without its line break: 67,108,864.
 */
const MAX_FRAME_BYTES = 64 * 1024 * 1024;
/**
 * With the next limit this bounds the stop of a running client: 5,000 ms after the first signal
 * and 2,000 ms after SIGKILL, about 7 seconds in all.
 */
const STOP_TIMEOUT_MS = 5_000;
const FORCE_KILL_TIMEOUT_MS = 2_000;
const STDERR_CHARACTERS = 2_000;
/**
 * The code that JSON-RPC 2.0 reserves for an unknown method.
 */
const METHOD_NOT_FOUND = -32_601;

/**
 * A client goes from `idle` to `running`, and by way of `stopping` to `exited`. An exit nobody
 * asked for leads from `running` straight to `exited`. `failed` is final: a later exit of the
 * process does not change it.
 */
export type AppServerClientState = 'idle' | 'running' | 'stopping' | 'failed' | 'exited';

/**
 * The client uses nothing else of a child, so a custom `spawn` may return any object with these
 * members.
 */
export type AppServerProcess = Pick<ChildProcess, 'pid' | 'kill' | 'on' | 'stdin' | 'stdout' | 'stderr'>;

export interface AppServerExit {
  code: number | null;
  signal: NodeJS.Signals | null;
}

export interface CodexAppServerClientOptions {
  command?: string;
  cwd?: string;
  /** The whole environment of the child. */
  env?: Record<string, string>;
  spawn?: (
    command: string,
    args: readonly string[],
    options: { cwd?: string; env?: Record<string, string> },
  ) => AppServerProcess;
  maxFrameBytes?: number;
  /**
   * Also the longest time a second call of `stop` waits for the first.
   */
  stopTimeoutMs?: number;
  forceKillTimeoutMs?: number;
  /** Must not throw: that ends the process in the middle of a turn. */
  onNotification?: (notification: ServerNotification) => void;
  /** May answer at once or later. A rejection answers that nobody decided. Without it every request hears that. */
  onServerRequest?: (request: ServerRequest) => unknown;
  /**
   * Called for every exit, also after a stop or a failure, and before a waiting `stop` hears of
   * it. A process that never began does not lead here.
   */
  onExit?: (exit: AppServerExit) => void;
  /** Hears of what ended the connection, and also of faults that it survives. */
  onError?: (error: Error) => void;
}

export interface InitializeParams {
  clientInfo: { name: string; title: string; version: string };
  capabilities: {
    experimentalApi: boolean;
    requestAttestation: boolean;
    mcpServerOpenaiFormElicitation?: boolean;
  };
}

/**
 * Zod drops keys that are not listed, so the caller gets these four and no others.
 */
const initializeResult = z.object({
  userAgent: z.string(),
  codexHome: z.string(),
  platformFamily: z.string(),
  platformOs: z.string(),
});
export type InitializeResult = z.infer<typeof initializeResult>;

const rpcFailure = z.object({ code: z.number(), message: z.string(), data: z.unknown().optional() });

/**
 * Kept under its id until the answer comes or the connection ends. The method serves only to name
 * the request in an error.
 */
interface SentRequest {
  method: string;
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

/**
 * One process of `codex app-server`, and the lines of JSON that go to and fro. It knows frames and no conversations.
 *
 * Whatever cannot be read with certainty ends the connection: every open request is rejected, and the process is
 * asked to end with all that it started. A client is never started again.
 */
export class CodexAppServerClient {
  private currentState: AppServerClientState = 'idle';
  private child: AppServerProcess | undefined;
  private readonly lines = new LineReader();
  private readonly flood = new FloodWatch();
  /** Says why a process would not start. */
  private readonly stderr = new TextTail(STDERR_CHARACTERS);
  private lastRequestId = 0;
  private readonly sentRequests = new Map<RequestId, SentRequest>();
  /** What Codex has asked and nobody has answered. */
  private readonly serverRequests = new Map<RequestId, ServerRequest>();
  /**
   * Goes back to `none` when the handshake fails, so it may be tried again as long as the client
   * is running.
   */
  private initialization: 'none' | 'underWay' | 'done' = 'none';
  /**
   * Must stand before `end`. The promise below replaces it while the fields are being set up, and
   * in the other order this empty function would overwrite the resolver.
   */
  private noteEnd = (): void => {};
  /**
   * Resolves when the process is gone or never began, and never rejects. Calling `noteEnd` again
   * does nothing.
   */
  private readonly end = new Promise<void>((resolve) => {
    this.noteEnd = resolve;
  });

  constructor(private readonly options: CodexAppServerClientOptions = {}) {
    // These defaults only let a missing option pass the checks. The real ones are applied where
    // the limits are used.
    const { maxFrameBytes = 1, stopTimeoutMs = 0, forceKillTimeoutMs = 0 } = options;
    if (!Number.isSafeInteger(maxFrameBytes) || maxFrameBytes < 1) {
      throw new AppServerTransportError('maxFrameBytes must be a positive safe integer');
    }
    for (const [name, limitMs] of Object.entries({ stopTimeoutMs, forceKillTimeoutMs })) {
      if (Number.isSafeInteger(limitMs) && limitMs >= 0) continue;
      throw new AppServerTransportError(`${name} must be a non-negative safe integer`);
    }
  }

  get state(): AppServerClientState {
    return this.currentState;
  }

  get isInitialized(): boolean {
    return this.initialization === 'done';
  }

  /** Undefined before the start. */
  get pid(): number | undefined {
    return this.child?.pid;
  }

  start(): void {
    // Stands before any change of state, so a client that was refused stays idle and may be
    // started later.
    assertAgentProviderAllowed('codex', 'the Codex app server');
    if (this.currentState !== 'idle') {
      throw new AppServerTransportError(`Cannot start app-server from ${this.currentState} state`);
    }
    const { command = 'codex', cwd, env, spawn: start = spawnAppServer } = this.options;
    try {
      this.child = start(command, CODEX_APP_SERVER_ARGS, { cwd, env });
      this.currentState = 'running';
      this.listenTo(this.child);
    } catch (cause) {
      // Without a child no exit will ever be heard, and a later `stop` would wait out its whole
      // limit.
      if (!this.child) this.noteEnd();
      throw this.failed(
        new AppServerTransportError(`Failed to spawn Codex app-server: ${errorMessage(cause)}`, { cause }),
      );
    }
  }

  /** The handshake, which succeeds once. */
  async initialize(params: InitializeParams): Promise<InitializeResult> {
    if (this.initialization !== 'none') {
      throw new AppServerProtocolError('Codex app-server initialize may only be sent once');
    }
    // Set before the first await, so a second call in the same turn is refused too.
    this.initialization = 'underWay';
    try {
      const identity = initializeResult.safeParse(await this.sendRequest('initialize', params));
      if (!identity.success) {
        throw this.failed(
          new AppServerProtocolError('Codex app-server returned a malformed initialize result'),
        );
      }
      // Sent before the state becomes `done`: if this write fails, the handshake counts as failed.
      this.sendNotification('initialized');
      this.initialization = 'done';
      return identity.data;
    } finally {
      if (!this.isInitialized) this.initialization = 'none';
    }
  }

  /** The answer is as Codex sent it: whoever asked checks it. */
  async sendRequest(method: string, params?: object): Promise<unknown> {
    if (!method) throw new AppServerProtocolError('RPC request method must not be empty');
    this.assertRunning();
    this.lastRequestId += 1;
    const id = this.lastRequestId;
    return new Promise((resolve, reject) => {
      // Entered before the write. If that fails, `fail` finds the request here and rejects it with
      // the real cause, and the error thrown afterwards no longer matters.
      this.sentRequests.set(id, { method, resolve, reject });
      // JSON leaves out `params` when it is undefined.
      this.write({ id, method, params });
    });
  }

  sendNotification(method: string, params?: object): void {
    // Throws when the client is not running, whereas `sendRequest` rejects.
    this.write({ method, params });
  }

  /** Asks the process to end, then forces it. Resolves when it is gone, or when all that has not helped. */
  async stop(signal: NodeJS.Signals = 'SIGTERM'): Promise<void> {
    const { stopTimeoutMs = STOP_TIMEOUT_MS, forceKillTimeoutMs = FORCE_KILL_TIMEOUT_MS } = this.options;
    switch (this.currentState) {
      case 'idle':
        // A client stopped before its start cannot be started afterwards.
        this.currentState = 'exited';
        return;
      case 'exited':
        return;
      case 'stopping':
        // Sends nothing, even if this call names another signal than the first.
        await this.endsWithin(stopTimeoutMs);
        return;
      case 'failed':
        // `fail` has already sent SIGTERM, so there is no second polite request.
        if (this.signalOrReport('SIGKILL', 'Failed to force-kill failed Codex app-server')) {
          await this.endsWithin(forceKillTimeoutMs);
        }
        return;
    }
    // Comes before the signal, so that `takeExit` sees an intended end and reports no error.
    this.currentState = 'stopping';
    this.dropRequests(new AppServerTransportError('Codex app-server transport stopped'));
    if (!this.signalOrReport(signal, 'Failed to stop Codex app-server')) return;
    if (await this.endsWithin(stopTimeoutMs)) return;
    if (!this.signalOrReport('SIGKILL', 'Failed to force-kill Codex app-server')) return;
    // If even this does not help, the call still returns, and the state remains `stopping`.
    await this.endsWithin(forceKillTimeoutMs);
  }

  private listenTo(child: AppServerProcess): void {
    const { stdin, stdout, stderr } = child;
    if (!stdin || !stdout || !stderr) throw new Error('its standard streams are missing');
    // An `error` event without a listener would be thrown by Node and could end the whole program.
    const failOn = (part: string) => (cause: Error) =>
      this.fail(new AppServerTransportError(`Codex app-server ${part} failed: ${cause.message}`, { cause }));
    stdin.on('error', failOn('stdin'));
    stdout.on('error', failOn('stdout'));
    stderr.on('error', failOn('stderr'));
    readInTurns(stdout, (chunk) => this.readOutput(chunk));
    // Once stdout has ended no answer can arrive, so this is a failure even if the process lives
    // on.
    stdout.on('end', () => this.endOutput());
    stderr.on('data', (chunk: Buffer | string) => this.stderr.append(chunk.toString()));
    child.on('error', (error) => {
      failOn('process')(error);
      if (child.pid === undefined) this.noteEnd(); // it never began, so it will not exit either
    });
    child.on('exit', (code, signal) => this.takeExit({ code, signal }));
  }

  private readOutput(chunk: Buffer): void {
    // What arrives after a stop or a failure is thrown away.
    if (!this.isRunning()) return;
    const { maxFrameBytes = MAX_FRAME_BYTES } = this.options;
    const isTooLong = (bytes: number) => {
      if (bytes > maxFrameBytes) {
        this.fail(new AppServerProtocolError('Codex app-server frame exceeded maxFrameBytes'));
      }
      return bytes > maxFrameBytes;
    };
    for (const ended of this.lines.read(chunk)) {
      if (!this.isRunning()) return; // a listener has stopped the client, or the line before was bad
      const line = ended.endsWith('\r') ? ended.slice(0, -1) : ended;
      if (!isTooLong(Buffer.byteLength(line))) this.readLine(line);
    }
    // Checked after each chunk, so a line that never ends cannot grow without limit. With a limit
    // of 200, 201 bytes without a line break are enough to fail.
    if (this.isRunning()) isTooLong(this.lines.unfinishedBytes);
  }

  private endOutput(): void {
    if (this.lines.unfinishedBytes > 0) {
      this.fail(new AppServerProtocolError('Codex app-server stdout ended with an incomplete frame'));
      return;
    }
    // After a stop this has no effect. While running, whichever is noticed first, the end of
    // stdout or the exit, decides which error the open requests get.
    this.fail(new AppServerEndedError(this.lastWords()));
  }

  private readLine(line: string): void {
    try {
      this.take(parseFrame(line));
    } catch (cause) {
      // Errors of these two kinds keep their wording. Others are wrapped, so the cause stays
      // attached.
      if (cause instanceof AppServerProtocolError || cause instanceof AppServerTransportError) {
        this.fail(cause);
        return;
      }
      const message = `Codex app-server frame handling failed: ${errorMessage(cause)}`;
      this.fail(new AppServerTransportError(message, { cause }));
    }
  }

  /**
   * The methods called here throw when the connection cannot go on, and `readLine` turns that into
   * a failure.
   */
  private take(frame: IncomingFrame): void {
    switch (frame.kind) {
      case 'notification':
        return this.notify(frame.notification);
      case 'request':
        return this.takeServerRequest(frame);
      case 'response':
        return this.settle(frame);
    }
  }

  private notify(notification: ServerNotification): void {
    // Names ending in `delta`, in upper or lower case, are pieces of a longer text. `x/textDelta`
    // never reaches the flood check, while `turn/started` does.
    const isPiece = /delta$/i.test(notification.method);
    if (!isPiece && this.flood.isReached()) throw new AppServerTransportError(FLOODED);
    try {
      this.options.onNotification?.(notification);
    } catch (cause) {
      const message = `Codex app-server notification handler failed: ${errorMessage(cause)}`;
      throw new AppServerTransportError(message, { cause });
    }
  }

  private settle(response: Extract<IncomingFrame, { kind: 'response' }>): void {
    const request = this.sentRequests.get(response.id);
    if (!request) {
      throw new AppServerProtocolError(`Codex app-server responded with unknown request id ${response.id}`);
    }
    // Removed before it is settled, so a second answer with the same id counts as unknown and ends
    // the connection.
    this.sentRequests.delete(response.id);
    if (!('error' in response)) return request.resolve(response.result);
    // `data` is undefined when the error lacks a numeric code or a message.
    const refusal = rpcFailure.safeParse(response.error).data;
    if (refusal) return request.reject(new AppServerRpcError(refusal.message, refusal.code, refusal.data));
    const malformed = new AppServerProtocolError(
      `Codex app-server returned a malformed error for ${request.method}`,
    );
    // Rejected by hand, because the request has left the map and the failure that follows would no
    // longer reach it.
    request.reject(malformed);
    throw malformed;
  }

  private takeServerRequest(frame: Extract<IncomingFrame, { kind: 'request' }>): void {
    const { id, method } = frame;
    if (!isServerRequestMethod(method)) {
      // A method this client does not know is no fault of the connection, which stays open.
      return this.write({ id, error: { code: METHOD_NOT_FOUND, message: `Unknown method ${method}` } });
    }
    // Only open requests count: once answered, an id may come again. The number 0 and the string
    // '0' are different keys.
    if (this.serverRequests.has(id)) {
      throw new AppServerProtocolError(`Codex app-server reused the id ${id} of an open request`);
    }
    const params = SERVER_REQUESTS[method].params.safeParse(frame.params);
    if (!params.success) {
      const message = `Codex app-server sent malformed params for ${method}`;
      throw new AppServerProtocolError(message, { cause: params.error });
    }
    const answer = (outcome: object) => {
      // Compares the request itself and not just its id. That ignores a second answer, an answer
      // after a stop or a failure, when the map is empty, and one that comes after the id was
      // given to a newer request.
      if (this.serverRequests.get(id) !== request) return;
      this.serverRequests.delete(id);
      this.write({ id, ...outcome });
    };
    const request = {
      id,
      method,
      params: params.data,
      respond: (result: object) => answer({ result }),
      reject: (error: object) => answer({ error }),
    } as ServerRequest; // the table joins each method with its params, which the compiler cannot follow
    // Must come before the handler is called, since it may answer at once, and an answer to an
    // unregistered request is dropped.
    this.serverRequests.set(id, request);
    this.hand(request);
  }

  private hand(request: ServerRequest): void {
    const { onServerRequest } = this.options;
    if (!onServerRequest) return cancelServerRequest(request);
    // The async wrapper turns a handler that throws into a rejection, so one `catch` covers both
    // cases.
    const handling = (async () => onServerRequest(request))();
    handling.catch((cause) => {
      // If the handler had answered before it failed, that answer stands.
      cancelServerRequest(request);
      const message = `Codex app-server request handler failed: ${errorMessage(cause)}`;
      this.report(new AppServerTransportError(message, { cause }));
    });
  }

  private write(frame: object): void {
    this.assertRunning();
    const failedWrite = (cause: unknown) =>
      this.failed(
        new AppServerTransportError(`Failed to write to Codex app-server stdin: ${errorMessage(cause)}`, {
          cause,
        }),
      );
    const line = this.encode(frame);
    try {
      // A write can fail in two ways: later, through the callback, which only ends the connection,
      // or at once, which also throws to the caller.
      this.child?.stdin?.write(line, (error) => error && failedWrite(error));
    } catch (cause) {
      throw failedWrite(cause);
    }
  }

  private encode(frame: object): string {
    try {
      // `JSON.stringify` escapes line breaks inside strings, so a frame stays on one line. It
      // throws on cycles and on BigInt values.
      return `${JSON.stringify(frame)}\n`;
    } catch (cause) {
      throw this.failed(new AppServerProtocolError('Failed to encode Codex app-server frame', { cause }));
    }
  }

  private takeExit(exit: AppServerExit): void {
    // An exit while running is a fault whatever its code, even 0. After a failure the state is
    // left alone.
    if (this.isRunning()) {
      const error = new AppServerExitedError(exit.code, exit.signal, this.lastWords());
      this.currentState = 'exited';
      this.dropRequests(error);
      this.report(error);
    } else if (this.currentState === 'stopping') this.currentState = 'exited';
    try {
      this.options.onExit?.(exit);
    } catch (error) {
      // A listener that throws must not keep `noteEnd` from being called, or `stop` would wait
      // until its limit.
      this.report(error instanceof Error ? error : new Error(String(error)));
    }
    this.noteEnd();
  }

  /** The first failure counts. */
  private fail(error: Error): void {
    // `idle` is let through for a spawn that threw before the client was running.
    if (this.currentState !== 'idle' && !this.isRunning()) return;
    // Changed before anybody is told, so a listener that calls back into the client finds it
    // failed and cannot cause a second report.
    this.currentState = 'failed';
    this.dropRequests(error);
    this.report(error);
    try {
      this.signal('SIGTERM');
    } catch {
      // The connection has failed already, and `stop` ends the process by force.
    }
  }

  /**
   * Returns the error so that a caller can end the connection and throw in one statement.
   */
  private failed<Failure extends Error>(error: Failure): Failure {
    this.fail(error);
    return error;
  }

  private dropRequests(error: Error): void {
    // Copied first, because the map is emptied before the callers are told.
    const requests = [...this.sentRequests.values()];
    this.sentRequests.clear();
    this.serverRequests.clear();
    for (const { reject } of requests) reject(error);
  }

  private report(error: Error): void {
    try {
      this.options.onError?.(error);
    } catch {
      // There is nobody left to tell, and the streams must go on.
    }
  }

  /**
   * False means that no signal went out and that waiting for the end is pointless. The client then
   * counts as failed, even in the middle of a stop.
   */
  private signalOrReport(signal: NodeJS.Signals, failure: string): boolean {
    try {
      this.signal(signal);
      return true;
    } catch (cause) {
      this.currentState = 'failed';
      this.report(new AppServerTransportError(`${failure}: ${errorMessage(cause)}`, { cause }));
      return false;
    }
  }

  /** Reaches the tool servers that Codex starts as well. */
  private signal(signal: NodeJS.Signals): void {
    const { child } = this;
    // Without a pid, or when the tree cannot be reached, the signal goes to the child alone.
    if (child?.pid && signalTree(child.pid, signal) !== 'failed') return;
    child?.kill(signal);
  }

  private async endsWithin(limitMs: number): Promise<boolean> {
    const patience = new AbortController();
    // The controller serves as the options object, since `wait` looks only for its `signal`
    // property. Aborting rejects the timer, and the `catch` turns that into false.
    const timeUp = wait(limitMs, false, patience).catch(() => false);
    const hasEnded = await Promise.race([this.end.then(() => true), timeUp]);
    // Clears the timer, which would otherwise keep Node alive until the limit.
    patience.abort();
    return hasEnded;
  }

  /**
   * What the process last wrote to stderr becomes the cause of the error. If it wrote nothing, the
   * error gets no cause.
   */
  private lastWords(): ErrorOptions {
    const said = this.stderr.toString().trim();
    return said ? { cause: new Error(said) } : {};
  }

  private assertRunning(): void {
    if (this.isRunning()) return;
    throw new AppServerTransportError(`Codex app-server is not running (${this.currentState})`);
  }

  /**
   * As a call, this can be asked again after a listener has run, without the compiler relying on
   * the earlier answer.
   */
  private isRunning(): boolean {
    return this.currentState === 'running';
  }
}

/** A process group of its own lets the whole tree be ended. On Windows that would open a console window. */
function spawnAppServer(
  command: string,
  args: readonly string[],
  options: { cwd?: string; env?: Record<string, string> },
): AppServerProcess {
  // The caller's options are spread first, so they cannot replace the pipes that the client needs.
  // If `env` is undefined, Node gives the child the environment of this process.
  return spawn(command, args, {
    ...options,
    stdio: 'pipe',
    windowsHide: true,
    detached: process.platform !== 'win32',
  });
}
