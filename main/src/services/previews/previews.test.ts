/*
 * Tests the preview servers through real HTTP on the loopback address, and the frame watchdog
 * through hand-made frames and metrics. `prototypes` and `watch` build the object under test and
 * hand out the same objects that its callbacks read, so a test changes pages, load or targets
 * between requests or polls and sees the effect at the next one. Managers are also kept in a list,
 * from which a hook after each test closes the servers that are still open.
 */
import { request } from 'node:http';
import { afterEach, expect, test, vi } from 'vitest';
import { recordingLogger } from '../../../../test/builders';
import { DesignFrameWatchdog, type WatchedFrame } from './designFrameWatchdog';
import { DesignPrototypeServerManager } from './designPrototypeServer';

const managers: DesignPrototypeServerManager[] = [];
afterEach(async () => {
  // `splice(0)` empties the list as it hands the managers out, so a later test does not stop them
  // again. For one already stopped, `stopAll` finds no server to close.
  for (const manager of managers.splice(0)) await manager.stopAll();
});

function prototypes(pages: Record<string, string> = { run: '<!doctype html><h1>Export</h1>' }) {
  const logger = recordingLogger();
  const origins = new Set<string>();
  const watchdog = { start: vi.fn(), stop: vi.fn() };
  const onServerStopped = vi.fn();
  const manager = new DesignPrototypeServerManager({
    loadHtml: async (runId) => pages[runId] ?? null,
    ...{ watchdog, onServerStopped, logger },
    registerOrigin: (origin) => origins.add(origin),
    unregisterOrigin: (origin) => origins.delete(origin),
  });
  managers.push(manager);
  return { manager, pages, origins, watchdog, onServerStopped };
}

test('a prototype has an address of its own that shows each new version', async () => {
  const { manager, pages, origins, watchdog } = prototypes();
  // The second call comes while the first is still opening its server, so it gets the promise kept
  // in `starting` instead of a second server.
  const [address, same] = await Promise.all([manager.ensure('run'), manager.ensure('run')]);
  expect(same).toBe(address);
  const page = await fetch(address);
  expect(await page.text()).toMatch(/^<!doctype html><script>.*<h1>Export<\/h1>$/s);
  expect(page.headers.get('origin-agent-cluster')).toBe('?1');
  pages['run'] = 'later';
  expect(await (await fetch(address)).text()).toContain('later');
  expect(origins).toEqual(new Set([new URL(address).origin]));
  expect(await manager.stop('run')).toBe(true); // with the connections of fetch still open
  expect(await manager.stop('run')).toBe(false);
  expect(origins.size).toBe(0);
  expect(watchdog.stop).toHaveBeenCalledOnce();
  // The new server draws a new random token, so the address differs even if the system hands out
  // the same port.
  expect(await manager.ensure('run')).not.toBe(address);
});

test('a request without the token learns nothing', async () => {
  const { manager } = prototypes({});
  const address = await manager.ensure('run');
  const { origin } = new URL(address);
  const [, token = ''] = new URL(address).pathname.split('/');
  const answers = await Promise.all(
    [
      `/${token}/prototype/index.html`,
      `/${token}/../secret`,
      '/prototype/index.html',
      `/${'0'.repeat(32)}/`,
    ].map((path) => ask(origin, path)),
  );
  // One member in the set means that a right token without a page, a wrong token and a missing one
  // get the same answer.
  expect(new Set(answers)).toEqual(new Set(['404 Not Found']));
  expect(await ask(origin, new URL(address).pathname, 'POST')).toBe('405 Method Not Allowed');
});

test('of a frozen prototype only our own script runs', async () => {
  const { manager } = prototypes();
  const address = await manager.hostComment(
    'run',
    '<!doctype html><button onclick="steal()">Export</button>',
  );
  const page = await fetch(address);
  const [, nonce] = /<script nonce="(\w+)">/.exec(await page.text()) ?? [];
  const policy = page.headers.get('content-security-policy');
  expect(policy).toMatch(/^sandbox allow-scripts;/);
  expect(policy?.match(/script-src [^;]*/)?.[0]).toBe(`script-src 'nonce-${nonce}'`);
  // The server holds one frozen page at a time: hosting the next replaces it, and the old path
  // then matches nothing.
  await manager.hostComment('run', 'next');
  expect((await fetch(address)).status).toBe(404);
  await expect(manager.hostComment('run', 'x'.repeat(2 * 1024 * 1024 + 1))).rejects.toThrow('too large');
});

