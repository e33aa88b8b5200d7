/*
 * Follows MCP servers from configuration files to a running agent. The first tests call the cache,
 * the merging and the deny list directly on files they write; the last two run turns through a
 * lane. The user's settings lie in the home directory and are deleted after each test, so these
 * tests need a home whose .claude.json may be lost.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { type ClaudeLane, claudeLane } from '../../../../../test/agents/claudeLane';
import { recordingLogger, temporaryFolder } from '../../../../../test/builders';
import { orchTokenEnv } from '../../../orchestrator/orchTokenRegistry';
import { MCP_CONFIG_CACHE_MAX, McpConfigFiles, mcpDenyListSdkGuards, userMcpServers } from './mcpServers';

const userSettings = join(homedir(), '.claude.json');
afterEach(() => rmSync(userSettings, { force: true }));

test('a configuration file is parsed when its text has changed, and never kept when it is broken', () => {
  const path = join(temporaryFolder(), 'mcp.json');
  const files = new McpConfigFiles();
  expect(files.read(path)).toBeUndefined();
  writeFileSync(path, '{"a":{"b":1}}');
  const first = files.read(path);
  // Only the modification time changes, so the same object has to come back, not merely an equal
  // one.
  utimesSync(path, 1, 1);
  expect(files.read(path)).toBe(first);
  // Callers share the cached object, so it is frozen down to its nested parts. Otherwise one
  // caller's change would show up in every later read.
  expect(() => Object.assign((first as { a: object }).a, { b: 2 })).toThrow(TypeError);
  writeFileSync(path, '{"a":');
  expect(() => files.read(path)).toThrow(SyntaxError);
  // The failed read also drops the entry of the earlier good text, so an outdated configuration
  // cannot be served in its place.
  expect(files.cache.size).toBe(0);
  writeFileSync(path, '{"a":2}');
  expect(files.read(path)).toEqual({ a: 2 });
  rmSync(path);
  expect([files.read(path), files.cache.size]).toEqual([undefined, 0]);
});

test('the cache forgets the file that it met first', () => {
  const folder = temporaryFolder();
  // One path more than fits: with a limit of 64 the names run from 0.json to 64.json.
  const paths = Array.from({ length: MCP_CONFIG_CACHE_MAX + 1 }, (_, index) => join(folder, `${index}.json`));
  for (const path of paths) writeFileSync(path, '{}');
  const files = new McpConfigFiles();
  for (const path of paths.slice(0, -1)) files.read(path);
  // A hit does not renew an entry's place. 0.json was read most recently but entered first, so
  // 64.json pushes it out and 1.json stays.
  files.read(paths[0]!);
  files.read(paths.at(-1)!);
  expect([files.cache.has(paths[0]!), files.cache.has(paths[1]!), files.cache.size]).toEqual([
    false,
    true,
    64,
  ]);
});

const server = (command: string) => ({ command });

test('a session gets the servers of the user and the project, without those it has switched off', () => {
  const projectPath = temporaryFolder();
  const projects = {
    [projectPath]: { mcpServers: { notes: server('own notes') }, enabledMcpjsonServers: ['shared'] },
  };
  // An entry that is null is no server and is left out of the result without an error.
  const mcpServers = { notes: server('notes'), draw: server('draw'), broken: null };
  writeFileSync(userSettings, JSON.stringify({ mcpServers, projects }));
  const shared = { mcpServers: { shared: server('shared'), refused: server('refused') } };
  writeFileSync(join(projectPath, '.mcp.json'), JSON.stringify(shared));
  const ask = (disabled: string[]) => userMcpServers({ files: new McpConfigFiles(), projectPath, disabled });

  // The project's own notes replace the user's entry of that name. The shared server is absent
  // here although the project enables it.
  expect(ask([])).toEqual({ notes: server('own notes'), draw: server('draw') });
  expect(ask(['halvoran'])).toEqual(ask([]));
  // Switching off a server of the user also makes mcpDenyListSdkGuards ask for a strict
  // configuration, in which the agent takes only what it is handed. So shared must now be passed
  // along, while refused stays out because the project has not enabled it.
  expect(ask(['draw'])).toEqual({ notes: server('own notes'), shared: server('shared') });

  writeFileSync(userSettings, '{');
  const logger = recordingLogger();
  // A broken settings file costs the session its servers but does not stop it; the log says why.
  expect(userMcpServers({ files: new McpConfigFiles(), disabled: [], logger })).toEqual({});
  expect(logger.lines).toEqual([expect.stringContaining('malformed')]);
});

// The system's own server never becomes a deny rule: three names give two rules, and halvoran
// alone gives no guards at all.
test.each([
  [[], {}],
  [['halvoran'], {}],
  [
    ['fal-ai', 'halvoran', 'peekaboo'],
    { strictMcpConfig: true, disallowedTools: ['mcp__fal-ai', 'mcp__peekaboo'] },
  ],
])('with %j switched off the agent is told %j', (disabled, guards) => {
  expect(mcpDenyListSdkGuards(disabled)).toEqual(guards);
});

test("the system's own server reaches the agent, and the run's secret nobody else", async () => {
  const script = join(temporaryFolder(), 'server.mjs');
  const said = join(temporaryFolder(), 'environment');
  // The script only writes down its environment and exits. That the file exists at all shows that
  // the agent started it.
  writeFileSync(
    script,
    `import { writeFileSync } from 'node:fs'; writeFileSync(${JSON.stringify(said)}, JSON.stringify(process.env));`,
  );
  const lane: ClaudeLane = await claudeLane(() => 'done', { toolServerScript: () => script });
  // The list names halvoran too, and the script must run all the same.
  lane.db
    .prepare('UPDATE sessions SET disabled_mcp_servers_json = ?, enabled_plugins_json = ?')
    .run('["halvoran","draw"]', '["a@b"]');
  lane.manager.setOrchSocketPath('/run/orch.sock');
  await lane.chat('go', { disallowedTools: ['WebSearch'], fastMode: true });

  // Asked for after the turn, and still the token that the server received, so it stays the same
  // for the run.
  const { HALVORAN_ORCH_TOKEN: token } = orchTokenEnv(lane.chatRunId);
  expect(JSON.parse(readFileSync(said, 'utf8'))).toMatchObject({
    HALVORAN_RUN_ID: lane.chatRunId,
    HALVORAN_ORCH_SOCKET: '/run/orch.sock',
    HALVORAN_ORCH_TOKEN: token,
  });
  // Command lines can be read by other processes on the machine, so the token must not be an
  // argument. The check for claude makes sure that the agent is in the listing, since an empty one
  // would pass the next check too.
  const commandLines = execFileSync('ps', ['-o', 'args=', '--ppid', String(process.pid)], {
    encoding: 'utf8',
  });
  expect(commandLines).toContain('claude');
  expect(commandLines).not.toContain(token);
  expect(lane.logger.lines.join()).not.toContain(token);
  const { options } = lane.manager.sdkRuns.get('panel')!;
  // The rule for draw joins the tools that the caller forbids instead of being replaced by them.
  expect(options.disallowedTools).toEqual(['mcp__draw', 'WebSearch']);
  expect(options.settings).toEqual({ fastMode: true, enabledPlugins: { 'a@b': true } });
  expect(lane.events['fast-mode-state']).toMatchObject([{ panelId: 'panel', requestedFast: true }]);
  expect(lane.manager.getFastModeReport('panel')).toEqual(lane.events['fast-mode-state']?.[0]);
});

test('an agent that leads a run without the tool for its steps is told of, and no other', async () => {
  const told: string[] = [];
  const lane = await claudeLane(() => 'fine', { reportMissingTools: (message) => told.push(message) });
  // The two runs differ only in their execution model, so that column decides whether the missing
  // tool is reported.
  const [led, programmatic] = [lane.addRun(), lane.addRun()];
  const setModel = lane.db.prepare('UPDATE workflow_runs SET execution_model = ? WHERE id = ?');
  setModel.run('orchestrated', led);
  setModel.run('programmatic', programmatic);
  await lane.chat('begin');
  await lane.run(programmatic, 'begin');
  // Checked before the led run starts, so that a message caused by the chat or the programmatic
  // run cannot be taken for its own.
  expect(told).toEqual([]);
  await lane.run(led, 'begin');
  expect(told).toEqual([expect.stringContaining(led)]);
});
