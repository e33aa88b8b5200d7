/*
 * Runs the way out to a tracker and back in one piece, against a modelled tracker that tests can
 * edit and disturb. A local change goes through the router, whose event reaches the write-back
 * listener, and that one queues rows in the outbox. Draining sends the rows, the ambiguous pass
 * settles those whose answer was lost, and the inbound pass brings in what the tracker says. Tests
 * therefore change something, look at what waits, drain, and compare the issue with the item.
 * Where a row has been put off, its waiting time must be cleared before the next drain can take
 * it.
 */
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { insertRow } from '../../../../test/builders';
import { type TrackedProject, trackedProject } from '../../../../test/builders/trackedProject';
import { TASK_ALL_CHANNEL, taskChangeEvents } from '../../orchestrator/taskChangeRouter';
import { TrackerApiError, TrackerAuthError } from './errors';
import { runInboundSync } from './inboundSync';
import { drainOutbox, processAmbiguous } from './outboxWorker';
import { judgeSendFailure } from './sendFailure';
import {
  getLinkByEntity,
  type LinkRow,
  listUnresolvedOutbox,
  markOrphaned,
  requeueInFlightAsAmbiguous,
} from './store';
import {
  createWriteBackListener,
  enqueueRemovalWriteBack,
  queueMissedWrites,
  writeWhatDiffers,
} from './writeBack';

let project: TrackedProject;
beforeEach(async () => {
  project = await trackedProject();
  const { db } = project;
  const listener = createWriteBackListener({ db });
  // The emitter is shared by the whole module, so a listener left subscribed would go on queuing
  // rows for the project of an earlier test. That is why it is taken off again after each test.
  taskChangeEvents.on(TASK_ALL_CHANNEL, listener.handleTaskChanged);
  onTestFinished(() => void taskChangeEvents.off(TASK_ALL_CHANNEL, listener.handleTaskChanged));
});

const outboxDeps = () => ({ ...project.deps, adapterFor: () => project.deps.adapter });
/**
 * The connection is read anew for each drain, so settings and a status changed in between count.
 */
const drain = () => drainOutbox(outboxDeps(), project.connection());
const inbound = () =>
  runInboundSync(
    {
      ...project.deps,
      onAdopted: (connection, link) => writeWhatDiffers({ db: project.db }, connection, link),
    },
    project.connection(),
    { pull: true, status: 'runs' },
  );
/**
 * The actor matters: what the inbound pass applies carries the provider's name instead, and a
 * change by "user" stands for one made here.
 */
const edit = (taskId: string, change: object) =>
  project.router.applyChange(1, { actor: 'user', taskId, ...change });
const move = (id: string, position: number) => edit(id, { stageId: project.stage(position) });
/**
 * The cast hides that there may be no link. The test with the lost answer relies on getting null
 * here, while issueOf would throw for such an item.
 */
const link = (id: string, type: 'idea' | 'task' = 'idea') =>
  getLinkByEntity(project.db, type, id, 'linear') as LinkRow;
const issueOf = (id: string, type: 'idea' | 'task' = 'idea') =>
  project.trackers.model.issue(link(id, type).external_id);
const waiting = () => listUnresolvedOutbox(project.db, project.connection().id).map(({ kind }) => kind);
const stateName = (id: string, type: 'idea' | 'task' = 'idea') =>
  project.team.states.find((state) => state.id === issueOf(id, type).stateId)?.name;
/** The next pass, long after this one. */
const makeDue = () => project.db.exec('UPDATE tracker_outbox SET next_attempt_at = NULL');

