import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { TaskChangedEvent } from '../../../../shared/types/backlog';
import { insertRow, temporaryFolder } from '../../../../test/builders';
import { type SyncingComputer, syncingComputer } from '../../../../test/builders/syncingComputer';
import { type LoopbackCloud, loopbackCloud } from '../../../../test/stand-ins/cloud';
import { TASK_ALL_CHANNEL, taskChangeEvents } from '../../orchestrator/taskChangeRouter';
import * as store from './store';

/**
 * Made anew before each test, so that no rows, faults or records carry over.
 */
let cloud: LoopbackCloud;
let remoteId: string;
let home: SyncingComputer;
let work: SyncingComputer;
beforeEach(async () => {
  let time = Date.now();
  const now = () => ++time; // no two edits at once, or chance would decide between them
  cloud = await loopbackCloud({ now });
  const [one, two] = [cloud.accounts.add('HOM'), cloud.accounts.add('WRK')];
  remoteId = cloud.sync.createProject(one, 'Shop', 'host/shop').id;
  home = syncingComputer({ cloud, remoteId, device: one, now });
  work = syncingComputer({ cloud, remoteId, device: two, now });
});

/** Until nobody has anything to say. */
async function settle(...computers: SyncingComputer[]): Promise<void> {
  // Counts passes in a row that push nothing, until there are as many as computers. With two: home
  // pushes and the count is 0, work has nothing and it is 1, home has nothing and it is 2, which
  // ends the loop. A failed or paused pass fails the test at once.
  for (let quiet = 0, round = 0; quiet < computers.length; round++) {
    // More than 31 passes mean that the computers keep answering each other's changes.
    if (round > 30) throw new Error('they never agree');
    const outcome = await computers[round % computers.length]!.pass();
    expect(outcome.status).toBe('ok');
    quiet = outcome.status === 'ok' && outcome.pushed === 0 ? quiet + 1 : 0;
  }
  for (const { pass, engine } of computers) {
    await pass(); // what the last one filed counts as a change, too
    expect(await engine.checksum(1)).toBe('match');
  }
}

test('what one computer has reaches the other, with everything that hangs together', async () => {
  const idea = await home.add('idea', { title: 'Idea', scope: 'large' });
  const epic = await home.add('epic', { originatingIdeaId: idea });
  const first = await home.add('task', { parentEpicId: epic });
  const second = await home.add('task', { parentEpicId: epic, dependsOn: [first] });
  await home.edit(idea, { archived: true });
  await settle(home, work);
  // The columns are compared as stored, so `work` must have taken over the times and the ref and
  // not made its own.
  for (const [id, column] of [
    [idea, 'scope'],
    [idea, 'archived_at'],
    [epic, 'originating_idea_id'],
    [second, 'ref'],
    [second, 'parent_epic_id'],
    [second, 'created_at'],
    [second, 'approved_at'],
  ] as const) {
    expect(work.value(id, column)).toBe(home.value(id, column));
  }
  // The way back: removing a dependency on `work` must remove it on `home`, too.
  await work.edit(second, { dependsOnTaskId: first, removed: true });
  await settle(work, home);
  expect(home.db.prepare('SELECT count(*) FROM task_dependencies').pluck().get()).toBe(0);
});

test('a computer that is switched off in the middle of taking in sends nothing back that nobody has edited', async () => {
  const first = await home.add('task');
  const second = await home.add('task', { dependsOn: [first] });
  await home.pass();
  let saved: Buffer | undefined;
  // Copies the database at the first event for the second task. Fields are written before
  // dependencies, so in the copy that task exists while its dependency still waits.
  const save = ({ taskId }: TaskChangedEvent) => {
    if (taskId === second) saved ??= work.db.serialize();
  };
  taskChangeEvents.on(TASK_ALL_CHANNEL, save);
  // The emitter is shared by the whole module, so the listener would otherwise hear the tests that
  // follow.
  onTestFinished(() => void taskChangeEvents.off(TASK_ALL_CHANNEL, save));
  await work.pass();
  const db = new Database(saved);
  // The copy goes on as the same device, as after a restart, and passes first. If it took the
  // missing dependency for a removal made here, it would push that and `home` would lose the row.
  await settle(syncingComputer({ cloud, remoteId, device: work.device, db }), home);
  const dependencies = home.db.prepare('SELECT task_id, depends_on_task_id FROM task_dependencies').raw();
  expect(dependencies.all()).toEqual([[second, first]]);
});

