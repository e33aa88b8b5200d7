/** What it costs to get a backlog from another computer, beside writing the same items, and to stay equal afterwards. */
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { isMainThread, parentPort, Worker } from 'node:worker_threads';
import { DatabaseService } from '../main/src/database/database';
import { keepLogShort } from '../main/src/database/log';
import { selectProjectBacklog } from '../main/src/orchestrator/backlogReadModel';
import { TaskChangeRouter } from '../main/src/orchestrator/taskChangeRouter';
import { RemoteSyncEngine } from '../main/src/services/remoteSync/remoteSyncEngine';
import * as store from '../main/src/services/remoteSync/store';
import { SyncHttpClient } from '../main/src/services/remoteSync/syncHttpClient';
import { shippedFile } from '../main/src/utils/shippedFile';
import { startCloud } from '../test/stand-ins/cloud/server';
import { median, report, timeAsync } from './tools/measure';

/**
 * Runs in two threads: the main one measures, and a worker started from this same file plays the
 * cloud and tells how many pushes it has had. A computer here is a database of its own, with a
 * router that writes items and an engine that syncs them with that cloud. First, three computers
 * fetch a backlog that another has pushed, beside writing as many items by hand; then one computer
 * repeats passes in which nothing has changed. Devices and projects are found by their place in
 * the two lists below, so they must be created in that order.
 */
const JOINED = 2000;
const QUIET = 5000;
const QUIET_PASSES = 300;
const body = 'A line of the specification.\n'.repeat(20);

const LETTERS = ['HOM', 'ONE', 'TWO', 'TRI', 'QUI'] as const;
const PROJECTS = ['shop', 'quiet'] as const;

// The service gets a thread of its own, since the real one is on another computer.
if (!isMainThread) await playCloud();
const worker = new Worker(fileURLToPath(import.meta.url));
/**
 * The first message carries the origin, the devices and the projects. It is copied from thread to
 * thread, so it must stay plain data without functions.
 */
const [cloud] = (await once(worker, 'message')) as [Awaited<ReturnType<typeof openCloud>>];
const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
const opened: DatabaseService[] = [];
try {
  await measureJoin();
  await measureQuiet();
} finally {
  for (const service of opened) service.close();
  await worker.terminate();
  rmSync(folder, { recursive: true, force: true });
}

async function playCloud(): Promise<never> {
  parentPort?.postMessage(await openCloud());
  // Never settles, so the worker does not go on to the measurements, and it lasts until
  // terminate() ends it.
  return new Promise(() => {});
}

async function openCloud() {
  const { origin, accounts, sync, calls } = await startCloud();
  parentPort?.on('message', () => {
    // Taking the calls out of the record is what makes each answer start where the previous one
    // ended.
    const pushes = calls.splice(0).filter(({ path }) => path.endsWith('/push'));
    parentPort?.postMessage(pushes.length);
  });
  const devices = LETTERS.map((letters) => accounts.add(letters));
  const projects = PROJECTS.map((name) => sync.createProject(devices[0]!, name, `host/${name}`));
  return { origin, devices, projects };
}

/** Since the last time it was asked. */
async function countPushes(): Promise<number> {
  // The next message is taken for the answer, so only one question may be open at a time.
  worker.postMessage('count');
  return (await once(worker, 'message'))[0];
}

