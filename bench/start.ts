/** How much later than in a bare browser the page shows after `npm start`, and how fast it hears of what happens. */
import { execFileSync, spawn } from 'node:child_process';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import { createShell } from '../main/src/shell';
import { DevToolsPipe } from '../main/src/shell/devToolsPipe';
import { findBrowser } from '../scripts/browser.mjs';
import { RunningApp } from '../test/app/runningApp';
import { median, report, timeAsync } from './tools/measure';
import { fillDatabase } from './tools/program';

/**
 * The loop below runs from 0 up to and including this number, which makes eight starts. The first
 * is dropped and seven count.
 */
const STARTS = 7;
const PUSHES = 20_000;
const ROUNDS = 5;
const MIB = 1024 * 1024;
/** Beyond the ids of the pipe's own commands. */
const FOREIGN_ID = 1_000_000;

/** What a run of an agent sends while it writes. */
const envelope = (number: number) => ({
  type: 'assistant',
  payload: { number, text: 'x'.repeat(300) },
  timestamp: '2026-07-16T09:00:00.000Z',
});
/**
 * Source text for the page. As top-level names of a classic script, heard and hear can also be
 * reached by expressions evaluated later.
 */
const LISTENER = 'const heard = []; const hear = ({ payload }) => heard.push(payload.number);';
/**
 * An expression for the page that resolves once enough numbers have arrived, and to true only if
 * each stands at its own place: 0, 1, 2 passes, 0, 2, 1 does not. The timeout between two looks
 * lets further messages in.
 */
const IS_COMPLETE = `new Promise((answer) => {
  const look = () => {
    if (heard.length < ${PUSHES}) setTimeout(look);
    else answer(heard.every((number, place) => number === place));
  };
  look();
})`;

const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
const program = resolve('dist'); // that of npm start
try {
  execFileSync(process.execPath, ['scripts/build.mjs'], { env: { ...process.env, NODE_ENV: 'production' } });
  await measureStart();
  await measurePushes();
} finally {
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
}
// This ends the process even if something still holds the event loop open. Without an argument, an
// exit code set earlier is kept. A failure above never gets here.
process.exit();

async function measureStart(): Promise<void> {
  const url = writeLonelyPage();
  const dataDirectory = join(folder, 'data');
  mkdirSync(dataDirectory);
  // The project is stored before the first start, so every measured start finds it.
  fillDatabase(dataDirectory, (records, repository) => records.createProject('Bench', repository));
  const own: number[] = [];
  const ofPage: number[] = [];
  const standing: number[] = [];
  const bare: number[] = [];
  for (let start = 0; start <= STARTS; start++) {
    // Wall-clock time is needed, because the page answers with performance.timeOrigin plus an
    // offset, which is wall-clock time as well. Node's performance.now() counts from another
    // origin.
    let startedAt = Date.now();
    const app = await RunningApp.start({ dataDirectory, program, script: 'scripts/start.mjs' });
    const painted = await app.page.evaluate(paintedAt);
    own.push(painted - startedAt);
    // Taking off the page's own origin leaves the time since its navigation began. Started at
    // 1,000, with the origin at 1,400 and paint at 1,650, own gets 650 and ofPage 250.
    ofPage.push(painted - (await app.page.evaluate(() => performance.timeOrigin)));
    standing.push((await app.page.evaluate(stoodAt)) - startedAt);
    // The application quits before the bare browser starts, so the two do not compete for the
    // machine.
    await app.quit();

    startedAt = Date.now();
    const browser = await startBareBrowser(url);
    // The bare browser takes expressions, so the function goes over as its source text with a call
    // behind it. It is asked again until the page can answer.
    bare.push((await untilThere(() => browser.evaluate<number>(`(${paintedAt})()`))) - startedAt);
    browser.stop();
  }
  const usual = median(bare.slice(1)); // the first start also makes the browser's files
  report('second npm start to first paint, against a bare browser', median(own.slice(1)), usual, 2.2);
  report(
    "the page's own part of it, against that browser's whole start",
    median(ofPage.slice(1)),
    usual,
    0.45,
  );
  const stands = 'the same start until the application itself stands, against a bare browser';
  report(stands, median(standing.slice(1)), usual, 2.8);
}