test('an idea becomes an issue, its tasks become sub-issues, and what follows there follows here', async () => {
  const idea = await project.add('idea', { title: 'Cabins', body: 'With a *view*.', priority: 'P0' });
  expect(await drain()).toMatchObject({ created: 1, pushedIdeas: 1 });
  expect(issueOf(idea)).toMatchObject({ title: 'Cabins', description: 'With a *view*.', priority: 1 });
  expect(stateName(idea)).toBe('Backlog');

  const task = await project.add('task', { title: 'Draw them', originatingIdeaId: idea });
  await drain();
  expect(issueOf(task, 'task')).toMatchObject({ title: 'Draw them', parentId: issueOf(idea).id });
  await move(task, 9);
  // One move sends two writes: the task's own state, and that of its idea, whose only task is now
  // done.
  expect(await drain()).toMatchObject({ sent: 2 });
  expect([stateName(task, 'task'), stateName(idea)]).toEqual(['Done', 'Done']);
  // The next inbound pass meets our own writes and must take them neither for a conflict nor for a
  // change by somebody else.
  expect(await inbound()).toMatchObject({ conflictsOpened: 0, autoResolved: 0 });
  expect(project.item(task).stage_position).toBe(9);
});

test('plans that nobody has approved and copies of an experiment stay here', async () => {
  const idea = await project.add('idea');
  await drain();
  insertRow(project.db, 'workflows', { id: 'flow', project_id: 1, name: 'planner', spec_json: '{}' });
  const task = await project.add('task', { originatingIdeaId: idea });
  // Empties the queue and withdraws the approval directly in the database, so no event is raised
  // and the following edits are judged from a clean start.
  project.db.exec(`DELETE FROM tracker_outbox; UPDATE tasks SET approved_at = NULL`);
  await edit(task, { fields: { title: 'A draft' } });
  expect(waiting()).toEqual([]);
  await edit(task, { approved: true });
  // The approval itself files the task, although the edit of the title before it queued nothing.
  expect(waiting()).toEqual(['create_sub_issue']);
});

test('only the newest move is sent, and none that was taken back', async () => {
  const idea = await project.add('idea');
  await drain();
  await move(idea, 9);
  await move(idea, 10);
  // The second move replaces the first, so the tracker would see the last stage and not the way
  // there.
  expect(waiting()).toEqual(['update_state']);
  await move(idea, 1);
  expect(waiting()).toEqual([]);
  await move(idea, 9);
  await drain();
  await move(idea, 1);
  await move(idea, 9);
  // The tracker already has Done from the drain before, so a detour to 1 and back to 9 leaves
  // nothing to send.
  expect([waiting(), stateName(idea)]).toEqual([[], 'Done']);
});

test('a text is sent once, as it is then, and never over what a colleague wrote', async () => {
  const idea = await project.add('idea', { title: 'one' });
  await drain();
  await edit(idea, { fields: { title: 'two' } });
  await edit(idea, { fields: { title: 'three' } });
  expect(waiting()).toEqual(['update_content']);
  expect(await drain()).toMatchObject({ contentWritten: 1 });
  // The row does not hold the text of the first edit: what is sent is the title at the time of
  // sending.
  expect(issueOf(idea).title).toBe('three');

  // Changed in the tracker behind our back, so its title is no longer the "three" that we wrote
  // last. Sending "mine" now would wipe it out.
  project.trackers.model.edit(issueOf(idea).id, { title: 'theirs' });
  await edit(idea, { fields: { title: 'mine' } });
  expect(await drain()).toMatchObject({ contentWritten: 0, contentWithheld: 1 });
  expect(issueOf(idea).title).toBe('theirs');
  await inbound(); // the rule for conflicts decides
  expect(project.item(idea).title).toBe('theirs');
});

// "one" is the harder case. It equals the last text known to both sides, so a plain comparison
// with that would find nothing to send, while the tracker already shows "on its way".
test.each(['two', 'one'])(
  'a text whose answer was lost is no colleague’s when "%s" follows',
  async (title) => {
    const idea = await project.add('idea', { title: 'one' });
    await drain();
    await edit(idea, { fields: { title: 'on its way' } });
    project.trackers.beforeAnswer = ({ body }) => {
      // The tracker has taken the write by then and only its answer is dropped, as the check of
      // the title below confirms.
      if (JSON.stringify(body).includes('issueUpdate')) project.trackers.mishaps.push('answer lost');
    };
    await drain();
    project.trackers.beforeAnswer = () => {};
    expect(issueOf(idea).title).toBe('on its way');
    await edit(idea, { fields: { title } });
    // The row was put off after the lost answer and would not be due yet.
    makeDue();
    await drain();
    await inbound();
    expect([project.item(idea).title, issueOf(idea).title]).toEqual([title, title]);
  },
);

