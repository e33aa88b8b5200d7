/** What an agent's terminal costs on its way through manager and dispatch, and what of it stays in memory. */
import { once } from 'node:events';
import { spawn } from 'node-pty';
import { SubstrateDispatchFacade } from '../main/src/services/substrateDispatchFacade';
import { shellPathKnown } from '../main/src/utils/shellPath';
import { ScriptedTerminal } from '../test/agents/scriptedTerminal';
import { report, timeAsync } from './tools/measure';

/**
 * Sends the output of a shell command through a scripted terminal and the dispatch facade, and
 * counts what arrives. The time is compared with a bare terminal that prints the same, the heap
 * after a small output with that after a large one. A counter that runs through all rounds shows
 * at the end whether anything was lost.
 */
const MEGABYTE = 1_000_000;
const quiet = { info() {}, warn() {}, error() {}, debug() {} };

const terminal = new ScriptedTerminal({}, quiet);
/**
 * The registry calls every run interactive, so the work should land on the second manager. The
 * waits below depend on this, as they listen to that terminal for its exit.
 */
const facade = new SubstrateDispatchFacade({
  managers: [
    { lane: 'claude-sdk', manager: new ScriptedTerminal({}, quiet) },
    { lane: 'claude-interactive', manager: terminal },
  ],
  registry: { getRunById: () => ({ substrate: 'interactive' }) },
  logger: quiet,
});
let received = 0;
facade.on('pty-output', ({ data }) => {
  received += data.length;
});

// Awaited here so that the first timed round does not pay for it.
await shellPathKnown();
let ours = 0;
let baseline = 0;
// In turns, so that a busy moment of the machine meets both.
for (let round = 0; round < 5; round++) {
  ours += await timeAsync(() => printThroughDispatch(50));
  baseline += await timeAsync(() => printBare(50));
}
report('50 MB of a terminal through dispatch, against reading it bare', ours, baseline, 1.5);

const after5 = await memoryAfter(5);
const after100 = await memoryAfter(100);
report('memory after 100 MB, against after 5 MB', after100, after5, 1.1, 'MB');
// Five rounds of 50 MB, then 5 and 100, make 355. The bare rounds bypass the counter.
if (received < 355 * MEGABYTE) throw new Error('Output was lost.');

/** The agent stays alive until its memory was read: what it printed is kept as long as it lives. */
async function memoryAfter(megabytes: number): Promise<number> {
  // The counter is not reset between rounds, so the target starts from its present value.
  const printed = received + megabytes * MEGABYTE;
  // The shell waits in read after printing, until the carriage return below lets it end.
  await start(`${printing(megabytes)}; read end`);
  while (received < printed) await once(facade, 'pty-output');
  gc?.();
  const used = process.memoryUsage().heapUsed / MEGABYTE;
  // Listens before the input is sent, so that a quick exit is not missed.
  const exit = once(terminal, 'exit');
  facade.relayInput('run', '\r');
  await exit;
  return used;
}

async function printThroughDispatch(megabytes: number): Promise<void> {
  const exit = once(terminal, 'exit');
  await start(printing(megabytes));
  await exit;
}

function start(prompt: string) {
  return facade.spawnCliProcess({ panelId: 'run', sessionId: 'run', worktreePath: '/tmp', prompt });
}

function printBare(megabytes: number): Promise<void> {
  const shell = spawn('/bin/sh', ['-c', printing(megabytes)], { cols: 80, rows: 30, cwd: '/tmp' });
  shell.onData(() => {});
  return new Promise((resolve) => shell.onExit(() => resolve()));
}

function printing(megabytes: number): string {
  // The command yes repeats its line without end; head stops after the exact number of bytes,
  // which ends both.
  return `yes 'The agent reads a file, and its terminal shows every line of it.' | head -c ${megabytes * MEGABYTE}`;
}
