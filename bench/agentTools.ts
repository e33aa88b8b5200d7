/**
 * What it costs that agents reach the program's tools over a bridge and a socket, and what many agents at once do to
 * the main process.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { createRequire } from 'node:module';
import { type AddressInfo, connect } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { fileURLToPath } from 'node:url';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { CallToolRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import { DatabaseService } from '../main/src/database/database';
import { registerBacklogTools } from '../main/src/orchestrator/backlog/agentTools';
import { makeLoggerLike } from '../main/src/orchestrator/loggerLike';
import { makeAgentRequests, OrchSocketServer } from '../main/src/orchestrator/mcpServer';
import { toLine } from '../main/src/orchestrator/mcpServer/frames';
import { orchTokenEnv, orchTokenRegistry } from '../main/src/orchestrator/orchTokenRegistry';
import { TaskChangeRouter } from '../main/src/orchestrator/taskChangeRouter';
import { agentEnvironment } from '../test/agents';
import { median, report, timeAsync } from './tools/measure';

const CONNECTIONS = 200;
const CALLS = 50;
/**
 * The tool the clients call by name. The load test goes around this name and sends its frames
 * straight to the socket.
 */
const TOOL = 'halvoran_get_task';
const self = fileURLToPath(import.meta.url);

const [, , role] = process.argv;
// The script starts itself again in two roles. As 'echo' it is the tool server to compare with,
// and as 'agents' it is the crowd of connections. Without a role it runs the measurements and
// starts the others as child processes.
if (role === 'echo') await answerAtOnce();
else if (role === 'agents') await callFromManyConnections();
else await measure();