/** Runs in the page. The moment at which a person first saw something of it. */
function paintedAt(): Promise<number> {
  return new Promise((seen) => {
    // With buffered set, the observer also hears of paints from before it existed, so asking late
    // still gives the true moment.
    new PerformanceObserver((paints) => {
      const [first] = paints.getEntriesByName('first-contentful-paint');
      if (first) seen(performance.timeOrigin + first.startTime);
    }).observe({ type: 'paint', buffered: true });
  });
}

/** Runs in the page. The moment at which the person could begin: until then only an empty frame is there. */
function stoodAt(): Promise<number> {
  return new Promise((seen) => {
    new PerformanceObserver((paints, observer) => {
      const drawn = paints.getEntries() as LargestContentfulPaint[];
      // Early entries may belong to the empty frame, so the observer goes on until a painted
      // element lies in the welcome view or in an application that is no longer inert. An entry's
      // element can be null once it has left the page.
      const first = drawn.find(({ element }) => element?.closest('.app:not([inert]), .welcome'));
      if (!first) return;
      observer.disconnect();
      seen(performance.timeOrigin + first.startTime);
    }).observe({ type: 'largest-contentful-paint', buffered: true });
  });
}

/** The same page without a program behind it: whatever it asks for never comes. */
function writeLonelyPage(): string {
  const page = join(folder, 'page');
  // The built page is copied because its index.html gets changed below, and the program in dist
  // must stay as built.
  cpSync(join(program, 'renderer'), page, { recursive: true });
  const file = join(page, 'index.html');
  // Every property of this proxy is the proxy itself and every call returns a promise that never
  // settles. A chain of any depth such as desktopApi.a.b() therefore neither throws nor answers.
  const nobody = `<script>
    const nobody = new Proxy(() => {}, { get: () => nobody, apply: () => new Promise(() => {}) });
    window.desktopRpc = window.desktopApi = window.desktopBridge = nobody;
    localStorage.hasProject = 'true'; // else it first asks, and shows nothing meanwhile
  </script>`;
  const policy = /<meta http-equiv="Content-Security-Policy"[^>]*>/;
  // The script takes the place of the policy tag, so that policy can no longer keep an inline
  // script from running.
  writeFileSync(file, readFileSync(file, 'utf8').replace(policy, nobody));
  return pathToFileURL(file).href;
}

async function measurePushes(): Promise<void> {
  // The bare pipe is measured first and its browser stopped before the shell opens a window.
  const bare = await sendThroughBarePipe();
  const shell = createShell({ dataDirectory: join(folder, 'pushes'), headless: true });
  const window = await shell.openWindow({
    bounds: { x: 0, y: 0, width: 900, height: 700 },
    bridgeScript: await bundleBridge(),
  });
  await window.loadUrl(pathToFileURL(writePage(`port.on('stream', hear)`)).href);
  const page = window.page.mainFrame;
  const send = async () => {
    // The array is emptied in place because hear holds on to this very one. Awaiting it first
    // keeps the clearing from wiping out new numbers.
    await page.executeJavaScript('heard.length = 0');
    for (let number = 0; number < PUSHES; number++) {
      window.page.send('stream', envelope(number));
      // This yields to microtasks only: timers and arriving data wait until the loop is through.
      await null; // they come one by one
    }
    // The page answers when the last number is there, so the time covers delivery and not just
    // sending.
    if (!(await page.executeJavaScript(IS_COMPLETE))) throw new Error('Pushes were lost or mixed up.');
  };
  await send(); // the first time also compiles the code
  // The reading is taken after the warm-up, so the memory of the first pass is part of the base.
  const before = memory();
  const own: number[] = [];
  for (let round = 0; round < ROUNDS; round++) own.push(await timeAsync(send));
  report(`${PUSHES} pushes, against the same calls through a bare pipe`, median(own), bare, 2);
  report('memory after them, against before and 50 MB', memory() / MIB, before / MIB + 50, 1, 'MB');
  // The listener is attached before the window closes, so the event cannot slip by.
  const ended = new Promise<void>((end) => shell.app.on('allWindowsClosed', end));
  window.close();
  await ended; // until then the browser writes into the folder
}

