/*
 * Checks the socket server from the side of the processes that connect to it: waiting and canceled
 * requests, malformed input, proof of identity and the replacement of its socket. The first three
 * tests get a database, a run and two tools from `runWithTools`. The last one builds bare servers,
 * each inside a lifecycle, because it is about the socket's file and not about calls. In the
 * tests, `process` is a connection and hides Node's global of that name.
 */
import { once } from 'node:events';
import { connect } from 'node:net';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { z } from 'zod';
import {
  eventually,
  insertRun,
  migratedDatabase,
  recordingLogger,
  temporaryFolder,
} from '../../../../test/builders';
import { agentSocket } from '../../../../test/builders/agentSocket';
import { OrchestratorHealth, SOCKET_PATH_LOST_ERROR } from '../orchestratorHealth';
import { McpServerLifecycle } from './mcpServerLifecycle';
import { OrchSocketServer } from './orchSocketServer';
import { registerAgentTool } from './toolRegistry';

/**
 * The types follow from the tool names: `halvoran_get_run` is asked for as `mcp-get-run`.
 */
const QUICK = { type: 'mcp-get-run' };
const ENDLESS = { type: 'mcp-report-finding' };

/** A run with a tool that answers at once, and one that waits until nobody wants its answer any more. */
async function runWithTools(firstRequestTimeoutMs?: number) {
  const db = migratedDatabase();
  const aborted: string[] = [];
  const tool = { callers: ['flow'], access: 'read', description: '', input: z.object({}) } as const;
  registerAgentTool({ ...tool, name: 'halvoran_get_run', handler: (_, { runId }) => ({ runId }) });
  registerAgentTool({
    ...tool,
    name: 'halvoran_report_finding',
    // The promise never settles, so each entry in `aborted` stands for one request whose signal
    // fired.
    handler: (_, { runId }, signal) =>
      new Promise(() => signal.addEventListener('abort', () => void aborted.push(runId))),
  });
  const runId = insertRun(db);
  return { db, runId, aborted, ...(await agentSocket(db, { firstRequestTimeoutMs })) };
}

test('one request may wait for hours while others go through, until it is canceled or its process ends', async () => {
  const { runId, aborted, connect, server } = await runWithTools();
  const process = connect(runId);
  const answered: unknown[] = [];
  // Two requests wait, so that one can be canceled by its id and the other is left for the closing
  // of the connection.
  for (const requestId of ['first', 'second']) {
    void process.ask({ ...ENDLESS, requestId }).then((answer) => answered.push(answer));
  }
  expect(await process.ask(QUICK)).toMatchObject({ ok: true, data: { runId } });
  expect([server.getConnectionCount(), server.getRunBindingCounts()]).toEqual([1, { [runId]: 1 }]);

  void process.ask({ type: 'mcp-cancel', cancels: 'first' });
  await eventually(() => aborted).toEqual([runId]);
  process.close();
  // The second entry can only come from the close, as the cancel named `first` alone.
  await eventually(() => aborted).toEqual([runId, runId]);
  expect([server.getConnectionCount(), answered]).toEqual([0, []]);
});

// The first text is a complete line but no valid JSON, the second never completes a line, and the
// third leaves only the time limit for a first request to end the connection.
test.each<[string, string | Buffer]>([
  ['half a line', '{"type":"mcp-get-run",\n'],
  ['9 MiB without a line feed', Buffer.alloc(9 * 1024 * 1024, 'a')],
  ['nothing at all', ''],
])('a process that sends %s is cut off, and others notice nothing', async (_, text) => {
  const { runId, connect } = await runWithTools(300);
  const neighbour = connect(runId);
  // Asking now gets the neighbour's first request done within the 300 ms, so that limit does not
  // apply to it later.
  await neighbour.ask(QUICK);
  const process = connect(runId);
  process.write(text as string);
  await process.closed;
  expect(await neighbour.ask(QUICK)).toMatchObject({ ok: true });
});

test('a process speaks for its own run and for no other', async () => {
  const { db, runId, connect } = await runWithTools();
  const other = insertRun(db);
  const process = connect(runId);
  expect(await process.ask(QUICK)).toMatchObject({ ok: true });

  const stranger = connect(other);
  expect(await stranger.ask(QUICK)).toMatchObject({ ok: true, data: { runId: other } });
  // The connection has just spoken for `other`; naming another run afterwards is refused and also
  // ends it.
  expect(await stranger.ask({ ...QUICK, runId })).toMatchObject({
    ok: false,
    error: { code: 'unauthorized' },
  });
  await stranger.closed;
  for (const token of ['', undefined, 'f'.repeat(64)]) {
    const liar = connect(runId);
    expect(await liar.ask({ ...QUICK, token })).toMatchObject({ error: { code: 'unauthorized' } });
    await liar.closed;
  }
  // The refusals concerned other connections to the same run, so this one must still work.
  expect(await process.ask(QUICK)).toMatchObject({ ok: true });
});

test('a server whose socket was replaced says so, and leaves the newer one alone when it ends', async () => {
  const logger = recordingLogger();
  const endpoint = join(temporaryFolder(), 'orch.sock');
  // `verify` accepts everyone and `serve` answers null, since no request is sent here. The delay
  // of 1 ms keeps the retries short.
  const serverOn = (path: string) => {
    const socketServer = new OrchSocketServer({
      endpoint: path,
      verify: () => true,
      serve: async () => ({ ok: true, data: null }),
      logger,
    });
    return new McpServerLifecycle({ socketServer, scriptPath: '/tools.cjs', logger, restartDelayMs: 1 });
  };
  const [older, newer] = [serverOn(endpoint), serverOn(endpoint)];
  await older.start();
  const health = new OrchestratorHealth(older);
  expect(health.getMcpServerStatus()).toEqual({ status: 'running', restartAttempts: 0 });
  await newer.start();
  // The newer server has renamed its socket over the shared path, so the file there is no longer
  // the one that the older server bound. Health reports a failure although the older server still
  // runs.
  expect(health.getMcpServerStatus()).toMatchObject({ status: 'failed', lastError: SOCKET_PATH_LOST_ERROR });

  await older.stop();
  expect([older.getStatus(), newer.isSocketPathLost()]).toEqual(['stopped', false]);
  const process = connect(endpoint);
  await once(process, 'connect');
  // Stopping waits up to three seconds for open connections, so this one is ended first.
  process.destroy();
  await newer.stop();
  // The newer server found its own file at the path and removed it, which also counts as lost.
  expect(newer.isSocketPathLost()).toBe(true);

  const homeless = serverOn(join(endpoint, 'no-folder', 'orch.sock'));
  await expect(homeless.start()).rejects.toThrow(/EACCES|ENOTDIR|EINVAL/);
  // The first try and three retries fail, four in all; the last error is then thrown on and the
  // counter stays at 3.
  expect([homeless.getStatus(), homeless.getRestartAttempts()]).toEqual(['failed', 3]);
});
