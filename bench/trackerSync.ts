/** What a first import costs beside the same items written by hand, and whether a quiet connection stays quiet. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { DatabaseService } from '../main/src/database/database';
import { selectTaskById } from '../main/src/orchestrator/backlogReadModel';
import { TaskChangeRouter } from '../main/src/orchestrator/taskChangeRouter';
import type { TrackerAdapter, TrackerIssue } from '../main/src/services/trackerSync/adapterTypes';
import { PROVIDER_CAPABILITIES } from '../main/src/services/trackerSync/capabilities';
import { updateConnectionSettings } from '../main/src/services/trackerSync/store';
import { TrackerSyncService } from '../main/src/services/trackerSync/trackerSyncService';
import type { SecretStore } from '../main/src/shell';
import { Breaths } from '../main/src/utils/workSlices';
import { trackerConnection } from '../test/builders/trackerConnection';
import { median, report, timeAsync } from './tools/measure';

const ISSUES = 2000;
const QUIET_PASSES = 300;

const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
const logger = { info() {}, warn() {}, error: console.error, debug() {} };
const service = new DatabaseService(join(folder, 'trackers.db'), logger);
const states = [
  { id: 'backlog', name: 'Backlog', color: null, group: 'backlog' },
  { id: 'done', name: 'Done', color: null, group: 'completed' },
] as const;
/**
 * Even numbers are in the backlog and odd ones done, so 1000 of the 2000 also need a move to
 * another stage when they are written by hand.
 */
const issues = Array.from({ length: ISSUES }, (_, number): TrackerIssue => {
  // One second apart, so each issue has its own moment and the list runs from oldest to newest.
  const moment = new Date(1.7e12 + number * 1000).toISOString();
  return {
    externalId: `issue-${number}`,
    identifier: `FER-${number}`,
    title: `Issue ${number}`,
    description: 'A line of the description.\n'.repeat(20),
    url: '',
    stateId: number % 2 ? 'done' : 'backlog',
    assignee: null,
    estimate: null,
    parentExternalId: null,
    updatedAt: moment,
    archivedAt: null,
    priority: '2',
    category: null,
    recoveryClientKey: null,
  };
});

try {
  service.initialize();
  await measureImport();
} finally {
  service.close();
  rmSync(folder, { recursive: true, force: true });
}

async function measureImport(): Promise<void> {
  const router = new TaskChangeRouter(service.getDb());
  const written: number[] = [];
  const imported: number[] = [];
  const waits: number[] = [];
  const handWaits: number[] = [];
  const idleWaits: number[] = [];
  // Made ahead of the loop because each round begins by stopping a connection and watching its
  // project.
  let connected = connect(router);
  for (let round = 0; round < 3; round++) {
    // Stops the service of the round before, so that it does no work of its own while the items
    // are written by hand.
    connected.stop();
    const byHand = watch(connected.projectId);
    written.push(await timeAsync(() => writeByHand(router)));
    handWaits.push(byHand.stop());
    // A fresh project and workspace for each round, so that each import is a first one.
    connected = connect(router);
    const probe = watch(connected.projectId);
    const duration = await timeAsync(connected.pass);
    imported.push(duration);
    waits.push(probe.stop());
    const idle = watch(connected.projectId);
    // Idles for as long as the import took, which gives a rare slow moment the same chance to turn
    // up in both.
    await wait(duration);
    idleWaits.push(idle.stop());
  }
  // Both hold the database's own upkeep, whose length is the disk's.
  const [longer, alsoByHand] = [waits, handWaits].map((these) => median(these) - median(idleWaits));
  console.log(
    `a read from the page takes ${longer!.toFixed(1)} ms longer at worst during an import (20 at most), ` +
      `and ${alsoByHand!.toFixed(1)} ms while the same is written by hand`,
  );
  report(`${ISSUES} issues imported against written`, median(imported), median(written), 2, 'ms');

  // Collects before both readings, so that garbage does not pass for growth. Without `--expose-gc`
  // there is no `gc` and both calls are skipped.
  global.gc?.();
  const before = process.memoryUsage().heapUsed;
  // `connected` is still the connection of the last round, whose issues have been imported, and
  // the adapter's list does not change between passes.
  const quiet = await timeAsync(async () => {
    for (let passes = 0; passes < QUIET_PASSES; passes++) await connected.pass();
  });
  global.gc?.();
  const grown = (process.memoryUsage().heapUsed - before) / 2 ** 20;
  const cost = `${(quiet / QUIET_PASSES).toFixed(1)} ms each`;
  connected.stop();
  console.log(`${QUIET_PASSES} quiet passes: ${cost}, memory ${grown.toFixed(1)} MB more (20 at most)`);
}

