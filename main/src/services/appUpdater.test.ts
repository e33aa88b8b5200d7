/*
 * Runs the updater against a small local HTTP server that plays the update feed, and checks what
 * it reports, stores and is ready to start. Before each test the server offers version 2.0.0 with
 * a matching checksum, and `offer` or `files` can then change that offer. `updater` builds an
 * initialised instance for version 1.9.0, with each dependency replaceable. The tests go through
 * check, download and install in that order and read the outcome from the collected events.
 */
import { createHash } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { UpdaterEvent } from '../../../shared/types/updater';
import { recordingLogger, temporaryFolder } from '../../../test/builders';
import type { ChildProcessGone } from '../shell';
import { AppUpdater, type AppUpdaterDeps } from './appUpdater';
import { ProcessHttpExecutor } from './processHttpExecutor';
import { ShellHttpExecutor } from './updates';

/**
 * 16 characters repeated 10,000 times make 160,000 bytes.
 */
const PAYLOAD = Buffer.from('the new program '.repeat(10_000));
/**
 * In base64, the form in which the feed states the checksum.
 */
const SHA512 = createHash('sha512').update(PAYLOAD).digest('base64');

/**
 * What the server has, by file name. It is looked up at each request, so a test may change it
 * while the server runs.
 */
let files: Record<string, string | Buffer>;
let origin: string;
let events: UpdaterEvent[];

