/** What a warm process of OMP saves, and what its gate costs on a large call. */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { OmpSdkManager } from '../main/src/services/panels/omp';
import { decideToolCall } from '../main/src/services/panels/omp/gate/gatePolicy';
import { buildOmpGateConfig } from '../main/src/services/panels/omp/gateConfig';
import { agentHost } from './tools/agentHost';
import { median, repeat, report, time } from './tools/measure';

/**
 * Runs the agent manager against a local model server that streams the same short answer whatever
 * it is asked, so the times hold next to nothing of a model. The gate is timed first, as a plain
 * function call; then come pairs of turns, a cold one and a warm one that resumes its
 * conversation. Before a turn can start, the server must listen, the gate extension must be built
 * into the folder and the manager must have its environment.
 */
const TURNS = 5;
const agents = resolve('test/agents/node_modules/.bin');

const host = agentHost();
const { folder, addRun } = host;
const model = createServer((_, response) => {
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  // The empty line ends an event in this format, hence the two line breaks.
  const send = (type: string, fields: object) =>
    response.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`);
  const usage = { input_tokens: 1, output_tokens: 1 };
  send('message_start', { message: { id: 'm', type: 'message', role: 'assistant', content: [], usage } });
  send('content_block_start', { index: 0, content_block: { type: 'text', text: '' } });
  send('content_block_delta', { index: 0, delta: { type: 'text_delta', text: 'Done.' } });
  send('content_block_stop', { index: 0 });
  send('message_delta', { delta: { stop_reason: 'end_turn' }, usage });
  send('message_stop', {});
  response.end();
});
// Port 0 lets the system pick a free one, which address() can tell only once the server listens.
await new Promise<void>((listening) => model.listen(0, '127.0.0.1', listening));

const { buildMain } = await import(pathToFileURL(resolve('scripts/build.mjs')).href);
await buildMain(join(folder, 'built'));
const manager = new OmpSdkManager(host.sessions, host.logger, host.config, host.db, {
  detect: async () => ({ available: true, path: join(agents, 'omp'), version: '17.3.5' }),
  resolveGateExtensionPath: () => join(folder, 'built/main/services/panels/omp/gate/ompGateExtension.mjs'),
});
// Set on this one instance, ahead of the first turn. The folder of the agents stands first in
// PATH, so its programs win over installed ones of the same name.
manager.getSystemEnvironment = async () => ({
  PATH: `${agents}:${process.env.PATH}`,
  HOME: join(folder, 'home'),
  ANTHROPIC_API_KEY: 'made-up',
  ANTHROPIC_BASE_URL: `http://127.0.0.1:${(model.address() as AddressInfo).port}`,
  HTTPS_PROXY: 'http://127.0.0.1:9',
  NO_PROXY: '127.0.0.1',
});
host.equip(manager);

try {
  measureGate();
  await measureTurns();
} finally {
  await manager.killAllProcesses();
  model.close();
  host.close();
}
process.exit();

function measureGate(): void {
  // A line has 24 characters, so 42,000 of them make 1,008,000.
  const input = { path: 'src/big.ts', content: 'see https://example.com\n'.repeat(42_000) };
  const rules = { allow: [], deny: [], ask: [] };
  const config = buildOmpGateConfig({ permissionMode: 'acceptEdits', disallowedTools: [], rules });
  const place = { worktreePath: folder, runsOwnPrograms: false };
  const decide = () => decideToolCall({ toolName: 'write', input }, config, place);
  // Makes sure that the decision timed below is the one that lets the write pass.
  if (decide().kind !== 'allow') throw new Error('The gate asks about a file of the worktree.');
  const decided = median(repeat(50, () => time(decide)));
  const written = median(repeat(50, () => time(() => JSON.stringify(input))));
  report('the gate on a file of 1 MB, against writing the call as JSON', decided, written, 3);
}

async function measureTurns(): Promise<void> {
  const [cold, warm]: [number[], number[]] = [[], []];
  for (let conversation = 0; conversation < TURNS; conversation++) {
    const runId = addRun(`turns ${conversation}`);
    cold.push(await firstWordMs(runId));
    // Has to follow the cold turn of the same run, which leaves the conversation that is resumed
    // here.
    warm.push(await firstWordMs(runId, host.conversationOf(runId)));
  }
  report('first word of a warm turn, against a cold one', median(warm), median(cold), 0.2);
}

async function firstWordMs(runId: string, resumeSessionId?: string): Promise<number> {
  let passed = 0;
  const start = performance.now();
  const hear = ({ data }: { data: unknown }) => {
    // Once passed is set, the assignment leaves it alone, so later events do not move the time of
    // the first.
    if ((data as { type?: string }).type === 'stream_event') passed ||= performance.now() - start;
  };
  // Attached before the start, so that no early event is missed. The listener does not ask whose
  // output it hears, which holds as long as one turn runs at a time.
  manager.on('output', hear);
  const place = { panelId: runId, sessionId: runId, worktreePath: folder };
  await manager.spawnCliProcess({
    ...place,
    prompt: 'go',
    model: 'anthropic/claude-haiku-4-5',
    resumeSessionId,
  });
  manager.off('output', hear);
  return passed;
}
