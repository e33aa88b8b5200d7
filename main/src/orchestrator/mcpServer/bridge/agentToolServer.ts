/**
 * The tool server that every agent starts for itself. It knows no tool: it asks the program for the list and hands
 * each call on. Standard output belongs to the agent's protocol.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { LIST_TOOLS_REQUEST, type RequestOutcome, requestTypeOf, toWire } from '../frames';
import { ToolProtocol } from './toolProtocol';
import { identityFrom, ToolSocket } from './toolSocket';

const LIST_RETRY_MS = 3_000;
const LIST_RETRY_PAUSE_MS = 100;

const socket = new ToolSocket(identityFrom(process.env));

const protocol = new ToolProtocol(process.stdout, {
  async list() {
    const latestTry = Date.now() + LIST_RETRY_MS;
    let outcome = await socket.request(LIST_TOOLS_REQUEST, protocol.clientName);
    while (!outcome.ok && outcome.error.code === 'unreachable' && Date.now() < latestTry) {
      await wait(LIST_RETRY_PAUSE_MS);
      outcome = await socket.request(LIST_TOOLS_REQUEST, protocol.clientName);
    }
    endIfDisowned(outcome);
    if (outcome.ok) return outcome.data;
    console.error(`[halvoran] the tools cannot be listed: ${outcome.error.code}`);
    throw new Error(outcome.error.message);
  },
  async call(name, args, signal) {
    const outcome = await socket.request(requestTypeOf(name), protocol.clientName, toWire(args), signal);
    endIfDisowned(outcome);
    const text = outcome.ok
      ? JSON.stringify(outcome.data)
      : `${outcome.error.code}: ${outcome.error.message}`;
    return { content: [{ type: 'text', text }], isError: !outcome.ok };
  },
});

// The agent is gone.
process.stdin.on('end', () => process.exit());
process.stdout.on('error', () => process.exit());

protocol.listen(process.stdin);

/** The program was started anew and does not know this agent any more. It never will again. */
function endIfDisowned(outcome: RequestOutcome): void {
  if (outcome.ok || outcome.error.code !== 'unauthorized') return;
  setTimeout(() => process.exit(), LIST_RETRY_PAUSE_MS); // the answer goes out first
}