beforeEach(async () => {
  events = [];
  files = { 'Halvoran-2.0.0-mac.zip': PAYLOAD };
  offer({});
  const server = createServer((request, response) => {
    const name = request.url?.replace('/feed/', '') ?? '';
    // Redirects to the same name under `/feed/`. The default feed address lies under `/moved/`, so
    // `/moved/latest-mac.yml` is answered with 302 and then served from `/feed/latest-mac.yml`,
    // and ordinary tests cover redirects as well.
    if (request.url?.startsWith('/moved/')) {
      return response.writeHead(302, { location: `/feed/${request.url.slice('/moved/'.length)}` }).end();
    }
    const file = files[name];
    if (file === undefined) return response.writeHead(404).end();
    // Announces the length, which the download test expects as the total of the progress.
    return response.writeHead(200, { 'content-length': Buffer.byteLength(file) }).end(file);
  });
  // Port 0 lets the system choose a free one, so the origin is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});

/**
 * The defaults describe the real payload. A test overrides one field to make just that part of the
 * offer wrong.
 */
function offer({ path = 'Halvoran-2.0.0-mac.zip', sha512 = SHA512 }): void {
  // The notes are a YAML block indented by two spaces, so the list line with four keeps two of
  // them, as the first test expects.
  files['latest-mac.yml'] = [
    'version: 2.0.0',
    'files:',
    `  - url: ${path}`,
    `path: ${path}`,
    `sha512: ${sha512}`,
    "releaseDate: '2025-02-03T04:05:06.000Z'",
    'releaseNotes: |-',
    '  ## New',
    '',
    '    - several lines',
    'stagingPercentage: 100',
  ].join('\n');
}

function updater(deps: Partial<AppUpdaterDeps> = {}) {
  // Does nothing until `init` registers the real listener.
  let tellLostProcess: (details: ChildProcessGone) => void = () => {};
  const folder = join(temporaryFolder(), 'updates');
  const made = new AppUpdater({
    app: {
      // Ignores the event's name and keeps the listener registered last, so a test can report a
      // lost process itself.
      on: (_, listener) => {
        tellLostProcess = listener as typeof tellLostProcess;
        return () => {};
      },
    },
    isPackaged: true,
    currentVersion: '1.9.0',
    feedUrl: `${origin}/moved`,
    folder,
    processTransport: new ProcessHttpExecutor(),
    shellTransport: new ShellHttpExecutor({ fetch, fetchOnFreshSession: fetch }),
    // Collects the events in order; `beforeEach` starts a new list.
    send: (event) => events.push(event),
    quitAndRun: () => {},
    logger: recordingLogger(),
    platform: 'darwin',
    executable: '/Applications/Halvoran.app/Contents/MacOS/Halvoran',
    ...deps,
  });
  made.init();
  onTestFinished(() => made.stop());
  return { updater: made, folder, tellLostProcess: (details: ChildProcessGone) => tellLostProcess(details) };
}

/**
 * A set keeps the order of first appearance, so any number of progress events counts as one step
 * in the sequence.
 */
const kinds = () => [...new Set(events.map(({ kind }) => kind))];
const lastEvent = () => events.at(-1);

test('a newer version is found, fetched whole and installed only when asked', async () => {
  const quitAndRun = vi.fn();
  const { updater: app, folder } = updater({ quitAndRun });
  // Nothing has been downloaded yet, so there is nothing to install.
  expect(app.install()).toMatchObject({ success: false });
  expect(await app.check()).toEqual({
    supported: true,
    currentVersion: '1.9.0',
    updateAvailable: true,
    latestVersion: '2.0.0',
  });
  expect(lastEvent()).toEqual({
    kind: 'available',
    version: '2.0.0',
    releaseDate: '2025-02-03T04:05:06.000Z',
    releaseNotes: '## New\n\n  - several lines',
  });
  // Two requests at the same time must share one download, which the single `downloaded` event
  // below confirms.
  await Promise.all([app.download(), app.download()]);
  expect(kinds()).toEqual(['checking', 'available', 'download-progress', 'downloaded']);
  expect(events.filter(({ kind }) => kind === 'downloaded')).toHaveLength(1);
  expect(events.findLast(({ kind }) => kind === 'download-progress')).toMatchObject({
    percent: 100,
    total: PAYLOAD.length,
  });
  expect(await app.check()).toMatchObject({ downloadedVersion: '2.0.0' });

  const file = join(folder, 'Halvoran-2.0.0-mac.zip');
  expect(readFileSync(file).equals(PAYLOAD)).toBe(true);
  // The mask drops the bits for the file type. What remains lets only the owner into the folder.
  expect(statSync(folder).mode & 0o777).toBe(0o700);
  expect(quitAndRun).not.toHaveBeenCalled();
  expect(app.install()).toEqual({ success: true });
  // After `-c` and the script, the shell takes `update` as `$0`, the archive as `$1` and the
  // program as `$2`, so paths need not be written into the script. The last one is the bundle that
  // contains the configured executable.
  expect(quitAndRun).toHaveBeenCalledWith({
    command: '/bin/sh',
    args: ['-c', expect.stringContaining('ditto'), 'update', file, '/Applications/Halvoran.app'],
  });
});

// Each row spoils one thing in an otherwise valid offer. The last part of `x/..` is `..`, which
// would lead out of the folder. Plain HTTP is refused for the foreign host, although the other
// tests use it with 127.0.0.1.
test.each([
  ['a file that is not the one the feed means', { sha512: 'AAAA' }, 'checksum'],
  ['a name that leads out of the folder', { path: 'x/..' }, 'no proper file'],
  ['a file from an unprotected server', { path: 'http://example.com/x.zip' }, 'unprotected'],
  ['a file that is not there', { path: 'gone.zip' }, 'status 404'],
])('%s is not kept', async (_, offered, reason) => {
  offer(offered);
  const { updater: app } = updater();
  await app.check();
  await app.download();
  // Looks at the last event only, so it does not matter whether the check or the download raised
  // the error.
  expect(lastEvent()).toEqual({ kind: 'error', message: expect.stringContaining(reason) });
  expect(app.install()).toMatchObject({ success: false });
});

test.each([
  ['an unpackaged run', { isPackaged: false }],
  ['a platform without a feed', { platform: 'linux' }],
  ['a build without a feed', { feedUrl: undefined }],
] as const)('%s does not look for updates', async (_, deps) => {
  const { updater: app } = updater(deps);
  expect(await app.check()).toEqual({ supported: false, currentVersion: '1.9.0', updateAvailable: false });
  // Not even `checking` is sent, so the page has nothing to show in such a run.
  expect(events).toEqual([]);
});

test('a refusal of the server is told as it is, and not tried again', async () => {
  // Without its manifest the server answers 404. It has been reached, so the other transport could
  // not do better and must stay unused.
  delete files['latest-mac.yml'];
  const fetchByShell = vi.fn();
  const shellTransport = new ShellHttpExecutor({ fetch: fetchByShell, fetchOnFreshSession: fetchByShell });
  const { updater: app } = updater({ shellTransport });
  expect(await app.check()).toEqual({ supported: true, currentVersion: '1.9.0', updateAvailable: false });
  expect(lastEvent()).toEqual({ kind: 'error', message: expect.stringContaining('404') });
  expect(fetchByShell).not.toHaveBeenCalled();
});

test('where only the system knows the way out, updates take it, even after its network has crashed', async () => {
  // Relies on nothing listening on port 1, so a direct connection fails.
  const closed = 'http://127.0.0.1:1';
  // Plays the proxy: it swaps the closed address for that of the real server, so only requests
  // through the shell arrive.
  const throughProxy = (url: string) => fetch(url.replace(closed, origin));
  const viaProxy = vi.fn(throughProxy);
  const onFreshSession = vi.fn(throughProxy);
  const { updater: app, tellLostProcess } = updater({
    feedUrl: `${closed}/feed`,
    shellTransport: new ShellHttpExecutor({ fetch: viaProxy, fetchOnFreshSession: onFreshSession }),
  });
  expect(await app.check()).toMatchObject({ updateAvailable: true });
  expect(viaProxy).toHaveBeenCalledTimes(1);

  const networkProcess = { type: 'Utility', serviceName: 'network.mojom.NetworkService', exitCode: 1 };
  // A network process that ended cleanly is no crash, so the usual session must stay in use.
  tellLostProcess({ ...networkProcess, reason: 'clean-exit' });
  // From here on both ways fail, so the message and the calls show which one was taken.
  for (const request of [viaProxy, onFreshSession]) request.mockRejectedValue(new Error('net::ERR_FAILED'));
  await app.check();
  expect(lastEvent()).toEqual({ kind: 'error', message: 'net::ERR_FAILED' });
  expect(onFreshSession).not.toHaveBeenCalled();

  // After a real crash the request goes through the fresh session. As that fails too, the user is
  // told to relaunch instead of being shown the bare network error.
  tellLostProcess({ ...networkProcess, reason: 'crashed' });
  await app.check();
  expect(onFreshSession).toHaveBeenCalledTimes(1);
  expect(lastEvent()).toEqual({ kind: 'error', message: expect.stringContaining('relaunch Halvoran') });
});
