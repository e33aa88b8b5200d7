/*
 * Checks which idea an epic or a task may come from, by sending changes through the router of a
 * board made anew for each test. A user's change that would give an idea a second direct task is
 * refused, while changes from another computer may bring that about. The last test covers the idea
 * that a run hands down to what it creates.
 */
import { beforeEach, expect, test } from 'vitest';
import { insertRun } from '../../../../test/builders';
import { type Backlog, backlog } from '../../../../test/builders/backlog';

let board: Backlog;
beforeEach(() => {
  board = backlog();
});

const needsEpic = { code: 'idea_needs_epic', message: expect.stringContaining('create an epic') };
const update = (taskId: string, change: object) =>
  board.router.applyChange(1, { actor: 'user', taskId, ...change });

test('an idea has at most one task of its own; an epic holds more', async () => {
  const idea = await board.add('idea');
  const ofIdea = { originatingIdeaId: idea };
  const first = await board.add('task', ofIdea);
  await expect(board.add('task', ofIdea)).rejects.toMatchObject(needsEpic);

  const epic = await board.add('epic', ofIdea);
  await update(first, { parentEpicId: epic });
  const second = await board.add('task', { ...ofIdea, parentEpicId: epic });
  // Allowed, since `first` and `second` are both under the epic and the idea has no direct task
  // left. From here on `third` fills that one place.
  const third = await board.add('task', ofIdea);
  await expect(update(second, { parentEpicId: null })).rejects.toMatchObject(needsEpic);
  await expect(update(await board.add('task'), ofIdea)).rejects.toMatchObject(needsEpic);

  await update(third, { archived: true });
  await board.add('task', ofIdea);
  // Archived tasks are not counted, so the task just added took the place of `third`, and bringing
  // `third` back would make two.
  await expect(update(third, { archived: false })).rejects.toMatchObject(needsEpic);
});

test('tasks that two computers have put under one idea stay, and can be edited', async () => {
  const idea = await board.add('idea');
  const task = await board.add('task', { originatingIdeaId: idea });
  await board.add('task', {
    actor: 'halvoran-remote',
    originatingIdeaId: idea,
    remote: { id: 'from afar', ref: 'TASK-HOM-001', createdAt: '2026-01-01T00:00:00.000Z' },
  });
  const another = { actor: 'halvoran-remote', taskId: await board.add('task'), expectedVersion: 1 };
  await board.router.applyChange(1, { ...another, originatingIdeaId: idea });
  await update(task, { fields: { title: 'Still mine' } });
  expect(board.item(task).title).toBe('Still mine');
});

// Undefined means that the change names no idea and the run's seeds decide; null asks for none and
// is kept even with a single seed.
test.each([
  ['its only idea', 1, undefined, 'the idea'],
  ['one of several ideas', 2, undefined, null],
  ['its only idea, and none is wanted', 1, null, null],
])('what a run creates belongs to %s', async (_, seeds, originatingIdeaId, owner) => {
  const ideas = [await board.add('idea'), await board.add('idea')];
  const seedIds = JSON.stringify(ideas.slice(0, seeds));
  const runId = insertRun(board.db, { seed_idea_id: ideas[0], seed_idea_ids: seedIds });
  const epic = await board.add('epic', { runId, originatingIdeaId });
  expect(board.item(epic).originating_idea_id).toBe(owner && ideas[0]);
});