test('of two edits of one title the later one stands everywhere, and both are in one record', async () => {
  const task = await home.add('task');
  await settle(home, work);
  await home.edit(task, { fields: { title: 'earlier' } });
  await work.edit(task, { fields: { title: 'later' } });
  // `work` passes first, so the later edit reaches the service before the earlier one. The time of
  // the edit must decide, not the order of arrival.
  await settle(work, home);
  expect([home.value(task, 'title'), work.value(task, 'title')]).toEqual(['later', 'later']);
  expect(home.conflicts()).toMatchObject([
    { kind: 'field', field: 'title', current: { value: 'later' }, other: { value: 'earlier' } },
  ]);
  expect(work.conflicts()).toEqual(home.conflicts());
});

test('a change whose answer was lost is sent once more and counts once', async () => {
  const task = await home.add('task', { title: 'one' });
  // Only the answer to a push is lost; the other requests go through.
  cloud.fault = ({ path }) => (path.endsWith('/push') ? 'drop-answer' : undefined);
  expect((await home.pass()).status).toBe('failed');
  const [batch] = cloud.calls.filter(({ path }) => path.endsWith('/push'));
  // Edited before the lost push is repeated, so the row and the unanswered batch now differ.
  await home.edit(task, { fields: { title: 'two' } });
  cloud.fault = null;
  await settle(home, work);
  const pushes = cloud.calls.filter(({ path }) => path.endsWith('/push'));
  // The second push repeats the first one word for word, still with the title "one". The title
  // "two" follows later, and no conflict may come of it.
  expect(pushes[1]?.body).toEqual(batch?.body);
  expect([work.value(task, 'title'), home.conflicts()]).toEqual(['two', []]);
});

test.each([
  ['the deletion comes first', ['delete', 'edit']],
  ['the edit comes first', ['edit', 'delete']],
])('nothing is lost when one deletes what the other edits, and %s', async (_, order) => {
  const task = await home.add('task');
  await settle(home, work);
  await home.edit(task, { fields: { body: 'much work' } });
  await work.remove(task);
  // Whoever passes first gets its change to the service first. In both orders the deletion stands
  // and the edited body is kept in a record.
  const [first, second] = order[0] === 'edit' ? [home, work] : [work, home];
  await settle(first, second);
  expect([home.value(task, 'id'), work.value(task, 'id')]).toEqual([undefined, undefined]);
  // The record names the title as well, though only the body was edited.
  const record = { kind: 'delete_vs_edit', other: { value: { title: 'A new task', body: 'much work' } } };
  expect(home.conflicts()).toMatchObject([record]);
  expect(work.conflicts()).toEqual(home.conflicts());
});

test('a task that is worked on here stays in its place until the run ends', async () => {
  const task = await home.add('task');
  await settle(home, work);
  // The running workflow is put straight into the database of `work`; `home` knows nothing of it.
  insertRow(work.db, 'workflows', { id: 'flow', project_id: 1, name: 'flow', spec_json: '{}' });
  insertRow(work.db, 'workflow_runs', {
    ...{ id: 'run', workflow_id: 'flow', project_id: 1, status: 'running', task_id: task },
  });
  // One edit changes two fields, of which `work` can take over only the title for now. The stage
  // stays at 6 and waits in the inbox as deferred.
  await home.edit(task, { stageId: 'stage-board-1-default-9', fields: { title: 'done' } });
  await home.pass();
  await work.pass();
  expect(work.value(task, 'title')).toBe('done');
  expect(work.value(task, 'stage_id')).toBe('stage-board-1-default-6');
  expect(store.getEntity(work.db, 'task', task)?.inbox['stage']?.reason).toBe('deferred');
  // Nothing announces the end of the run. The next pass meets the waiting stage in the inbox and
  // tries it again.
  work.db.exec("UPDATE workflow_runs SET status = 'completed'");
  await settle(work, home);
  expect(work.value(task, 'stage_id')).toBe('stage-board-1-default-9');
});

