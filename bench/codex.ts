/** What it saves to have a process of Codex at hand, and what a long stream leaves behind. */
import { createServer } from 'node:http';
import { createRequire } from 'node:module';
import type { AddressInfo } from 'node:net';
import { resolve } from 'node:path';
import type { DbSession } from '../main/src/database';
import { CodexSdkManager, resolveCodexExecutablePath } from '../main/src/services/panels/codex';
import { agentEnvironment, signInToCodex } from '../test/agents';
import { agentHost, nobody } from './tools/agentHost';
import { median, report } from './tools/measure';

/**
 * Runs real Codex processes against a small HTTP server on this machine that streams scripted
 * answers. One manager serves both measurements: the first compares the time to the first word for
 * cold, resumed and prepared chats, the second counts stored rows and heap growth after a long
 * answer. The length of an answer is shared state between the server and the second measurement.
 * The server must listen before the sign-in and the manager, as both need its address.
 */
const TURNS = 8;
const PIECES = 20_000;

const host = agentHost();
const { folder, db, addRun } = host;
/**
 * Read by the server at each request. The stream measurement raises it to 20,000 and leaves it
 * there, so it has to run last.
 */
let pieces = 1;
const model = createServer((request, response) => {
  // What does not ask for an answer is dealt with here: the account check gets 200, everything
  // else 404, both with the same body.
  if (!request.url?.endsWith('/responses')) {
    const account = { id: 'made-up-account', workspace_backend_origin: 'https://127.0.0.1:9' };
    const accounts = [{ ...account, account_routing_override: 'NO_CONSTRAINT' }];
    response
      .writeHead(request.url?.includes('/accounts/check') ? 200 : 404)
      .end(JSON.stringify({ accounts }));
    return;
  }
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  // Writes one server-sent event. The empty line at its end is what tells the reader that the
  // event is complete.
  const send = (type: string, fields: object) =>
    response.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`);
  // Serves as both the added and the finished item, so the final text is "Done." whatever the
  // pieces said.
  const item = {
    type: 'message',
    id: 'm',
    role: 'assistant',
    content: [{ type: 'output_text', text: 'Done.' }],
  };
  send('response.created', { response: { id: 'r' } });
  send('response.output_item.added', { output_index: 0, item });
  // At 20,000 pieces of 20 characters, the long answer streams 400,000 characters.
  for (let piece = 0; piece < pieces; piece++) {
    send('response.output_text.delta', { output_index: 0, item_id: 'm', delta: 'x'.repeat(20) });
  }
  send('response.output_item.done', { output_index: 0, item });
  send('response.completed', { response: { id: 'r', usage: null } });
  response.end();
});
// Port 0 lets the system choose a free one, which is known only once the server listens.
await new Promise<void>((listening) => model.listen(0, '127.0.0.1', listening));
const address = `http://127.0.0.1:${(model.address() as AddressInfo).port}`;
signInToCodex(address, folder);

const manager = lane();
try {
  await measureTurns();
  await measureStream();
} finally {
  // The processes end first, while the server and the database they work with are still there.
  await manager.killAllProcesses();
  model.close();
  host.close();
}
process.exit();

/**
 * Each round uses two runs. The first gives a cold turn and then a resumed one; the second is
 * prepared before its first message. Both comparisons share the cold median.
 */
async function measureTurns(): Promise<void> {
  const [cold, warm, ahead]: [number[], number[], number[]] = [[], [], []];
  for (let conversation = 0; conversation < TURNS; conversation++) {
    const runId = addRun(`turns ${conversation}`);
    const first = await turn(runId);
    cold.push(first.firstWordMs);
    warm.push((await turn(runId, first.conversationId)).firstWordMs);
    const written = addRun(`written slowly ${conversation}`);
    // Awaited outside the timing, because turn starts its own clock. This plays the time in which
    // a person is still writing.
    await manager.prepareChat({ panelId: written, sessionId: written, worktreePath: folder });
    ahead.push((await turn(written)).firstWordMs);
  }
  report('first word to a message that took a while to write', median(ahead), median(cold), 0.7);
  report('first word of a warm turn, against a cold one', median(warm), median(cold), 0.33);
}

async function measureStream(): Promise<void> {
  const runId = addRun('stream');
  const count = db.prepare('SELECT COUNT(*) AS rows FROM raw_events WHERE run_id = ?');
  const rows = () => (count.get(runId) as { rows: number }).rows;
  // The first turn may store rows that belong to the start of a conversation, so the second one
  // serves as the measure of a short turn.
  const { conversationId } = await turn(runId);
  const stored = rows();
  await turn(runId, conversationId);
  const ofShortTurn = rows() - stored;
  gc?.();
  const before = process.memoryUsage().heapUsed;
  pieces = PIECES;
  await turn(runId, conversationId);
  gc?.();
  // The heap may also shrink, which counts as zero. Growth from 50 to 62 million bytes gives 12.
  const grownMb = Math.max(0, process.memoryUsage().heapUsed - before) / 1e6;
  // With 5 rows after the first turn and 8 after the second, a short turn stores 3. If the total
  // is 11 after the long turn, that one stored 11 - 5 - 3 = 3 as well.
  report(`rows of ${PIECES} pieces, against those of one`, rows() - stored - ofShortTurn, ofShortTurn, 1, '');
  report('memory that they leave behind, against what is allowed', grownMb, 20, 1, 'MB');
}

/**
 * Sends one message and returns the conversation id with the time to the first stream event. It
 * listens to the whole manager without checking the panel, so turns must not overlap.
 */
async function turn(runId: string, resumeSessionId?: string) {
  let conversationId = resumeSessionId;
  let firstWordMs = 0;
  const start = performance.now();
  const hear = ({ data }: { data: unknown }) => {
    const { type, subtype, session_id } = data as { type?: string; subtype?: string; session_id?: string };
    if (subtype === 'init') conversationId = session_id;
    // Keeps the first value, since later events find it already set. It stays 0 if no stream event
    // comes.
    if (type === 'stream_event') firstWordMs ||= performance.now() - start;
  };
  manager.on('output', hear);
  const place = { panelId: runId, sessionId: runId, worktreePath: folder };
  await manager.spawnCliProcess({ ...place, prompt: 'go', resumeSessionId });
  manager.off('output', hear);
  return { conversationId, firstWordMs };
}

function lane(): CodexSdkManager {
  // Looks for packages from the folder of the test agents. The path is relative to the working
  // directory, so the benchmark must be started at the root of the repository.
  const find = (name: string, from = resolve('test/agents/package.json')) =>
    createRequire(from).resolve(`${name}/package.json`);
  // Names the session's own id as its chat run, which ties what a turn stores to the run whose
  // rows are counted.
  const sessions = { ...host.sessions, getDbSession: (id: string) => ({ id, chat_run_id: id }) as DbSession };
  const created = new CodexSdkManager(sessions, host.logger, host.config, db, {
    resolveExecutable: () => resolveCodexExecutablePath({ resolvePackageJson: find }),
  });
  created.getSystemEnvironment = async () => agentEnvironment(address, folder);
  host.equip(created);
  created.setApprovalRouterProvider(() => ({ requestApproval: nobody, clearPendingForSource: () => {} }));
  return created;
}
