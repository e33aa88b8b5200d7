/*
 * Runs changes through the router against a fresh backlog per test and checks what is stored, what
 * history records and what listeners hear. Most tests follow one path: add entities through the
 * board, start listening, apply a change, then compare rows, events and announcements. The emitter
 * is shared by the whole module, so listeners have to be taken off again after each test. The last
 * group feeds many refused changes through one check that nothing was written or told.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { TaskChangedEvent } from '../../../shared/types/backlog';
import { insertRow } from '../../../test/builders';
import { type Backlog, backlog } from '../../../test/builders/backlog';
import { TASK_ALL_CHANNEL, type TaskChange, taskChangeEvents, taskProjectChannel } from './taskChangeRouter';

let board: Backlog;
beforeEach(() => {
  board = backlog();
});

/**
 * The events of one entity, oldest first, with their changes parsed. `at(-1)` is therefore the
 * latest, and the first is its creation.
 */
function history(id: string) {
  const events = board.db
    .prepare(
      'SELECT seq, kind, actor, run_id, changes_json FROM entity_events WHERE entity_id = ? ORDER BY seq',
    )
    .all(id) as { changes_json: string }[];
  return events.map(({ changes_json, ...event }) => ({ ...event, changes: JSON.parse(changes_json) }));
}

/**
 * Collects from the moment of the call, so anything added before it is not heard. The returned
 * array goes on filling as changes are announced.
 */
function listen(channel: string = TASK_ALL_CHANNEL): TaskChangedEvent[] {
  const heard: TaskChangedEvent[] = [];
  const keep = (event: TaskChangedEvent) => void heard.push(event);
  taskChangeEvents.on(channel, keep);
  // Without this, the listener would go on collecting through later tests.
  onTestFinished(() => void taskChangeEvents.off(channel, keep));
  return heard;
}

const apply = (change: TaskChange) => board.router.applyChange(1, change);

test('an idea is split into an epic and two tasks, each with a ref of its own', async () => {
  const idea = await board.add('idea', { body: '# Spec', scope: 'large' });
  const epic = await board.add('epic', { originatingIdeaId: idea });
  const lineage = { originatingIdeaId: idea, parentEpicId: epic };
  const tasks = [await board.add('task', lineage), await board.add('task', lineage)];
  // Each type counts its refs by itself: the first epic is 001 although an idea came before it.
  // The idea starts at stage 1, epics and tasks at 6.
  const items = [idea, epic, ...tasks].map(board.item);
  expect(items.map(({ ref, stage_position, version }) => [ref, stage_position, version])).toEqual([
    ['IDEA-001', 1, 1],
    ['EPIC-001', 6, 1],
    ['TASK-001', 6, 1],
    ['TASK-002', 6, 1],
  ]);
  expect(idea).toMatch(/^ide_/);
  expect(history(idea)).toMatchObject([{ seq: 1, kind: 'created', actor: 'user', run_id: null }]);
});

describe('refs', () => {
  const device = { singleton: 1, account_id: 'a', device_id: 'd', updated_at: 'now' };

  // The number goes on from 1 to 4 whether or not a code is put in. Only WRK shows up in a ref:
  // "wr1" is active but leaves the ref plain, and HOM is not active.
  test('carry the code of this computer while it syncs with others, and keep counting', async () => {
    const refs = [board.item(await board.add('task')).ref];
    for (const [code, active] of [
      ['WRK', 1],
      ['wr1', 1],
      ['HOM', 0],
    ] as const) {
      // The device row is a singleton, so the earlier one goes before the next is inserted.
      board.db.exec('DELETE FROM remote_sync_device');
      insertRow(board.db, 'remote_sync_device', { ...device, device_code: code, active });
      refs.push(board.item(await board.add('task')).ref);
    }
    expect(refs).toEqual(['TASK-001', 'TASK-WRK-002', 'TASK-003', 'TASK-004']);
  });

  // TASK-001 is deleted and 002 and 003 arrive with refs given elsewhere. The next local task must
  // neither take 001 again nor collide with the other two, which leaves 004.
  test('are never used twice, and step past those that came from elsewhere', async () => {
    const first = await board.add('task');
    await board.router.applyDelete(1, { actor: 'user', taskId: first });
    for (const ref of ['TASK-002', 'TASK-003']) {
      const remote = { id: `from afar ${ref}`, ref, createdAt: '2026-01-01T00:00:00.000Z' };
      await board.add('task', { actor: 'halvoran-remote', remote });
    }
    expect(board.item(await board.add('task')).ref).toBe('TASK-004');
  });
});