async function measure(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
  const service = new DatabaseService(join(folder, 'sessions.db'));
  // spawnSync does not throw when the build ends with an error, so the status is checked by hand.
  // Going on would only fail later, when the bridge script is not found.
  const build = spawnSync(process.execPath, ['scripts/build.mjs', '--out', join(folder, 'program')]);
  if (build.status !== 0) throw new Error(String(build.stderr));
  const script = join(folder, 'program/main/orchestrator/mcpServer/bridge/agentToolServer.cjs');
  const { runId, taskId, db } = await boardWithRun(service);
  const logger = makeLoggerLike();
  const endpoint = join(folder, 'orch.sock');
  // The server runs in this very process. That is why measureManyAgents can read its event loop
  // delay and its heap here, while the clients live in processes of their own.
  const server = new OrchSocketServer({
    endpoint,
    verify: (id, token) => orchTokenRegistry.verify(id, token),
    serve: makeAgentRequests({ db, logger, terminals: {}, getDefaultAgentPermissionMode: () => 'default' }),
    logger,
  });
  await server.start();
  // The bridge and the crowd get the run, the socket and the token through their environment. The
  // token is made out for the same run that the board has stored as running.
  const env = { HALVORAN_RUN_ID: runId, HALVORAN_ORCH_SOCKET: endpoint, ...orchTokenEnv(runId) };
  try {
    await measureCalls(script, env, taskId);
    await measureManyAgents(env, taskId);
    await measureFirstRequest(folder, script, env);
  } finally {
    // The order matters: the server stops before the database that its requests read is closed,
    // and the folder with socket, database and program goes last.
    await server.stop(0);
    service.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

async function boardWithRun(service: DatabaseService) {
  service.initialize();
  const db = service.getDb();
  const projectId = service.createProject('Bench', '/bench').id;
  const logger = makeLoggerLike();
  const backlog = TaskChangeRouter.initialize(db, { logger });
  registerBacklogTools({ db, logger });
  // 29 characters repeated 50 times make a body of 1,450 characters, so an answer carries a text
  // of some length and not just a title.
  const body = 'What is to be done, and why. '.repeat(50);
  const task = { entityType: 'task', actor: 'user', title: 'Checkout', body } as const;
  const { taskId } = await backlog.applyChange(projectId, task);
  const runId = 'b'.repeat(32);
  // The workflow comes first, because the row of the run names it in workflow_id.
  db.prepare(`INSERT INTO workflows (id, name) VALUES ('bench', 'bench')`).run();
  db.prepare(
    `INSERT INTO workflow_runs (id, workflow_id, project_id, status) VALUES (?, 'bench', ?, 'running')`,
  ).run(runId, projectId);
  return { db, runId, taskId };
}

async function measureCalls(script: string, env: Record<string, string>, taskId: string): Promise<void> {
  // The transport starts the given script as a child and speaks with it over stdin and stdout.
  // Both servers are reached in this way, so starting and framing are alike for them.
  const start = async (args: string[]) => {
    const client = new Client({ name: 'claude-code', version: '1' });
    await client.connect(new StdioClientTransport({ command: process.execPath, args, env }));
    return client;
  };
  const [bridge, echo] = [await start([script]), await start([self, 'echo'])];
  const call = { name: TOOL, arguments: { task_id: taskId } };
  const ours: number[] = [];
  const baseline: number[] = [];
  // In turns, so that a busy moment of the machine meets both.
  for (let round = 0; round < 1_000; round++) {
    // The next call waits for the answer to this one, so the numbers are round trips of single
    // calls and not throughput under load.
    ours.push(await timeAsync(() => bridge.callTool(call)));
    baseline.push(await timeAsync(() => echo.callTool(call)));
  }
  await Promise.all([bridge.close(), echo.close()]);
  report(
    'a task through bridge and socket, against an echo in the bridge',
    median(ours),
    median(baseline),
    3,
  );
}

/**
 * Sends the arguments back as text without touching socket or database. What remains is the cost
 * of the protocol and of a Node process behind a pipe, which is what the other server is compared
 * with.
 */
async function answerAtOnce(): Promise<void> {
  const server = new Server({ name: 'echo', version: '1' }, { capabilities: { tools: {} } });
  server.setRequestHandler(CallToolRequestSchema, ({ params }) => ({
    content: [{ type: 'text', text: JSON.stringify(params.arguments) }],
  }));
  // When the client closes the pipe, this process ends itself and does not outlive the
  // measurement.
  process.stdin.on('end', () => process.exit());
  await server.connect(new StdioServerTransport());
}

/**
 * Runs the same crowd twice. The first round warms up the server and gives the memory to compare
 * with; the second is the one whose answers, delay and memory are reported. Without the first,
 * memory that is taken once and kept would look like growth.
 */
async function measureManyAgents(env: Record<string, string>, taskId: string): Promise<void> {
  const round = async () => {
    // The crowd has its own process, so that its work with 200 sockets does not hold up the event
    // loop that is being watched.
    const agents = spawn(process.execPath, [self, 'agents'], {
      env: { ...env, TASK_ID: taskId },
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    let answers = '';
    agents.stdout.on('data', (chunk) => {
      answers += chunk;
    });
    // 'close' comes after the output has been read to its end, whereas 'exit' may come earlier,
    // when part of the number is still in the pipe.
    await once(agents, 'close');
    gc?.();
    return { answers: Number(answers), heap: process.memoryUsage().heapUsed };
  };
  const { heap: before } = await round();
  const delay = monitorEventLoopDelay({ resolution: 1 });
  // Switched on only after the warm-up, so that delays of the first round do not count.
  delay.enable();
  const { answers, heap: after } = await round();
  delay.disable();
  report('answers to 200 connections with 50 calls each', CONNECTIONS * CALLS, answers, 1, 'calls');
  // The histogram counts in nanoseconds: a longest delay of 42,000,000 becomes 42 ms and is held
  // against 50.
  report('the longest that the event loop was late, against 50 ms', delay.max / 1e6, 50, 1);
  report('memory after them, against before', after / 1e6, before / 1e6, 1.05, 'MB');
}

/** All calls of a connection are under way at once. Prints how many were answered. */
async function callFromManyConnections(): Promise<void> {
  const {
    HALVORAN_RUN_ID: runId,
    HALVORAN_ORCH_SOCKET: endpoint = '',
    HALVORAN_ORCH_TOKEN: token,
  } = process.env;
  // These frames are written to the socket directly, without the bridge, so run and token have to
  // be part of every request.
  const request = { type: 'mcp-get-task', runId, token, taskId: process.env.TASK_ID };
  // The ids run from '0' to '49' within a connection. All connections send the same 50 lines,
  // which are built once.
  const requests = Array.from({ length: CALLS }, (_, id) => toLine({ ...request, requestId: String(id) }));
  const counts = Array.from({ length: CONNECTIONS }, async () => {
    // One write carries all 50 lines, so the server gets them without waiting for answers in
    // between.
    const socket = connect(endpoint, () => socket.write(requests.join('')));
    let answers = 0;
    for await (const chunk of socket) {
      answers += String(chunk).split('"ok":true').length - 1;
      // Leaving the loop early destroys the socket. Otherwise the loop would go on until the
      // server closes the connection, and the process could not finish its sum.
      if (answers === CALLS) break;
    }
    return answers;
  });
  // This sum has to be the only output, because the parent turns everything it reads from stdout
  // into one number.
  console.log((await Promise.all(counts)).reduce((sum, count) => sum + count));
}

/** From the start of the agent to its first question to the model, with the tool server and without. */
async function measureFirstRequest(
  folder: string,
  script: string,
  env: Record<string, string>,
): Promise<void> {
  // The model server outlives the single starts, so its handler calls whatever function stands
  // here at the moment. Every start puts in its own, and further requests after the first do
  // nothing, since a promise settles once.
  let asked = () => {};
  const model = createServer((request, response) => {
    if (request.url?.startsWith('/v1/messages')) asked();
    // The agent never gets a real answer. The measurement ends with the arrival of its question,
    // and the agent is killed right after.
    response.writeHead(404).end('{}');
  });
  model.listen(0, '127.0.0.1');
  await once(model, 'listening');
  const url = `http://127.0.0.1:${(model.address() as AddressInfo).port}`;
  const servers = join(folder, 'servers.json');
  const halvoran = { command: process.execPath, args: [script], env };

  // Resolves packages as if from the folder test/agents, where the agent is installed, and not
  // from the folder of this script.
  const installed = createRequire(resolve('test/agents/package.json'));
  // The executable comes in a package for each platform, on Linux with an x64 processor for
  // example the one that ends in -linux-x64.
  const sdk = `@anthropic-ai/claude-agent-sdk-${process.platform}-${process.arch}`;
  const claude = join(dirname(installed.resolve(`${sdk}/package.json`)), 'claude');
  const start = async (mcpServers: object) => {
    // Both kinds of start pass the same option and the same file, and only its content differs. It
    // has to be written before the agent is spawned, which reads it.
    writeFileSync(servers, JSON.stringify({ mcpServers }));
    // The promise is made before the agent starts, so its first request cannot arrive while the
    // function of an earlier round is still in place.
    const firstRequest = new Promise<void>((done) => {
      asked = done;
    });
    const agent = spawn(claude, ['--print', '--mcp-config', servers, '--', 'Go'], {
      cwd: folder,
      env: agentEnvironment(url, folder),
      stdio: 'ignore',
    });
    const duration = await timeAsync(() => firstRequest);
    agent.kill('SIGKILL');
    // Waits until the killed agent is gone, so that two of them never compete for the processor.
    await once(agent, 'exit');
    return duration;
  };
  // The first start is thrown away, since it also pays for files that are not yet in the memory of
  // the system.
  await start({});
  const delays: number[] = [];
  // A round starts the agent without the tool server and then with it, and keeps the difference.
  // With 900 ms and 1,100 ms it is -900 + 1,100 = 200 ms. The median of nine differences passes
  // over single outliers.
  for (let round = 0; round < 9; round++) delays.push(-(await start({})) + (await start({ halvoran })));
  model.close();
  report('what the tool server adds to the start of an agent, against 300 ms', median(delays), 300, 1);
}
