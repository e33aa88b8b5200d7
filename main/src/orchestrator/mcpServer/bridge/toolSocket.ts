/*
 * Carries requests to the program over one shared socket that is opened on first use. `request`
 * writes a single line and leaves its resolver in `open` under the request id. An answer, an abort
 * or the closing of the socket takes that entry out again, and whichever comes first decides the
 * outcome. A connection that fails or breaks is reported as an outcome, not thrown.
 */
import { connect, type Socket } from 'node:net';
import { LineReader } from '../../../utils/lineReader';
import { CANCEL_REQUEST, parseAnswer, type RequestOutcome, toLine } from '../frames';

export interface ToolSocketIdentity {
  socketPath: string;
  runId: string;
  token: string;
  spawnKey: string;
}

/** What an agent's processes are started with, so that they can speak for it. */
export const IDENTITY_VARIABLES = [
  'HALVORAN_ORCH_SOCKET',
  'HALVORAN_RUN_ID',
  'HALVORAN_ORCH_TOKEN',
  'HALVORAN_SPAWN_KEY',
] as const;

export function identityFrom(env: NodeJS.ProcessEnv): ToolSocketIdentity {
  // The values are taken by position, so these names must stay in the order of
  // `IDENTITY_VARIABLES`. A variable that is not set becomes "".
  const [socketPath = '', runId = '', token = '', spawnKey = ''] = IDENTITY_VARIABLES.map(
    (name) => env[name],
  );
  return { socketPath, runId, token, spawnKey };
}

/**
 * Returned before anything is written, so repeating the request cannot carry it out twice; listing
 * the tools relies on this code for its retries.
 */
const UNREACHABLE: RequestOutcome = {
  ok: false,
  error: {
    code: 'unreachable',
    message:
      'Halvoran does not answer, so nothing was done. Try once more; if that fails too, go on without it.',
  },
};

const NO_ANSWER: RequestOutcome = {
  ok: false,
  error: {
    code: 'no_answer',
    message:
      'The connection to Halvoran broke. The call may have been carried out: check before you repeat this.',
  },
};

const CANCELED: RequestOutcome = {
  ok: false,
  error: { code: 'canceled', message: 'The call was canceled.' },
};

/** The agent's end of the socket. A request is sent once at most, whatever becomes of its connection. */
export class ToolSocket {
  /**
   * Holding the promise instead of the socket lets requests that arrive during connecting share
   * one attempt.
   */
  private connection: Promise<Socket> | undefined;
  private readonly open = new Map<string, (outcome: RequestOutcome) => void>();
  private lastRequest = 0;

  constructor(private readonly identity: ToolSocketIdentity) {}

  async request(
    type: string,
    client: string,
    fields: Record<string, unknown> = {},
    signal?: AbortSignal,
  ): Promise<RequestOutcome> {
    let socket: Socket;
    try {
      socket = await (this.connection ??= this.connect());
    } catch {
      return UNREACHABLE;
    }
    // An abort during connecting has already fired and would not reach a listener added below.
    if (signal?.aborted) return CANCELED;
    const requestId = this.send(socket, type, client, fields);
    return new Promise((resolve) => {
      this.open.set(requestId, resolve);
      signal?.addEventListener('abort', () => {
        // A request that is already settled has no entry, so a late abort sends nothing.
        if (!this.open.delete(requestId)) return;
        this.send(socket, CANCEL_REQUEST, client, { cancels: requestId });
        resolve(CANCELED);
      });
    });
  }

  /** The open connection keeps a process alive. */
  close(): void {
    void this.connection?.then((socket) => socket.destroy()).catch(() => {}); // there is none to close
  }

  private send(socket: Socket, type: string, client: string, fields: Record<string, unknown>): string {
    this.lastRequest += 1;
    const requestId = String(this.lastRequest);
    const { runId, token, spawnKey } = this.identity;
    // The frame's own keys come after `fields`, so an argument of the same name cannot replace
    // them.
    socket.write(toLine({ ...fields, type, requestId, runId, token, client, spawnKey }));
    return requestId;
  }

  private connect(): Promise<Socket> {
    return new Promise((resolve, reject) => {
      const socket = connect(this.identity.socketPath, () => resolve(socket));
      const lines = new LineReader();
      socket.on('data', (chunk) => {
        for (const line of lines.read(chunk)) this.settle(line);
      });
      // Once connected, the rejection has no effect, but without a listener an error would end the
      // process.
      socket.on('error', reject);
      socket.on('close', () => {
        // A failed attempt closes too, so the next request connects anew instead of meeting the
        // old rejection.
        this.connection = undefined;
        for (const resolveRequest of this.open.values()) resolveRequest(NO_ANSWER);
        this.open.clear();
      });
    });
  }

  private settle(line: string): void {
    const answer = parseAnswer(line);
    const resolve = answer && this.open.get(answer.requestId);
    if (!resolve) return; // it was canceled meanwhile
    this.open.delete(answer.requestId);
    resolve(answer);
  }
}