function computer(letters: (typeof LETTERS)[number], file: string = letters) {
  const logger = { info() {}, warn() {}, error: console.error, debug() {} };
  const service = new DatabaseService(join(folder, `${file}.db`), logger);
  service.initialize();
  keepLogShort(service.getDb(), shippedFile('logMover.js')); // as the program does
  opened.push(service);
  // The calls below name this project by the number 1, which relies on its being the first in a
  // new database.
  service.createProject('Shop', `/${file}`);
  const db = service.getDb();
  const router = new TaskChangeRouter(db);
  const device = cloud.devices[LETTERS.indexOf(letters)]!;
  const client = new SyncHttpClient({
    ...{ origin: cloud.origin, fetch, appVersion: '1', getToken: () => device.token },
  });
  const engine = new RemoteSyncEngine({ db, router, client, deviceId: device.deviceId });
  return {
    db,
    async write(items: number) {
      for (let number = 0; number < items; number++) {
        await router.applyChange(1, { actor: 'user', entityType: 'task', title: `Item ${number}`, body });
        // Gives timers a turn after each item, so that the reads of watch can come between the
        // writes.
        await nextTurn();
      }
    },
    join(name: (typeof PROJECTS)[number]) {
      store.putDevice(db, { ...device, active: true });
      store.optIn(db, 1, cloud.projects[PROJECTS.indexOf(name)]!.id, `host/${name}`);
    },
    async pass() {
      const { status } = await engine.syncProject(1);
      // A pass that failed must not be timed as if it were a quick one.
      if (status !== 'ok') throw new Error(status);
    },
  };
}

async function measureJoin(): Promise<void> {
  const home = computer('HOM');
  await home.write(JOINED);
  home.join('shop');
  await home.pass();
  const rounds: Record<'written' | 'joined' | 'usual' | 'longest', number>[] = [];
  for (const letters of ['ONE', 'TWO', 'TRI'] as const) {
    // Has the same device but a file of its own, and does not join, so its items are written and
    // nothing else.
    const byHand = computer(letters, `${letters} by hand`);
    const joining = computer(letters);
    joining.join('shop');
    const writing = watch(byHand.db);
    const written = await timeAsync(() => byHand.write(JOINED));
    const usual = writing.stop();
    const receiving = watch(joining.db);
    // The method is handed over without its object, which works because it uses engine and not
    // this.
    const joined = await timeAsync(joining.pass);
    rounds.push({ written, joined, usual, longest: receiving.stop() });
    const { length } = selectProjectBacklog(joining.db, 1);
    // A single pass has to bring the whole backlog; with a part of it, the time would look too
    // good.
    if (length !== JOINED) throw new Error(`${length} items arrived`);
  }
  // Takes the median of each figure on its own, so two figures that are compared may come from
  // different rounds.
  const middle = (of: keyof (typeof rounds)[0]) => median(rounds.map((round) => round[of]));
  report(`${JOINED} items from another computer against written`, middle('joined'), middle('written'), 3);
  const what = 'the longest that a read waits meanwhile, against while they are written and 20 ms';
  // With a usual wait of 4 ms, the longest is held against 24.
  report(what, middle('longest'), middle('usual') + 20, 1);
}

async function measureQuiet(): Promise<void> {
  const settled = computer('QUI');
  await settled.write(QUIET);
  settled.join('quiet');
  await settled.pass();
  // The answer is dropped: asking empties the record, so the pushes of the first pass do not count
  // among the quiet ones.
  await countPushes();
  global.gc?.();
  // Tells the heap of this thread alone; the worker that plays the cloud has its own.
  const before = process.memoryUsage().heapUsed;
  const quiet = await timeAsync(async () => {
    for (let passes = 0; passes < QUIET_PASSES; passes++) await settled.pass();
  });
  const pushes = await countPushes();
  global.gc?.();
  const grown = (process.memoryUsage().heapUsed - before) / 2 ** 20;
  console.log(
    `${QUIET_PASSES} quiet passes over ${QUIET} items: ${(quiet / QUIET_PASSES).toFixed(1)} ms each, ` +
      `${pushes} pushes (0), memory ${grown.toFixed(1)} MB more (20 at most)`,
  );
}

/** Reads as the page does, again and again, and remembers the longest wait for its turn. */
function watch(db: ReturnType<DatabaseService['getDb']>) {
  let longest = 0;
  let asked = performance.now();
  const timer = setInterval(() => {
    db.prepare('SELECT id FROM tasks LIMIT 1').get();
    const now = performance.now();
    // The timer is due after 5 ms, and what goes beyond that is waiting: asked at 100 and served
    // at 137 makes 32.
    longest = Math.max(longest, now - asked - 5);
    asked = now;
  }, 5);
  return {
    stop() {
      // Has to happen before the database is closed, or the timer would go on reading from it.
      clearInterval(timer);
      return longest;
    },
  };
}