test('two computers that had called different things the same end with a name for each', async () => {
  // With the device inactive, new refs carry no device code, so both computers call their first
  // task TASK-001.
  store.putDevice(home.db, { ...home.device, active: false });
  store.putDevice(work.db, { ...work.device, active: false });
  const [mine, theirs] = [await home.add('task'), await work.add('task')];
  expect(home.value(mine, 'ref')).toBe(work.value(theirs, 'ref'));
  await settle(home, work);
  // `home` passes first and keeps the short name. The task from `work` gets one with the code of
  // its device, on both computers.
  expect([home.value(mine, 'ref'), home.value(theirs, 'ref')]).toEqual(['TASK-001', 'TASK-WRK-001']);
  expect(work.value(theirs, 'ref')).toBe('TASK-WRK-001');
});

test('of two dependencies that would form a circle the later one goes, on both computers', async () => {
  const [a, b] = [await home.add('task'), await home.add('task')];
  await settle(home, work);
  // Each edit is fine by itself; only together do they form a circle. The one made on `work` is
  // the later one, and it also reaches the service first, yet it has to go.
  await home.edit(a, { dependsOn: [b] });
  await work.edit(b, { dependsOn: [a] });
  await settle(work, home);
  const edges = ({ db }: SyncingComputer) =>
    db.prepare('SELECT task_id FROM task_dependencies').pluck().all();
  // Only a still depends on b, on both sides.
  expect([edges(home), edges(work)]).toEqual([[a], [a]]);
  expect(home.conflicts()).toMatchObject([
    { kind: 'dependency_edge', extra: { removedEdge: { taskId: b, dependsOnId: a } } },
  ]);
  expect(work.conflicts()).toEqual(home.conflicts());
});

test('a mass deletion waits for a person, who confirms it or takes it back', async () => {
  const tasks = await Promise.all(Array.from({ length: 30 }, () => home.add('task')));
  const waiting = await home.add('task');
  // This task stays and depends on one of those to be deleted, which shows what happens to
  // dependencies while deletions are held.
  await home.edit(waiting, { dependsOn: [tasks[0]] });
  await settle(home, work);
  const waits = ({ db }: SyncingComputer) =>
    db.prepare('SELECT depends_on_task_id FROM task_dependencies').pluck().all();
  const count = ({ db }: SyncingComputer) => db.prepare('SELECT count(*) FROM tasks').pluck().get();
  for (const task of tasks) await home.remove(task);
  await settle(home, work).catch(() => {}); // they don't hold the same until somebody has decided
  // `home` has only the waiting task left, `work` still has all 31, and the 30 deletions are held.
  expect([count(home), count(work), store.getProject(home.db, 1)?.deleteHold.held]).toEqual([1, 31, 30]);
  expect(await home.engine.restoreHeldDeletes(1)).toBe(30);
  await settle(home, work);
  expect([count(home), count(work)]).toEqual([31, 31]);
  // The dependency is back on `home` and was never lost on `work`, so the removal on `home` was
  // not passed on while the deletion was held.
  expect([waits(home), waits(work)]).toEqual([[tasks[0]], [tasks[0]]]);
  expect(home.value(tasks[0]!, 'ref')).toBe(work.value(tasks[0]!, 'ref'));

  for (const task of tasks) await home.remove(task);
  // This pass has to come before the approval, as it is the one that finds the deletions and holds
  // them.
  await home.pass();
  home.engine.approveHeldDeletes(1);
  await settle(home, work);
  expect([count(home), count(work), store.getProject(work.db, 1)?.deleteHold.held]).toEqual([1, 1, 0]);
});