test('a text that is taken back while it is on its way is taken back there as well', async () => {
  const idea = await project.add('idea', { title: 'one' });
  await drain();
  await edit(idea, { fields: { title: 'two' } });
  project.trackers.beforeAnswer = async ({ body }) => {
    if (JSON.stringify(body).includes('issueUpdate')) {
      // The hook removes itself first, because the write that takes the text back is an
      // issueUpdate too and would set it off again.
      project.trackers.beforeAnswer = () => {};
      await edit(idea, { fields: { title: 'one' } });
    }
  };
  // A single drain sends both: the edit made during the first write queues another row, which the
  // same loop picks up.
  await drain();
  expect(issueOf(idea).title).toBe('one');
});

test('an issue whose answer was lost is found again and not filed twice', async () => {
  const idea = await project.add('idea', { title: 'Once' });
  // The first request swaps the hook for one that does the same for all later requests. So a
  // repeated issueCreate within the same drain would not hear an answer either.
  project.trackers.beforeAnswer = ({ body }) => {
    if (JSON.stringify(body).includes('issueCreate')) project.trackers.mishaps.push('answer lost');
    project.trackers.beforeAnswer = ({ body: next }) => {
      if (JSON.stringify(next).includes('issueCreate')) project.trackers.mishaps.push('answer lost');
    };
  };
  await drain();
  project.trackers.beforeAnswer = () => {};
  // Mishaps that were not used up would otherwise hit the requests of the recovery.
  project.trackers.mishaps.length = 0;
  expect([waiting(), link(idea)]).toEqual([['create_issue'], null]);
  // Stands for a restart: a row still under way has an unknown fate. The ambiguous pass must come
  // before the drain, so that a lost issue is looked for before it could be filed again.
  requeueInFlightAsAmbiguous(project.db, project.connection().id);
  makeDue();
  await processAmbiguous(outboxDeps(), project.connection());
  await drain();
  expect([...project.trackers.model.issues.values()].map(({ title }) => title)).toEqual(['Once']);
  expect(link(idea).external_id).toBe([...project.trackers.model.issues.keys()][0]);
});

test('a key that is refused pauses the connection, and everything waits for another one', async () => {
  const idea = await project.add('idea', { title: 'first' });
  await drain();
  await edit(idea, { fields: { title: 'second' } });
  await move(idea, 9);
  const { apiKey } = project.trackers;
  project.trackers.apiKey = 'another';
  // A refused key is no fault of the row, so none is given up; the edit and the move both keep
  // waiting.
  expect(await drain()).toMatchObject({ authPaused: true, failedTerminal: 0 });
  expect([project.connection().status, waiting().length]).toEqual(['paused', 2]);
  await edit(idea, { fields: { body: 'written meanwhile' } });
  await project.add('idea', { title: 'made meanwhile' });
  project.trackers.apiKey = apiKey;
  project.configure({ status: 'active' });
  // Has to come before the drain, as it queues what was changed during the pause.
  queueMissedWrites({ db: project.db }, project.connection());
  await drain();
  // The title is from before the pause and the body from during it, and both arrive.
  expect(issueOf(idea)).toMatchObject({ title: 'second', description: 'written meanwhile' });
  expect([stateName(idea), project.trackers.model.issues.size]).toEqual(['Done', 2]);
});

