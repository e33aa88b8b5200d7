/** How fast a browser tab answers a key, and what tabs cost that nobody sees. */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { DatabaseService } from '../main/src/database';
import { WebBrowsers } from '../main/src/shell/webBrowsers';
import type { WebPage } from '../main/src/shell/webPage';
import { RunningApp } from '../test/app/runningApp';
import { projectWithSession } from '../test/builders/projectWithSession';
import { median, report } from './tools/measure';

const KEYS = 40;
const HIDDEN_TABS = 10;
const WATCHED_MS = 5000;
/** A browser that has just opened a page is busy with itself for a while. */
const SETTLING_MS = 15_000;

/** Each key changes everything that one sees, and nothing else does. */
const COLOURS = `<!doctype html><title>Colours</title><body style="height: 100vh; margin: 0" tabindex="0">
  <script>let hue = 0; onkeydown = () => { document.body.style.background = 'hsl(' + (hue += 70) + ' 50% 50%)' };
  document.body.focus()</script>`;
/**
 * Never comes to rest: the style turns the box, and the script changes the title with every frame.
 * A tab that still draws while hidden therefore shows up clearly in the processor time.
 */
const ANIMATION = `<!doctype html><style>@keyframes turn { to { rotate: 360deg } }
  div { width: 300px; height: 300px; background: linear-gradient(red, blue); animation: turn 2s linear infinite }
  </style><div></div><script>const draw = () => { document.title++; requestAnimationFrame(draw) }; draw()</script>`;

const NO_MODIFIERS = { altKey: false, ctrlKey: false, metaKey: false, shiftKey: false };

const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
const program = resolve('dist/bench-tabs'); // where it finds its packages
const site = createServer(({ url }, response) =>
  response.setHeader('content-type', 'text/html').end(url === '/animation' ? ANIMATION : COLOURS),
);
// Port 0 lets the system choose a free one, which is known only once the server listens.
await new Promise<void>((listening) => site.listen(0, '127.0.0.1', listening));
const origin = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
const browsers = new WebBrowsers(join(folder, 'browsers'), () => Promise.resolve(1));
try {
  await measureKeys();
  await measureHiddenTabs();
} finally {
  await browsers.close();
  rmSync(program, { recursive: true, force: true });
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
}
// The site is still listening and would keep the process alive.
process.exit();

async function measureKeys(): Promise<void> {
  execFileSync(process.execPath, ['scripts/build.mjs', '--out', program], {
    env: { ...process.env, NODE_ENV: 'production' },
  });
  const dataDirectory = join(folder, 'data');
  const database = new DatabaseService(join(dataDirectory, 'sessions.db'));
  database.initialize();
  projectWithSession(database.getDb(), { path: folder, session: { name: 'Tabs' } });
  // Closed before the app starts, which opens the same data directory and finds the session there.
  database.close();
  // This tab lives in the present process, without the app's window around it. Its time from key
  // to picture is the part that the browser needs anyway.
  const bare = browsers.open('keys');
  bare.setSize({ width: 800, height: 700 });
  bare.setShown(true);
  await bare.load(origin);
  // The same press and release that openTab makes with its click, so both pages have been clicked
  // before the first key.
  const corner = { x: 1, y: 1, ...NO_MODIFIERS, button: 'left', clicks: 1 } as const;
  bare.send({ kind: 'press', buttons: 1, ...corner });
  bare.send({ kind: 'release', buttons: 0, ...corner });
  const app = await RunningApp.start({ dataDirectory, program });
  try {
    const { page } = app;
    await openTab(page);
    const [untilMain, untilPage]: [number[], number[]] = [[], []];
    // In turns, so that a busy moment of the machine meets both.
    for (let key = 0; key < KEYS; key++) {
      untilMain.push(await timeToMain(bare));
      untilPage.push(await timeToPage(page));
    }
    // If the bare tab needs 30 ms, the app may take 80: the way through the program to its window
    // gets 50 ms.
    const allowed = median(untilMain) + 50;
    report('from a key to its picture, against 50 ms after its arrival here', median(untilPage), allowed, 1);
  } finally {
    await app.quit();
  }
}