test('what others did to a held deletion counts when it is taken back', async () => {
  const task = await home.add('task');
  await settle(home, work);
  // Fills the window of recent deletions beforehand, so that a single further one is held.
  store.updateProject(home.db, 1, {
    deleteHold: { window: Array<number>(25).fill(Date.now() + 60_000), held: 0, approveNext: false },
  });
  await home.remove(task);
  await work.edit(task, { fields: { title: 'newer' } });
  // The new title must be with the service before `home` passes and holds its deletion.
  await work.pass();
  await home.pass();
  // The answer 1 also shows that the deletion was in fact held.
  expect(await home.engine.restoreHeldDeletes(1)).toBe(1);
  await settle(home, work);
  // The task comes back with the title it got meanwhile, not with the one it had when it was
  // deleted.
  expect([home.value(task, 'title'), work.value(task, 'title')]).toEqual(['newer', 'newer']);
});

test('what a person deletes while changes come in stays deleted', async () => {
  const [first, second] = [await home.add('task'), await home.add('task')];
  await settle(home, work);
  for (const task of [first, second]) await work.edit(task, { fields: { title: 'newer' } });
  await work.pass();
  // Bound before the spy is set, as the replacement would otherwise call itself.
  const apply = home.router.applyChange.bind(home.router);
  // Acts as a person who deletes the other task right after the first change is written, in the
  // middle of the pass. Which of the two is written first does not matter, because the one in the
  // answer is spared. Later calls go to the real method.
  vi.spyOn(home.router, 'applyChange').mockImplementationOnce(async (...given) => {
    const answer = await apply(...given);
    for (const task of [first, second]) if (task !== answer.taskId) await home.remove(task);
    return answer;
  });
  await settle(home, work);
  // Only the spared task is left. The new title of the deleted one was never written here but must
  // still be in the record.
  expect(work.db.prepare('SELECT count(*) FROM tasks').pluck().get()).toBe(1);
  expect(home.conflicts()).toMatchObject([{ kind: 'delete_vs_edit', other: { value: { title: 'newer' } } }]);
});

test('an edit of somebody else is kept when the answer to a deletion leaves it out', async () => {
  const task = await home.add('task');
  await settle(home, work);
  await work.edit(task, { fields: { body: 'much work' } });
  await work.pass();
  await home.remove(task);
  const push = cloud.sync.push.bind(cloud.sync);
  // The service does its work as usual, and only the entity is taken out of each result. The body
  // typed on `work` must reach the record all the same.
  cloud.sync.push = (...given) => {
    const answer = push(...given);
    return { ...answer, results: answer.results.map((result) => ({ ...result, entity: null })) };
  };
  await settle(home, work);
  expect(home.conflicts()).toMatchObject([
    { kind: 'delete_vs_edit', other: { value: { body: 'much work' } } },
  ]);
});

test('a database that was restored from a backup fetches what it lacks, once a person says so', async () => {
  const task = await home.add('task', { title: 'old' });
  await settle(home, work);
  // A snapshot from before the edit and the second task, both of which reach the service
  // afterwards.
  const backup = new Database(home.db.serialize());
  await home.edit(task, { fields: { title: 'new' } });
  const later = await home.add('task');
  await settle(home, work);
  await home.pass();
  // The same device with its older database, as after a restore.
  const old = syncingComputer({ cloud, remoteId, device: home.device, db: backup });
  expect(await old.pass()).toEqual({ status: 'paused', reason: 'rewound' });
  // The pause holds: further passes do nothing until `resumeAfterRewind` is called.
  expect(await old.pass()).toEqual({ status: 'skipped' });
  old.engine.resumeAfterRewind(1);
  await settle(old, work);
  expect([old.value(task, 'title'), old.value(later, 'id')]).toEqual(['new', later]);
  // `work` must not be set back to the old title or lose the later task.
  expect([work.value(task, 'title'), work.value(later, 'id')]).toEqual(['new', later]);
});