async function sendThroughBarePipe(): Promise<number> {
  const browser = await startBareBrowser(pathToFileURL(writePage('')).href);
  const { sessionId, toBrowser } = browser;
  const send = async () => {
    await browser.evaluate('heard.length = 0');
    for (let number = 0; number < PUSHES; number++) {
      const params = { expression: `hear(${JSON.stringify(envelope(number))})` };
      // The replies to these calls come back on the pipe that DevToolsPipe also reads. Ids from
      // 1,000,000 upwards keep them apart from its own.
      const call = { id: FOREIGN_ID + number, sessionId, method: 'Runtime.evaluate', params };
      // On the debugging pipe each JSON message ends with a null byte.
      toBrowser.write(`${JSON.stringify(call)}\0`);
    }
    if (!(await browser.evaluate(IS_COMPLETE))) throw new Error('Calls were lost or mixed up.');
  };
  await send();
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) times.push(await timeAsync(send));
  browser.stop();
  return median(times);
}

function memory(): number {
  gc?.();
  // The resident size covers the whole Node process, buffers outside the JavaScript heap included,
  // but not the browser, which is a process of its own.
  return process.memoryUsage().rss;
}

/**
 * Both measurements write the same file, one after the other. The listener stands in front, since
 * the script passed in may use hear.
 */
function writePage(script: string): string {
  const file = join(folder, 'page.html');
  writeFileSync(file, `<!doctype html><title>Pushes</title><script>${LISTENER}${script}</script>`);
  return file;
}

/** The page's end of the messaging, as the program's own bridge script has it. */
async function bundleBridge(): Promise<string> {
  // The page gets the real port code, bundled from source. This text has no file of its own, so
  // resolveDir tells esbuild where its relative import starts, and the result stays in memory.
  const contents = `import { openBridgePort } from './bridgePort';
    const port = openBridgePort(() => true);
    port?.expose('port', { on: port.on });`;
  const stdin = { contents, resolveDir: resolve('main/src/shell') };
  const { outputFiles } = await build({ stdin, bundle: true, write: false });
  return outputFiles[0]?.text ?? '';
}

/** A browser as anybody would start it, with the page in it. */
async function startBareBrowser(url: string) {
  // With the pipe switch, Chromium reads commands from file descriptor 3 and writes answers to 4,
  // which is why stdio below has two pipes after the three ignored entries.
  const switches = ['--headless=new', '--remote-debugging-pipe', '--no-first-run'];
  // Chromium refuses to start as root with its sandbox on. Windows has no getuid, hence the
  // optional call.
  if (process.getuid?.() === 0) switches.push('--no-sandbox');
  const profile = `--user-data-dir=${join(folder, 'bare')}`;
  const browser = spawn(findBrowser() ?? '', [...switches, profile, url], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  });
  const [, , , toBrowser, fromBrowser] = browser.stdio as unknown as [null, null, null, Writable, Readable];
  const pipe = new DevToolsPipe(toBrowser, fromBrowser);
  // Until the page is listed, find gives undefined and reading targetId throws. untilThere takes
  // that as not yet and asks again.
  const page = await untilThere(async () => {
    const { targetInfos } = await pipe.session().send('Target.getTargets');
    return targetInfos.find((target) => target.url === url)!.targetId;
  });
  // Flattened sessions share the one pipe and are told apart by sessionId, which lets
  // sendThroughBarePipe write its calls directly.
  const { sessionId } = await pipe.session().send('Target.attachToTarget', { targetId: page, flatten: true });
  return {
    sessionId,
    toBrowser,
    async evaluate<Value>(expression: string): Promise<Value> {
      // The browser waits for a promise to settle and sends the plain value back, not a handle to
      // it.
      const question = { expression, awaitPromise: true, returnByValue: true };
      const { result } = await pipe.session(sessionId).send('Runtime.evaluate', question);
      return result.value;
    },
    stop: () => browser.kill('SIGKILL'),
  };
}

/**
 * Any error counts as not yet, so this suits reads that are bound to succeed in the end.
 */
async function untilThere<Value>(read: () => Promise<Value>): Promise<Value> {
  for (;;) {
    try {
      // The await matters: without it a rejection would pass by the catch and nothing would be
      // tried again.
      return await read();
    } catch {
      await wait(5); // the browser is still on its way there
    }
  }
}
