/*
 * Starts an OrchSocketServer with the program's own request handling for one test and hands out
 * clients that speak its line protocol. A call runs from callTool through a fresh client, which
 * adds the run's id and a minted token, to the server, which has the token verified by the
 * registry. The answer frame finds its way back to the caller by request id. The server stops when
 * the test finishes, so agentSocket has to be called inside one.
 */
import { connect } from 'node:net';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import {
  type AgentRequestsDeps,
  makeAgentRequests,
  OrchSocketServer,
} from '../../main/src/orchestrator/mcpServer';
import {
  type AnswerFrame,
  parseAnswer,
  requestTypeOf,
  toLine,
  toWire,
} from '../../main/src/orchestrator/mcpServer/frames';
import {
  mintOrchToken,
  orchTokenEnv,
  orchTokenRegistry,
} from '../../main/src/orchestrator/orchTokenRegistry';
import { LineReader } from '../../main/src/utils/lineReader';
import type { DatabaseLike } from '../../shared/types/seams';
import { type RecordingLogger, recordingLogger } from './recordingLogger';
import { temporaryFolder } from './temporaryFolder';

/** A process of a run that writes its lines by itself. */
export interface SocketClient {
  /** Sends the fields with the run's identity, unless they hold another. */
  ask(fields: Record<string, unknown>): Promise<AnswerFrame>;
  /**
   * Sends the text as it stands: no identity is added and no line is ended.
   */
  write(text: string): void;
  close(): void;
  closed: Promise<unknown>;
}

export interface AgentSocket {
  server: OrchSocketServer;
  logger: RecordingLogger;
  /** Calls a registered tool as an agent of the run. A refusal is thrown as "<code>: <message>". */
  callTool<Answer = Record<string, unknown>>(
    runId: string,
    name: string,
    args?: Record<string, unknown>,
    client?: string,
  ): Promise<Answer>;
  connect(runId: string): SocketClient;
  /** What the tool server of an agent of this run is started with. */
  environmentOf(runId: string): Record<string, string>;
}

/** The socket on which agents call back, over the tools that the test has registered. */
export async function agentSocket(
  db: DatabaseLike,
  given: Partial<AgentRequestsDeps> & { endpoint?: string; firstRequestTimeoutMs?: number } = {},
): Promise<AgentSocket> {
  const logger = recordingLogger();
  // What the test gives comes last and so replaces these defaults.
  const serve = makeAgentRequests({
    db,
    logger,
    terminals: {},
    getDefaultAgentPermissionMode: () => 'default',
    ...given,
  });
  const { endpoint = join(temporaryFolder(), 'orch.sock'), firstRequestTimeoutMs } = given;
  const verify = (runId: string, token: unknown) => orchTokenRegistry.verify(runId, token);
  const server = new OrchSocketServer({ endpoint, verify, serve, logger, firstRequestTimeoutMs });
  await server.start();
  onTestFinished(() => server.stop(0));
  return {
    server,
    logger,
    connect: (runId) => socketClient(endpoint, runId),
    environmentOf: (runId) => ({
      HALVORAN_RUN_ID: runId,
      HALVORAN_ORCH_SOCKET: endpoint,
      ...orchTokenEnv(runId),
    }),
    async callTool<Answer>(runId: string, name: string, args = {}, program = 'test') {
      const client = socketClient(endpoint, runId);
      // Type and client come after the arguments, so a tool argument of either name cannot replace
      // them.
      const answer = await client.ask({ ...toWire(args), type: requestTypeOf(name), client: program });
      client.close();
      if (answer.ok) return answer.data as Answer;
      throw new Error(`${answer.error.code}: ${answer.error.message}`);
    },
  };
}

function socketClient(endpoint: string, runId: string): SocketClient {
  const socket = connect(endpoint);
  const lines = new LineReader();
  const waiting = new Map<string, (answer: AnswerFrame) => void>();
  const token = mintOrchToken(runId);
  let lastRequest = 0;
  socket.on('error', () => {}); // "close" follows
  socket.on('data', (chunk) => {
    // A chunk can end in the middle of a line or hold several, hence one reader for the whole life
    // of the socket.
    for (const answer of lines.read(chunk).map(parseAnswer)) {
      if (answer) waiting.get(answer.requestId)?.(answer);
    }
  });
  return {
    closed: new Promise((resolve) => socket.once('close', resolve)),
    close: () => void socket.destroy(),
    write: (text) => void socket.write(text),
    ask(fields) {
      lastRequest += 1;
      const requestId = String(lastRequest);
      // The fields come last, so a test can send another runId or token. A requestId among them
      // would leave the promise below without its answer.
      socket.write(toLine({ requestId, runId, token, ...fields }));
      // Registering after the write is early enough, since the answer arrives in a later turn of
      // the event loop. If the socket closes first, the promise stays pending; `closed` is what
      // tells of that.
      return new Promise((resolve) => waiting.set(requestId, resolve));
    },
  };
}
