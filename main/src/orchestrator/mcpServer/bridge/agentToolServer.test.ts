/*
 * Runs the built tool server as a child process, the way an agent does, while the socket server
 * and the database live in the test's own process. A call goes from the client over stdio to the
 * script, from there through the socket to the tool's handler, and back. The handler notes what
 * reaches it in arrays that are renewed before each test, so a test can tell a refused call from
 * one that was carried out. The last two tests put whole agents in front, with a scripted model
 * deciding what they call.
 */
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import type Database from 'better-sqlite3';
import { beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import { z } from 'zod';
import { agentEnvironment, codexExecutable, settleCodexHome } from '../../../../../test/agents';
import { claudeLane } from '../../../../../test/agents/claudeLane';
import { builtProgram } from '../../../../../test/build';
import { eventually, insertRun, migratedDatabase, temporaryFolder } from '../../../../../test/builders';
import { agentSocket } from '../../../../../test/builders/agentSocket';
import { answersToolCall, scriptedModel } from '../../../../../test/model/scriptedModel';
import { registerFindingTools } from '../../inbox/agentTools';
import { selectProjectFindings } from '../../inbox/findings';
import { orchTokenRegistry } from '../../orchTokenRegistry';
import { registerAgentTool } from '../toolRegistry';

const TOOL = 'halvoran_report_finding';
const run = promisify(execFile);

let script: string;
let db: Database.Database;
let runId: string;
/** The titles that have reached the tool, and those whose call nobody waits for any more. */
let reported: string[];
let aborted: string[];

// The script is built once and shared; the database, the run and the arrays are new for each test.
beforeAll(async () => {
  script = join(await builtProgram(), 'main/orchestrator/mcpServer/bridge/agentToolServer.cjs');
});

beforeEach(() => {
  db = migratedDatabase();
  runId = insertRun(db);
  reported = [];
  aborted = [];
  registerAgentTool({
    name: TOOL,
    callers: ['flow'],
    access: 'write',
    upfront: true,
    description: 'Reports a finding.',
    input: z.object({ title: z.string() }),
    handler: ({ title }, { maxAnswer }, signal) => {
      reported.push(title);
      // The promise for "slow" never settles. That keeps a call open for as long as a test needs
      // to cancel it or to break its connection.
      if (title !== 'slow') return { title, maxAnswer };
      return new Promise(() => signal.addEventListener('abort', () => aborted.push(title)));
    },
  });
});

/** An agent that has started its tool server. */
async function agent(env: Record<string, string>, name = 'claude-code') {
  const client = new Client({ name, version: '1' });
  const transport = new StdioClientTransport({
    command: process.execPath,
    args: [script],
    env,
    stderr: 'pipe',
  });
  await client.connect(transport);
  onTestFinished(() => client.close());
  // The title is unknown so that a test can send a wrong type. A refusal comes back as text with a
  // prefix, while a canceled call rejects.
  const call = async (title: unknown, signal?: AbortSignal) => {
    const result = await client.callTool({ name: TOOL, arguments: { title } }, undefined, { signal });
    const [{ text }] = result.content as [{ text: string }];
    return result.isError ? `refused: ${text}` : text;
  };
  return { client, call, pid: transport.pid! };
}

test('an agent sees the tools of its run and reads their answers as JSON', async () => {
  const { environmentOf } = await agentSocket(db);
  const { client, call } = await agent(environmentOf(runId));
  expect((await client.listTools()).tools).toContainEqual({
    name: TOOL,
    description: 'Reports a finding.',
    inputSchema: expect.objectContaining({ required: ['title'] }),
    annotations: { readOnlyHint: false },
    _meta: { 'anthropic/alwaysLoad': true },
  });
  expect(await call('Race')).toBe('{"title":"Race","maxAnswer":45000}');
  expect(await call(7)).toMatch(/^refused: invalid_arguments: title: /);

  const canceled = new AbortController();
  const slow = call('slow', canceled.signal);
  // The call must have reached the handler before it is canceled, or there would be no signal
  // there to abort.
  await eventually(() => reported).toContain('slow');
  canceled.abort();
  await expect(slow).rejects.toThrow('abort');
  await eventually(() => aborted).toEqual(['slow']);
});

test('a call whose connection breaks is never sent twice, and the next one goes through', async () => {
  // The test picks the path itself, so that the tool server can start before anything listens
  // there and a second socket server can later take the same place.
  const endpoint = join(temporaryFolder(), 'orch.sock');
  const env = {
    HALVORAN_RUN_ID: runId,
    HALVORAN_ORCH_SOCKET: endpoint,
    HALVORAN_ORCH_TOKEN: orchTokenRegistry.mint(runId),
  };
  const { client, call } = await agent(env);
  expect(await call('early')).toMatch(/^refused: unreachable: /);
  // Asked while nobody listens yet, and awaited only once the server is up: listing the tools
  // waits for the program, where the call before it was refused.
  const listed = client.listTools();
  const first = await agentSocket(db, { endpoint });
  expect((await listed).tools).toHaveLength(1);

  const broken = call('slow');
  await eventually(() => reported).toEqual(['slow']);
  await first.server.stop(0);
  // The request had already arrived when the connection broke, so it may have taken effect. That
  // is why the code differs from "unreachable" and the agent is told to check first.
  expect(await broken).toMatch(/^refused: no_answer: .*check before you repeat/);
  await agentSocket(db, { endpoint });
  expect(await call('next')).toContain('next');
  // A second "slow" would show that the broken call was sent again over the new connection.
  // "early" never arrived at all.
  expect(reported).toEqual(['slow', 'next']);
});

test('a tool server ends with its agent, and when the program does not know it any more', async () => {
  const { environmentOf } = await agentSocket(db);
  const orphan = spawn(process.execPath, [script], {
    env: environmentOf(runId),
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  // The end of its input is how the tool server learns that its agent has gone. It exits by itself
  // with code 0, not by a signal.
  orphan.stdin.end();
  expect(await once(orphan, 'exit')).toEqual([0, null]);

  // Only the token is wrong; the run and the socket are those of a working agent.
  const { client, call } = await agent({
    ...environmentOf(runId),
    HALVORAN_ORCH_TOKEN: 'of an earlier start',
  });
  // The listener is set before the call, because the connection may close right after the refusal.
  const closed = new Promise<void>((resolve) => {
    client.onclose = resolve;
  });
  expect(await call('late')).toMatch(/^refused: unauthorized: /);
  await closed;
  // The token is checked before a request is served, so the handler has seen nothing.
  expect(reported).toEqual([]);
});

test('the agent of a chat files a finding that a person sees, without asking for leave', async () => {
  const finding = { title: 'Race', severity: 'error', body: 'Two writers.' };
  // The model asks for the tool first and ends with a sentence once the request carries the tool's
  // answer.
  const lane = await claudeLane(
    (request) =>
      answersToolCall(request)
        ? 'Reported.'
        : [{ type: 'tool', name: `mcp__halvoran__${TOOL}`, input: finding }],
    { toolServerScript: () => script },
  );
  // The lane has a database of its own, and the tool registered before each test is for flows
  // only. The answer expected below, {"recorded":true}, comes from the tool registered here.
  registerFindingTools(lane);
  const { server } = await agentSocket(lane.db);
  // The agent gets the endpoint from its manager, so this has to be set before the chat begins.
  lane.manager.setOrchSocketPath(server.endpoint);
  await lane.chat('Review it');

  // Requests without tools are passed over; the first one that has some must already offer this
  // tool.
  const [first] = lane.model.requests.filter(({ body }) => body.tools?.length);
  expect(first?.body.tools?.map(({ name }) => name)).toContain(`mcp__halvoran__${TOOL}`);
  const answer = { type: 'tool_result', content: [{ text: '{"recorded":true}' }] };
  expect(lane.model.requests.at(-1)?.body.messages?.at(-1)).toMatchObject({ content: [answer] });
  expect(selectProjectFindings(lane.db, lane.project.id)).toMatchObject([
    { ...finding, runId: lane.chatRunId, source: 'agent:chat' },
  ]);
});

test('the real codex uses the tools', async () => {
  const { environmentOf } = await agentSocket(db);
  const model = await scriptedModel((request) =>
    answersToolCall(request)
      ? 'Reported.'
      : [{ type: 'tool', namespace: 'mcp__halvoran', name: TOOL, input: { title: 'Race' } }],
  );
  const home = temporaryFolder();
  settleCodexHome(model.url, home);
  const entry = { command: process.execPath, args: [script], env: environmentOf(runId) };
  // Codex reads the values given with -c as TOML, where JSON strings and arrays like these are
  // valid too.
  const settings = [
    `mcp_servers.halvoran.command=${JSON.stringify(entry.command)}`,
    `mcp_servers.halvoran.args=${JSON.stringify(entry.args)}`,
    ...Object.entries(entry.env).map(
      ([key, value]) => `mcp_servers.halvoran.env.${key}=${JSON.stringify(value)}`,
    ),
    'mcp_servers.halvoran.required=true',
    'mcp_servers.halvoran.default_tools_approval_mode="approve"',
  ];
  // The promise of a promisified execFile also carries the child, and it rejects if codex exits
  // with an error.
  const turn = run(
    codexExecutable(),
    ['exec', '--skip-git-repo-check', ...settings.flatMap((setting) => ['-c', setting]), 'Report it'],
    { cwd: temporaryFolder(), env: agentEnvironment(model.url, home) },
  );
  turn.child.stdin?.end();
  expect((await turn).stdout).toContain('Reported.');
  expect(reported).toEqual(['Race']);
  // The answer carries the limit that the handler was given: 10000 for codex, against 45000 for
  // the client named claude-code in the first test.
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('10000');
});