test('an old write never comes after a newer one', async () => {
  const idea = await project.add('idea');
  await drain();
  await move(idea, 10);
  project.trackers.beforeAnswer = () => {
    project.trackers.beforeAnswer = () => {};
    project.trackers.mishaps.push({ status: 500 });
  };
  // Deliberately not awaited: the move to 9 has to be made while the write for 10 is under way and
  // about to fail.
  const sending = drain();
  await move(idea, 9); // while the first one is on its way
  await sending;
  makeDue();
  await drain();
  // The failed write is dropped and not tried again, since a repeat after the newer one would undo
  // Done.
  expect([stateName(idea), waiting()]).toEqual(['Done', []]);
});

test('an item that comes back from the archive takes the write along that had not left', async () => {
  const idea = await project.add('idea');
  await drain();
  await edit(idea, { archived: true });
  expect(waiting()).toEqual(['archive_issue']);
  await edit(idea, { archived: false });
  // The archiving had not been sent, so taking it back cancels the row and needs no write of its
  // own.
  expect(waiting()).toEqual([]);
  await edit(idea, { archived: true });
  await drain();
  expect(issueOf(idea).archivedAt).not.toBeNull();
});

test('an idea that was deleted here and comes back from another computer keeps its issue', async () => {
  const idea = await project.add('idea', { title: 'one' });
  await drain();
  await project.router.applyDelete(1, { actor: 'user', taskId: idea });
  markOrphaned(project.db, link(idea).id);
  // The same id as before is what ties the returning idea to its old link.
  const remote = { id: idea, ref: 'IDEA-001', createdAt: '2026-02-02T00:00:00.000Z' };
  await project.router.applyChange(1, { actor: 'halvoran-remote', entityType: 'idea', title: 'two', remote });
  await processAmbiguous(outboxDeps(), project.connection());
  await drain();
  // One issue in total means that the old one was taken up again; a second one would be a
  // duplicate.
  expect(project.trackers.model.issues.size).toBe(1);
  expect(issueOf(idea).title).toBe('two');
});

test('with the archive switched off, an unwanted issue is cancelled instead', async () => {
  const idea = await project.add('idea');
  await drain();
  project.configure({ archive_sync_mode: 'off' });
  expect(enqueueRemovalWriteBack({ db: project.db }, project.connection(), link(idea))).toBe(true);
  // The second request finds the first still waiting and reports that it queued nothing.
  expect(enqueueRemovalWriteBack({ db: project.db }, project.connection(), link(idea))).toBe(false);
  await drain();
  expect(stateName(idea)).toBe('Canceled');
});

// Position 0 means that the edit in the third column is made instead of a move. With the manual
// mode the row is queued all the same, whereas the switched-off settings leave nothing behind.
test.each([
  [{ status_sync_enabled: 0 } as const, 9, {}, []],
  [{ content_sync_mode: 'off' } as const, 0, { fields: { title: 'x' } }, []],
  [{ status_sync_mode: 'manual' } as const, 9, {}, ['update_state']],
])('with %j a change leaves %s', async (settings, position, change, kinds) => {
  // Filed before the settings change, so that the item is linked and only the later change is put
  // to the test.
  const idea = await project.add('idea');
  await drain();
  project.configure(settings);
  if (position) await move(idea, position);
  else await edit(idea, change);
  expect(waiting()).toEqual(kinds);
});

/**
 * A status of null stands for a request that got no answer at all.
 */
const answered = (status: number | null, retryAfterMs?: number) =>
  new TrackerApiError('linear', status, 'no', retryAfterMs);

test.each([
  ['a revoked key', new TrackerAuthError('linear', 401, 'no'), 1, { kind: 'pause' }],
  ['a refusal', answered(422), 1, { kind: 'giveUp' }],
  ['too many requests', answered(429, 150_000), 1, { kind: 'retry', inMinutes: 3 }],
  ['a server fault', answered(503), 3, { kind: 'retry', inMinutes: 15 }],
  ['silence', answered(null), 9, { kind: 'retry', inMinutes: 60 }],
])('after %s', (_, error, attempts, verdict) => {
  expect(judgeSendFailure(error, attempts)).toEqual(verdict);
});