/**
 * Builds a project with a tracker connection whose adapter answers from `issues` in memory, so no
 * network time is in the figures. The random path keeps the projects apart.
 */
function connect(router: TaskChangeRouter) {
  const projectId = service.createProject('Ferry', `/${Math.random()}`).id;
  const db = service.getDb();
  // Each project its own workspace, or the second one would find its issues linked already.
  const { id } = trackerConnection({ db: db as never, projectId }, { workspace_id: `ws-${projectId}` });
  const adapter = {
    provider: 'linear',
    capabilities: PROVIDER_CAPABILITIES.linear,
    // A copy, since `states` itself is readonly.
    listStates: async () => [...states],
    listFieldOptions: async () => ({ priorities: ['0', '1', '2', '3', '4'], categories: null }),
    // ISO moments of the same length sort as text just as they do in time. Without `since` the
    // empty string lets all 2000 through; with the moment of the last issue only that one comes
    // back, because an equal moment counts as changed.
    listIssues: async (_: unknown, since = '') => issues.filter(({ updatedAt }) => updatedAt >= since),
    listIssueIds: async () => issues.map(({ externalId }) => externalId),
  } as unknown as TrackerAdapter;
  // The encryption changes nothing: `Buffer.from` stores the bytes of a text and `String` reads
  // them back, so the ciphertext written below decrypts to `key`.
  const secrets: SecretStore = {
    loadKey: async () => 'found',
    isAvailable: () => true,
    encrypt: Buffer.from,
    decrypt: String,
  };
  updateConnectionSettings(db, id, { secret_ciphertext: Buffer.from('key') });
  const trackers = new TrackerSyncService({
    ...{ db, router, secrets, logger, announce() {}, adapterFactory: () => adapter },
  });
  trackers.start();
  const pass = async () => {
    // A failed sync comes back as a value. It is thrown here, or a pass that broke off early would
    // be counted as a fast one.
    const { error } = await trackers.syncConnection(id);
    if (error) throw new Error(error);
  };
  // Wrapped in an arrow function, because the bare method would lose its `this`.
  return { projectId, pass, stop: () => trackers.stop() };
}

/**
 * Sends the same titles and descriptions through the router that the import is given, one change
 * after another: 2000 ideas and then a move for each that is done, 3000 changes in all. It makes
 * its own project, so rounds do not mix.
 */
async function writeByHand(router: TaskChangeRouter): Promise<void> {
  const projectId = service.createProject('By hand', `/${Math.random()}`).id;
  const breaths = new Breaths();
  for (const { title, description, stateId } of issues) {
    await breaths.take();
    const idea = { actor: 'user', entityType: 'idea', title, body: description } as const;
    const { taskId } = await router.applyChange(projectId, idea);
    if (stateId !== 'done') continue;
    // Put together from the project's id, so it has to follow the way in which the stages of a
    // default board are named.
    const stageId = `stage-board-${projectId}-default-9`;
    await router.applyChange(projectId, { actor: 'user', taskId, stageId });
  }
}

/** Reads an item as the page does, again and again, and remembers the longest wait for its turn. */
function watch(projectId: number) {
  let longest = 0;
  let asked = performance.now();
  const timer = setInterval(() => {
    // While the project has no ideas yet, this lookup is the whole read; once there is one, the
    // item is read in full as well.
    const row = service.getDb().prepare('SELECT id FROM ideas WHERE project_id = ? LIMIT 1').get(projectId);
    if (row) selectTaskById(service.getDb(), (row as { id: string }).id);
    const now = performance.now();
    // Measures from the end of one read to the end of the next, less the 5 ms of the timer. If 47
    // ms pass between them, 42 are counted, the read's own time among them. It starts from 0, so a
    // timer that fires early does not lower it.
    longest = Math.max(longest, now - asked - 5);
    asked = now;
  }, 5);
  return {
    stop: () => {
      clearInterval(timer);
      return longest;
    },
  };
}
