/** What a warm process of Claude saves, how many of them rest, and what a long stream leaves behind. */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import { createRequire } from 'node:module';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { DatabaseService } from '../main/src/database/database';
import type { ConfigManager } from '../main/src/services/configManager';
import { ClaudeCodeManager } from '../main/src/services/panels/claude/claudeCodeManager';
import type { SdkQuery } from '../main/src/services/panels/claude/sdkQuery';
import { median, report } from './tools/measure';

/** What the vendor's API streams for a short answer. */
const usage = { input_tokens: 10, output_tokens: 1 };
const ANSWER = [
  {
    type: 'message_start',
    message: { id: 'msg', type: 'message', role: 'assistant', model: 'm', content: [], usage },
  },
  { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
  { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: 'Done.' } },
  { type: 'content_block_stop', index: 0 },
  { type: 'message_delta', delta: { stop_reason: 'end_turn', stop_sequence: null }, usage },
  { type: 'message_stop' },
];

const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
execFileSync('git', ['init', '--quiet', folder]);
const model = createServer((_request, response) => {
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  for (const event of ANSWER) response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
  response.end();
});
await new Promise<void>((listening) => model.listen(0, '127.0.0.1', listening));
const service = new DatabaseService(join(folder, 'lane.db'));
service.initialize();
const db = service.getDb();
const project = service.createProject('Bench', folder).id;
db.prepare(`INSERT INTO workflows (id, name) VALUES ('bench', 'bench')`).run();
try {
  await measureTurns();
  await measureStream();
} finally {
  service.close();
  model.close();
  model.closeAllConnections();
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
}
process.exit();

async function measureTurns(): Promise<void> {
  const firstEvents: Record<string, number[]> = { cold: [], warm: [] };
  const conversations = new Map<string, string>();
  const manager = lane((line) => {
    const [, path, ms] = /path=(\w+) submitToFirstEvent=(\d+)/.exec(line) ?? [];
    if (path) firstEvents[path]?.push(Number(ms));
  });
  manager.on('output', ({ panelId, data }) => {
    const { subtype, session_id } = data as { subtype?: string; session_id?: string };
    if (subtype === 'init' && session_id) conversations.set(panelId, session_id);
  });
  for (let conversation = 0; conversation < 20; conversation++) {
    const runId = addRun(`turns ${conversation}`);
    await turn(manager, runId);
    await turn(manager, runId, { resumeSessionId: conversations.get(runId) });
  }
  const { cold = [], warm = [] } = firstEvents;
  report('first event of a warm turn, against a cold one', median(warm), median(cold), 0.2);
  await new Promise((settled) => setTimeout(settled, 1_000));
  const children = execFileSync('ps', ['-o', 'comm=', '--ppid', String(process.pid)], { encoding: 'utf8' });
  const resting = children.split('\n').filter((name) => name.includes('claude')).length;
  report('processes that rest after 20 conversations, against those allowed', resting, 4, 1, '');
  await manager.killAllProcesses();
}

/** Ten thousand pieces of an answer, from an agent that only has to say them. */
async function measureStream(): Promise<void> {
  const query = ({ prompt }: { prompt: AsyncIterable<{ uuid: string }> }) =>
    (async function* () {
      for await (const { uuid } of prompt) {
        const delta = { type: 'text_delta', text: 'x'.repeat(200) };
        for (let piece = 0; piece < 10_000; piece++) {
          yield { type: 'stream_event', event: { type: 'content_block_delta', index: 0, delta } };
        }
        yield {
          type: 'result',
          subtype: 'success',
          is_error: false,
          result: 'x',
          user_message_uuids: [uuid],
        };
      }
    })();
  const manager = lane(() => {}, query as unknown as SdkQuery);
  const runId = addRun('stream');
  const heap = async () => {
    await turn(manager, runId);
    gc?.();
    return process.memoryUsage().heapUsed;
  };
  await heap(); // the first turn also compiles the code
  const before = await heap();
  for (let round = 0; round < 5; round++) await turn(manager, runId);
  report('memory after 50,000 pieces more, against before', await heap(), before, 1.05, 'bytes');
  const { rows } = db.prepare('SELECT COUNT(*) AS rows FROM raw_events WHERE run_id = ?').get(runId) as {
    rows: number;
  };
  report('rows stored of eight turns, against the two of each', rows, 16, 1, '');
  await manager.killAllProcesses();
}

function lane(onLog: (line: string) => void, query?: SdkQuery): ClaudeCodeManager {
  const quiet = () => {};
  const logger = { info: onLog, warn: console.warn, error: console.error, debug: quiet };
  const sessions = {
    getDbSession: () => undefined,
    getProjectById: () => undefined,
    getPanelClaudeSessionId: () => undefined,
  };
  const config = {
    getConfig: () => ({ claudeExecutablePath: installedClaude() }),
    getSystemPromptAppend: quiet,
    getDefaultAgentPermissionMode: () => 'default',
  } as unknown as ConfigManager;
  const collaborators = query ? { loadQuery: async () => query } : {};
  const manager = new ClaudeCodeManager(sessions, logger, config, db, collaborators);
  const { port } = model.address() as AddressInfo;
  manager.getSystemEnvironment = async () => ({
    PATH: process.env.PATH,
    HOME: folder,
    ANTHROPIC_BASE_URL: `http://127.0.0.1:${port}`,
    ANTHROPIC_API_KEY: 'made-up-key-0123456789',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    DISABLE_AUTOUPDATER: '1',
  });
  return manager;
}

function turn(manager: ClaudeCodeManager, runId: string, more: { resumeSessionId?: string } = {}) {
  return manager.spawnCliProcess({
    panelId: runId,
    sessionId: runId,
    worktreePath: folder,
    prompt: 'go',
    ...more,
  });
}

function addRun(id: string): string {
  const insert = `INSERT INTO workflow_runs (id, workflow_id, project_id, status) VALUES (?, 'bench', ?, 'running')`;
  db.prepare(insert).run(id, project);
  return id;
}

/** The one that the tests drive. */
function installedClaude(): string {
  const { resolve: find } = createRequire(resolve('test/agents/package.json'));
  const manifest = find(`@anthropic-ai/claude-agent-sdk-${process.platform}-${process.arch}/package.json`);
  return join(dirname(manifest), process.platform === 'win32' ? 'claude.exe' : 'claude');
}