// The same change is applied twice and then once more with a blank title. Only the first may leave
// a mark: one event, version 2 and one announcement.
test('an update writes what differs, once, and tells everybody', async () => {
  const task = await board.add('task', { title: 'T' });
  const heard = listen();
  const ofProject = listen(taskProjectChannel(1));
  const ofAnother = listen(taskProjectChannel(2));
  const change = { actor: 'user', taskId: task, fields: { title: 'Renamed', body: 'new body' } };
  // Creation was event 1, so this is 2.
  expect(await apply(change)).toMatchObject({ taskId: task, event: { seq: 2 } });
  // Nothing differs any more, so the result carries no event.
  expect(await apply(change)).toEqual({ taskId: task });
  await expect(apply({ ...change, fields: { title: ' ' } })).rejects.toMatchObject({ code: 'empty_title' });

  const item = board.item(task);
  expect(item).toMatchObject({ title: 'Renamed', body: 'new body', version: 2 });
  expect(history(task).at(-1)).toMatchObject({
    changes: [
      { field: 'title', from: 'T', to: 'Renamed' },
      { field: 'body', from: null, to: 'new body' },
    ],
  });
  expect(heard).toMatchObject([{ projectId: 1, taskId: task, action: 'updated', actor: 'user' }]);
  // Both channels carry the same announcement, while the channel of project 2 stays silent.
  expect(ofProject).toEqual(heard);
  expect(ofAnother).toEqual([]);
});

test('a listener that fails neither undoes a change nor keeps others from hearing of it', async () => {
  // Keeps the expected error out of the test's output and lets the test see that it was logged.
  const errors = vi.spyOn(console, 'error').mockImplementation(() => {});
  const fail = () => {
    throw new Error('broken listener');
  };
  // Put in front of any other listener of the channel. An error thrown from a plain `emit` would
  // reach the caller and skip the listeners behind it.
  taskChangeEvents.prependListener(taskProjectChannel(1), fail);
  onTestFinished(() => void taskChangeEvents.off(taskProjectChannel(1), fail));
  const heard = listen();
  const task = await board.add('task');
  expect(heard.map(({ taskId }) => taskId)).toEqual([task]);
  expect(errors).toHaveBeenCalled();
});

test('a change that is stored is never told to have failed, even when the program ends over it', async () => {
  const task = await board.add('task', { parentEpicId: await board.add('epic') });
  // Registered after both entities exist, so it fires on the move to stage 9. Announcements come
  // after the commit, so the change is stored by then, but whatever follows finds the database
  // closed.
  taskChangeEvents.once(TASK_ALL_CHANNEL, () => board.db.close());
  const done = apply({ actor: 'user', taskId: task, stageId: board.stage(9) });
  await expect(done).resolves.toMatchObject({ taskId: task, event: { seq: 2 } });
});

test('a stamp keeps the stage, and reopening a finished task is remembered', async () => {
  const idea = await board.add('idea');
  const heard = listen();
  await apply({ actor: 'user', taskId: idea, decomposed: true });
  // Does nothing, since the idea already has its stamp; the unknown id below is passed over as
  // well instead of throwing. That is why one event and one announcement are expected.
  await board.router.retireIdeaToDecomposed(1, idea);
  await board.router.retireIdeaToDecomposed(1, 'no such idea');
  const { decomposed_at, stage_position } = board.item(idea);
  expect(stage_position).toBe(1);
  expect(history(idea).slice(1)).toMatchObject([
    { kind: 'decomposed', changes: [{ field: 'decomposed_at', from: null, to: decomposed_at }] },
  ]);
  expect(heard.map(({ action }) => action)).toEqual(['decomposed']);

  const task = await board.add('task');
  await apply({ actor: 'user', taskId: task, stageId: board.stage(9) });
  // Archiving is a stamp too: the task stays at stage 9.
  await apply({ actor: 'user', taskId: task, archived: true });
  expect(board.item(task)).toMatchObject({ stage_position: 9, archived_at: expect.stringMatching(/Z$/) });
  // One change both restores the task and moves it back from 9 to 6; the move out of the finished
  // stage is what records `reopened_at`.
  await apply({ actor: 'user', taskId: task, archived: false, stageId: board.stage(6) });
  expect(board.item(task)).toMatchObject({ stage_position: 6, archived_at: null });
  expect(
    history(task)
      .at(-1)
      ?.changes.map(({ field }: { field: string }) => field),
  ).toContain('reopened_at');
});

test('the changes of a project happen in the order in which they were asked for', async () => {
  const titles = Array.from({ length: 50 }, (_, number) => `Task ${number}`);
  // All 50 are asked for without waiting in between. Refs are numbered as changes are written, so
  // Task 0 must get TASK-001 and Task 49 TASK-050; any overtaking would show in the list.
  const ids = await Promise.all(titles.map((title) => board.add('task', { title })));
  expect(ids.map((id) => board.item(id).ref)).toEqual(
    titles.map((_, n) => `TASK-${String(n + 1).padStart(3, '0')}`),
  );
});

type Ids = Record<'idea' | 'epic' | 'task' | 'foreign', string>;

