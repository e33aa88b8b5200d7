/** What a terminal panel costs against a bare terminal, and whether a busy script keeps others waiting. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { spawn } from 'node-pty';
import { DatabaseService } from '../main/src/database/database';
import type { PushToPage } from '../main/src/pushToPage';
import { PanelEventBus } from '../main/src/services/panelEventBus';
import { PanelManager } from '../main/src/services/panelManager';
import { LogsManager, ScriptExecutionTracker } from '../main/src/services/panels/logPanel';
import { SessionManager } from '../main/src/services/sessionManager';
import { TerminalPanelManager } from '../main/src/services/terminals';
import { report, timeAsync } from './tools/measure';

/**
 * The empty quotes keep the marker out of the command itself. A terminal echoes what is typed, and
 * `the""end` does not match `END`; the shell joins the two halves only when it runs `echo`, so a
 * match means that the output is through.
 */
const PRINTING = `head -c 50000000 /dev/zero | tr '\\0' x | fold -w 99; echo the""end`;
const END = /theend/;

const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
const db = new DatabaseService(join(folder, 'panels.db'));
db.initialize();
const logger = { debug() {}, info() {}, warn: console.warn, error: console.error };
/** Takes the place of the page. */
let hear = (_output: unknown) => {};
/**
 * Looks `hear` up at each push, so a measurement can put in its own listener after the managers
 * have been built with this function.
 */
const pushToPage: PushToPage = (_channel, ...values) => hear(values[0]);
const panelManager = new PanelManager({ db, bus: new PanelEventBus(logger), pushToPage, logger });
const sessions = new SessionManager(db, { panelManager, logger });
const projectId = db.createProject('Bench', folder).id;
const place = { name: 'Bench', worktreePath: folder, worktreeName: 'bench', projectId };
const { id: sessionId } = await sessions.createSession(place);
try {
  await measureTerminal();
  await measureScript();
} finally {
  // Closed before the folder goes, since the database file lies in it.
  db.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
}
process.exit();

async function measureTerminal(): Promise<void> {
  const terminals = new TerminalPanelManager({ panelManager, pushToPage, spawn, logger });
  const panel = await panelManager.createPanel({ sessionId, type: 'terminal' });
  await terminals.initializeTerminal(panel, folder);
  await wait(500); // the shell's own start
  const print = () =>
    timeAsync(async () => {
      // Listens before the command is written, or a fast end could pass unheard and the wait would
      // not finish.
      const ended = untilHeard(END);
      terminals.writeToTerminal(panel.id, `${PRINTING}\r`);
      await ended;
    });
  await print(); // fills what a terminal keeps
  const before = usedMemory();
  const ours = await print();
  const after = usedMemory();
  // The bare terminal runs only here, after `after` has been read, so what it takes is not in the
  // memory figure.
  report('50 MB in a terminal panel, against a bare terminal', ours, await printBare(), 2);
  // The allowance sits in the baseline, hence the limit of 1: with 150 MB before, 168 after gives
  // 168 / 170 = 0.988 and is good, while 175 gives 1.029 and is not.
  report('memory after them, against before and 20 MB', after, before + 20, 1, 'MB');
  await terminals.destroyAllTerminals();
}

function printBare(): Promise<number> {
  return timeAsync(async () => {
    const shell = spawn('/bin/sh', ['-c', PRINTING], { cwd: folder });
    await new Promise<void>((resolve) => {
      shell.onData((text) => END.test(text) && resolve());
    });
  });
}

/** Of a request that comes every 100 ms. */
async function measureScript(): Promise<void> {
  const scripts = new LogsManager({
    panelManager,
    tracker: new ScriptExecutionTracker(),
    pushToPage,
    logger,
  });
  // Two seconds without a script show how late timers and the session read are on this machine
  // anyway.
  const idle = await longestWait(wait(2000));
  const ended = untilHeard(/process:ended/);
  // 200 rounds of 100 lines make the 20,000, and the sleeps stretch them over at least two
  // seconds, long enough for a good number of requests to fall in between.
  await scripts.startScript({
    sessionId,
    cwd: folder,
    command: 'for i in $(seq 200); do seq 100; sleep 0.01; done',
  });
  report(
    'longest wait while a script prints 20,000 lines, against idle and 50 ms',
    await longestWait(ended),
    idle + 50,
    1,
  );
}

/**
 * Counts only lateness: a request due after 100 ms that is answered after 132 adds 32. `isOver` is
 * looked at between requests, so one that is under way when `until` resolves is still finished and
 * counted.
 */
async function longestWait(until: Promise<unknown>): Promise<number> {
  let isOver = false;
  void until.then(() => {
    isOver = true;
  });
  let longest = 0;
  while (!isOver) {
    const due = performance.now() + 100;
    await wait(100);
    sessions.getSession(sessionId);
    longest = Math.max(longest, performance.now() - due);
  }
  return longest;
}

/**
 * There is one listener at a time, so a second call takes over from the first, whose promise then
 * stays open. Text is tested as it comes, and of an object only its `type`.
 */
function untilHeard(sign: RegExp): Promise<void> {
  return new Promise((resolve) => {
    hear = (output) => {
      const text = typeof output === 'string' ? output : String((output as { type?: string }).type);
      if (sign.test(text)) resolve();
    };
  });
}

/**
 * `gc` exists only when Node runs with `--expose-gc`; without it the figure also holds garbage not
 * yet collected. The whole resident set is counted, not just the JavaScript heap.
 */
function usedMemory(): number {
  gc?.();
  return process.memoryUsage().rss / 2 ** 20;
}
