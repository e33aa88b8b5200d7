/** What it costs to get a backlog from another computer, beside writing the same items, and to stay equal afterwards. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { DatabaseService } from '../main/src/database/database';
import { selectProjectBacklog } from '../main/src/orchestrator/backlogReadModel';
import { TaskChangeRouter } from '../main/src/orchestrator/taskChangeRouter';
import { RemoteSyncEngine } from '../main/src/services/remoteSync/remoteSyncEngine';
import * as store from '../main/src/services/remoteSync/store';
import { SyncHttpClient } from '../main/src/services/remoteSync/syncHttpClient';
import { startCloud } from '../test/stand-ins/cloud/server';
import { median, report, timeAsync } from './tools/measure';

const JOINED = 2000;
const QUIET = 5000;
const QUIET_PASSES = 300;
const body = 'A line of the specification.\n'.repeat(20);

const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
const cloud = await startCloud();
const opened: DatabaseService[] = [];
try {
  await measureJoin();
  await measureQuiet();
} finally {
  for (const service of opened) service.close();
  cloud.close();
  rmSync(folder, { recursive: true, force: true });
}

function computer(letters: string) {
  const logger = { info() {}, warn() {}, error: console.error, debug() {} };
  const service = new DatabaseService(join(folder, `${letters}.db`), logger);
  service.initialize();
  opened.push(service);
  service.createProject('Shop', `/${letters}`);
  const db = service.getDb();
  const router = new TaskChangeRouter(db);
  const device = cloud.accounts.add(letters);
  const client = new SyncHttpClient({
    ...{ origin: cloud.origin, fetch, appVersion: '1', getToken: () => device.token },
  });
  const engine = new RemoteSyncEngine({ db, router, client, deviceId: device.deviceId });
  return {
    ...{ db, device },
    async write(items: number) {
      for (let number = 0; number < items; number++) {
        await router.applyChange(1, { actor: 'user', entityType: 'task', title: `Item ${number}`, body });
      }
    },
    join(remoteId: string) {
      store.putDevice(db, { ...device, active: true });
      store.optIn(db, 1, remoteId, 'host/shop');
    },
    async pass() {
      const { status } = await engine.syncProject(1);
      if (status !== 'ok') throw new Error(status);
    },
  };
}

async function measureJoin(): Promise<void> {
  const home = computer('HOM');
  const remote = cloud.sync.createProject(home.device, 'Shop', 'host/shop');
  await home.write(JOINED);
  home.join(remote.id);
  await home.pass();
  const rounds = [];
  for (const letters of ['ONE', 'TWO', 'TRI']) {
    const written = await timeAsync(() => computer(`${letters} by hand`).write(JOINED));
    const joining = computer(letters);
    joining.join(remote.id);
    const probe = watch(joining.db);
    const joined = await timeAsync(joining.pass);
    const busy = probe.stop();
    const idle = watch(joining.db);
    await wait(joined);
    rounds.push({ written, joined, longer: busy - idle.stop() });
    const { length } = selectProjectBacklog(joining.db, 1);
    if (length !== JOINED) throw new Error(`${length} items arrived`);
  }
  const [joined, written] = [rounds.map((one) => one.joined), rounds.map((one) => one.written)];
  report(`${JOINED} items from another computer against written`, median(joined), median(written), 3);
  const longer = median(rounds.map((one) => one.longer)).toFixed(1);
  console.log(`a read from the page takes ${longer} ms longer at worst meanwhile (20 at most)`);
}

async function measureQuiet(): Promise<void> {
  const settled = computer('QUI');
  const remote = cloud.sync.createProject(settled.device, 'Shop', 'host/quiet');
  await settled.write(QUIET);
  settled.join(remote.id);
  await settled.pass();
  cloud.calls.length = 0;
  global.gc?.();
  const before = process.memoryUsage().heapUsed;
  const quiet = await timeAsync(async () => {
    for (let passes = 0; passes < QUIET_PASSES; passes++) await settled.pass();
  });
  const pushes = cloud.calls.filter(({ path }) => path.endsWith('/push')).length;
  cloud.calls.length = 0;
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
    longest = Math.max(longest, now - asked - 5);
    asked = now;
  }, 5);
  return {
    stop() {
      clearInterval(timer);
      return longest;
    },
  };
}