describe('a refused change leaves no trace', () => {
  // Each change is a function, because the ids and `board` exist only once a test runs. It also
  // lets the rows use AGENT, HUMAN and `ownedFile`, which are declared further down and could not
  // be read yet while this table is built.
  test.each<[code: string, what: string, change: (ids: Ids) => Partial<TaskChange>]>([
    ['not_found', 'an unknown id', () => ({ taskId: 'tsk_none', archived: true })],
    ['not_found', 'an entity of another project', ({ foreign }) => ({ taskId: foreign, archived: true })],
    ['concurrency', 'a stale version', ({ task }) => ({ taskId: task, expectedVersion: 7, archived: true })],
    ['invalid_parent', 'an epic under an epic', ({ epic }) => ({ taskId: epic, parentEpicId: epic })],
    ['invalid_parent', 'a task under itself', ({ task }) => ({ taskId: task, parentEpicId: task })],
    ['invalid_parent', 'a missing epic', ({ task }) => ({ taskId: task, parentEpicId: 'epc_none' })],
    ['invalid_parent', 'a foreign epic', ({ task, foreign }) => ({ taskId: task, parentEpicId: foreign })],
    ['invalid_lineage', 'an idea of an idea', ({ idea }) => ({ taskId: idea, originatingIdeaId: idea })],
    ['invalid_lineage', 'a missing idea', ({ task }) => ({ taskId: task, originatingIdeaId: 'ide_none' })],
    ['invalid_lineage', 'the approval of an idea', ({ idea }) => ({ taskId: idea, approved: true })],
    ['forbidden_stage', 'a derived stage', ({ task }) => ({ taskId: task, stageId: board.stage(7) })],
    ['forbidden_stage', 'a foreign stage', ({ task }) => ({ taskId: task, stageId: 'foreign stage' })],
    ['forbidden_stage', 'leaving an experiment', ({ task }) => ({ taskId: task, clearExperiment: true })],
    ['forbidden_stage', 'an agent that approves', ({ task }) => ({ ...AGENT, taskId: task, approved: true })],
    [
      'forbidden_stage',
      'an agent that retires',
      ({ idea }) => ({ ...AGENT, taskId: idea, decomposed: true }),
    ],
    ['invalid_executor', 'an epic for a person', ({ epic }) => ({ taskId: epic, fields: HUMAN })],
    ['invalid_dependency', 'waiting for itself', ({ task }) => ({ taskId: task, dependsOnTaskId: task })],
    ['not_found', 'waiting for nothing', ({ task }) => ({ taskId: task, dependsOnTaskId: 'TASK-099' })],
    ['invalid_file', 'a file outside', ({ task }) => ({ taskId: task, files: [ownedFile('src/../../x')] })],
    ['invalid_file', 'an absolute path', ({ task }) => ({ taskId: task, files: [ownedFile('C:\\x')] })],
  ])('%s: %s', async (code, _, change) => {
    // Project 2 gets a board, a stage and an epic of its own, written straight to the tables. The
    // foreign ids thus do exist, and are refused for where they belong, not for being unknown.
    const place = { project_id: 2, board_id: 'foreign board', stage_id: 'foreign stage' };
    const stage = { label: 'Ready', color_oklch: '', position: 6, write_policy: 'asserted' };
    insertRow(board.db, 'projects', { id: 2, name: 'Other', path: '/other' });
    insertRow(board.db, 'boards', { id: place.board_id, project_id: 2, name: 'Other' });
    insertRow(board.db, 'board_stages', { id: place.stage_id, board_id: place.board_id, ...stage });
    insertRow(board.db, 'epics', { id: 'epc_foreign', ref: 'EPIC-001', title: 'Foreign', ...place });
    const [idea, epic, task] = [await board.add('idea'), await board.add('epic'), await board.add('task')];
    // Taken after all the set-up, so any difference later comes from the refused change.
    const before = everything();
    const heard = listen();

    // The change is spread after the actor, so that AGENT can replace the user.
    const refused = { actor: 'user', ...change({ idea, epic, task, foreign: 'epc_foreign' }) } as TaskChange;
    // The code is checked and not just the rejection, as a change could otherwise be refused for a
    // wrong reason.
    await expect(apply(refused)).rejects.toMatchObject({ code });
    expect(everything()).toEqual(before);
    expect(heard).toEqual([]);
  });

  const AGENT = { actor: 'agent:planner' };
  const HUMAN = { executor: 'human' } as const;
  // "src/../../x" starts inside but climbs one folder above the root, so looking at its beginning
  // would not be enough.
  const ownedFile = (path: string) => ({ path, ownership: 'owned' }) as const;
  // Whole rows of the entities, their history, dependencies and files, so that even a raised
  // version or a lone event would show.
  const everything = () =>
    ['ideas', 'epics', 'tasks', 'entity_events', 'task_dependencies', 'task_files'].map((table) =>
      board.db.prepare(`SELECT * FROM ${table}`).all(),
    );
});