test('a service that was restored replaces what is here, and keeps it in a file', async () => {
  const restoreExportDir = temporaryFolder();
  // The same device and database as `home`, but with a folder to which the replaced values can be
  // written.
  const safe = syncingComputer({ cloud, remoteId, device: home.device, db: home.db, restoreExportDir });
  const task = await safe.add('task', { title: 'old' });
  await settle(safe, work);
  const saved = cloud.sync.save();
  await safe.edit(task, { fields: { title: 'new' } });
  const later = await safe.add('task', { title: 'later' });
  await settle(safe, work);
  // The service goes back to the saved state and knows neither the new title nor the later task,
  // while both computers do.
  cloud.sync.restore(saved);
  await settle(safe, work);
  // The title goes back to that of the service, but a task the service does not know is kept.
  expect([safe.value(task, 'title'), work.value(task, 'title'), work.value(later, 'title')]).toEqual([
    'old',
    'old',
    'later',
  ]);
  const [file] = readdirSync(restoreExportDir);
  // The title that was replaced can still be found in the file.
  expect(readFileSync(join(restoreExportDir, file!), 'utf8')).toContain('"new"');
  expect(safe.findings).toEqual(['Sync server was restored']);
});

test('another account does not pass for a restored service', async () => {
  const task = await home.add('task', { title: 'mine' });
  await settle(home);
  const stranger = cloud.accounts.add('STR', 'somebody else');
  // Opens the database of `home` with a device of another account, while one edit there is still
  // unsent.
  const abroad = syncingComputer({ cloud, remoteId, device: stranger, db: home.db });
  await home.edit(task, { fields: { title: 'unsent' } });
  expect(await abroad.pass()).toMatchObject({ status: 'failed' });
  // The project keeps the epoch of its own account. Taking over another one would make the service
  // look restored and put the unsent title at risk.
  expect(store.getProject(home.db, 1)?.epoch).toBe(cloud.sync.epochOf('account'));
  await settle(home);
  expect(home.value(task, 'title')).toBe('unsent');
});

test('one text that is too large stays here, and everything else goes', async () => {
  // 300,000 characters are more than one entity may send.
  const large = await home.add('idea', { body: 'x'.repeat(300_000) });
  const small = await home.add('idea');
  await home.pass();
  // A second pass, so that the single finding below shows that the same text is not reported each
  // time.
  await home.pass();
  await work.pass();
  expect([work.value(large, 'id'), work.value(small, 'id')]).toEqual([undefined, small]);
  expect(home.findings).toEqual(['IDEA-HOM-001 is too large to be synced']);
});

// Status and error of the answer, the outcome of the pass, and the status the project then shows.
test.each([
  [426, 'old', { status: 'paused', reason: 'upgrade_required' }, 'upgrade_required'],
  [507, 'full', { status: 'paused', reason: 'storage_full' }, 'storage_full'],
  [503, 'down', { status: 'failed' }, 'error'],
])(
  'after a %s the project says what is wrong, and goes on by itself',
  async (status, error, outcome, shown) => {
    await home.add('task');
    cloud.fault = () => ({ status, body: { error } });
    expect(await home.pass()).toMatchObject(outcome);
    expect(store.getProject(home.db, 1)?.status).toBe(shown);
    cloud.fault = null;
    // Unlike after a rewind, nobody has to resume anything: the next pass sends the waiting task
    // and the project is active again.
    expect(await home.pass()).toMatchObject({ status: 'ok', pushed: 1 });
    expect(store.getProject(home.db, 1)?.status).toBe('active');
  },
);