test('the end of the window ends all servers, and says so', async () => {
  const { manager, onServerStopped, origins, watchdog } = prototypes();
  // Only the first notification throws, so `stopAll` must go on to the second server for both runs
  // to be listed below.
  onServerStopped.mockImplementationOnce(() => {
    throw new Error('the window is gone');
  });
  await Promise.all([manager.ensure('run'), manager.ensure('other')]);
  await manager.stopAll();
  expect(onServerStopped.mock.calls.flat().sort()).toEqual(['other', 'run']);
  expect(origins.size).toBe(0);
  expect(watchdog.stop).toHaveBeenCalledOnce();
});

const PROTOTYPE = 'http://127.0.0.1:4000';

function watch(frames: WatchedFrame[], load: { cpuPercent?: number; workingSetKb?: number }) {
  const killed: number[] = [];
  const told = vi.fn();
  const targets = [{ origin: PROTOTYPE, runId: 'run' }];
  const dog = new DesignFrameWatchdog({
    getTargets: () => targets,
    getFrames: () => frames,
    getMetrics: async () =>
      [50, 51, 60].map((pid) => ({ pid, type: 'renderer', cpuPercent: 0, workingSetKb: 1000, ...load })),
    // Records the call and then throws, so a failing kill must neither break the polling nor be
    // repeated.
    killPid(pid) {
      killed.push(pid);
      throw new Error('it has just ended');
    },
    sendToRenderer: told,
    cpuCount: 10,
    getLoad: () => 0,
    mainProcessPid: 60,
    logger: recordingLogger(),
  });
  return { dog, killed, told, load, targets };
}

const frame = (osProcessId: number, url = `${PROTOTYPE}/token/index.html`) => ({ url, osProcessId });
const deadFrame = {
  osProcessId: 50,
  get url(): string {
    throw new Error('gone');
  },
};

// `polls` is the poll at which the process is ended: for `cpu`, two polls pass without effect, the
// third ends process 50, and a fourth must not do it again.
test.each([
  ['keeps a processor busy', { cpuPercent: 10 }, 3, 'cpu'],
  ['takes too much memory', { workingSetKb: 1_600_000 }, 2, 'memory'],
])('a prototype that %s is ended once, and the page hears why', async (_, load, polls, reason) => {
  const { dog, killed, told } = watch([frame(50), deadFrame, frame(51, 'file:///index.html')], load);
  for (let poll = 1; poll < polls; poll++) await dog.poll();
  expect(killed).toEqual([]);
  await dog.poll();
  await dog.poll();
  expect(killed).toEqual([50]);
  expect(told.mock.calls).toEqual([[{ runId: 'run', kind: 'frame-terminated', reason }]]);
});

test('nothing but a prototype is ever ended, and none for one busy moment', async () => {
  // Each process is spared for another reason: 51 also draws a `file:` page, 60 is the main
  // process, and 1 has no metrics.
  const frames = [frame(51), frame(51, 'file:///index.html'), frame(60), frame(1)];
  const { dog, killed, load, targets } = watch(frames, { cpuPercent: 10 });
  for (let poll = 0; poll < 4; poll++) await dog.poll();
  frames.push(frame(50));
  load.cpuPercent = 1;
  await dog.poll();
  load.cpuPercent = 10;
  await dog.poll();
  // Process 50 has had one busy poll by now. Without its target it no longer counts as a
  // prototype, so four further busy polls do not end it.
  targets.pop();
  for (let poll = 0; poll < 4; poll++) await dog.poll();
  expect(killed).toEqual([]);
});

/** Unlike fetch, sends the path as it stands. */
function ask(origin: string, path: string, method = 'GET'): Promise<string> {
  return new Promise((resolve, reject) => {
    request(origin, { path, method }, (response) => {
      response.setEncoding('utf8');
      let body = '';
      response.on('data', (text) => (body += text));
      // Gives for example `404 Not Found`, where the body is the status text that the server
      // writes.
      response.on('end', () => resolve(`${response.statusCode} ${body}`));
    })
      .on('error', reject)
      .end();
  });
}