async function openTab(page: Page): Promise<void> {
  await page.getByRole('navigation', { name: 'Sessions' }).getByText('Tabs').click();
  await page.getByRole('button', { name: 'Add a tab' }).click();
  await page.getByRole('menuitem', { name: 'New browser tab' }).click();
  await page.getByRole('textbox', { name: 'Address' }).fill(origin);
  await page.keyboard.press('Enter');
  // The name of the tab is the title of the page, so its appearance shows that the page has been
  // loaded.
  await page.getByRole('tab', { name: 'Colours' }).waitFor();
  // Puts the focus on the picture of the page. Until then a key would go to some other part of the
  // window.
  await page.getByRole('textbox', { name: 'The page' }).click();
}

/**
 * Times one key from its sending to the next picture. A key changes the colour of the whole page,
 * and nothing else there moves, so the next picture is the answer to it.
 */
async function timeToMain(tab: WebPage): Promise<number> {
  await wait(200); // for what is still under way
  const start = performance.now();
  const seen = new Promise<number>((tell) => {
    const stop = tab.on('picture', () => {
      // Stops listening after one picture, so that listeners do not pile up over the 40 keys.
      stop();
      tell(performance.now() - start);
    });
  });
  const key = { key: 'a', code: 'KeyA', keyCode: 65, location: 0, text: 'a', ...NO_MODIFIERS };
  tab.send({ kind: 'keyDown', isRepeat: false, ...key });
  tab.send({ kind: 'keyUp', ...key, text: '' });
  return seen;
}

async function timeToPage(page: Page): Promise<number> {
  await wait(200);
  // The listener has to be in place before the key is pressed. The promise is stored on the window
  // and not returned, since evaluate would wait for it, and the key would never come.
  await page.evaluate(() => {
    const own = window as unknown as { seen: Promise<number> };
    own.seen = new Promise((tell) => {
      const onKey = () => {
        // The clock starts inside the page when the key arrives there, so the way from this script
        // to the window does not count.
        const start = performance.now();
        const picture = document.querySelector('.page-picture img');
        // Waits for the load of the next picture in the same image element, the moment at which it
        // can be shown.
        picture?.addEventListener('load', () => tell(performance.now() - start), { once: true });
      };
      // Capturing on the window comes ahead of handlers further down, so the time they take is
      // included.
      addEventListener('keydown', onKey, { capture: true, once: true });
    });
  });
  await page.keyboard.press('a');
  // Collects the stored promise, which may have been settled by now or may still be waiting for
  // the picture.
  return page.evaluate(() => (window as unknown as { seen: Promise<number> }).seen);
}

/**
 * First watches one visible tab, then hides it and opens more that are never shown. The ten hidden
 * tabs are measured together, not one by one.
 */
async function measureHiddenTabs(): Promise<void> {
  const open = async () => {
    const tab = browsers.open('animations');
    await tab.load(`${origin}/animation`);
    return tab;
  };
  const first = await open();
  first.setShown(true);
  const shown = await watch();
  first.setShown(false);
  // Starts at 1, because the first tab, now hidden, is one of the ten.
  for (let tab = 1; tab < HIDDEN_TABS; tab++) await open();
  const hidden = await watch();
  report(`processor time of ${HIDDEN_TABS} hidden tabs, against one shown`, hidden, shown, 0.1, 'ticks');
}

/** The processor time of all browsers, in hundredths of a second. */
async function watch(): Promise<number> {
  // The start of new pages costs a lot of processor time itself, which must be over before the
  // first reading.
  await wait(SETTLING_MS);
  const before = processorTime();
  await wait(WATCHED_MS);
  return processorTime() - before;
}

function processorTime(): number {
  // Finds the processes by the folder in their command line. It is new for each run, so other
  // browsers on the machine are not counted.
  const pids = execFileSync('pgrep', ['--full', join(folder, 'browsers')], { encoding: 'utf8' });
  return pids
    .trim()
    .split('\n')
    .map((pid) => {
      // The second field of this line is the program's name in brackets, which may contain spaces.
      // Everything up to the last bracket is cut off, so that splitting at spaces gives fixed
      // places.
      const fields = readFileSync(`/proc/${pid}/stat`, 'utf8')
        .replace(/^.*\) /, '')
        .split(' ');
      // After the cut the list begins with the third field, so 11 and 12 are fields 14 and 15: the
      // time spent in the program and in the kernel on its behalf, in clock ticks.
      return Number(fields[11]) + Number(fields[12]);
    })
    .reduce((sum, time) => sum + time, 0);
}
