/*
 * Attaches the closer to a fresh board and a review-item router and checks which status the
 * reminder of a human task ends in. Each case adds one human task with one reminder, changes the
 * task in its own way, and reads the only stored status.
 */
import { expect, onTestFinished, test } from 'vitest';
import { recordingLogger } from '../../../test/builders';
import { type Backlog, backlog } from '../../../test/builders/backlog';
import { attachHumanTaskReviewItemCloser } from './humanTaskReviewItemCloser';
import { ReviewItemRouter } from './reviewItemRouter';

const change = (fields: object) => (board: Backlog, taskId: string) =>
  board.router.applyChange(1, { actor: 'linear', taskId, ...fields });
const move = (position: number) => (board: Backlog, taskId: string) =>
  change({ stageId: board.stage(position) })(board, taskId);

test.each([
  ['is done', move(9), 'resolved'],
  ['is not wanted any more', move(10), 'dismissed'],
  ['is archived', change({ archived: true }), 'dismissed'],
  [
    'is deleted',
    ({ router }: Backlog, taskId: string) => router.applyDelete(1, { actor: 'user', taskId }),
    'dismissed',
  ],
  ['is reworded', change({ fields: { title: 'Clearer' } }), 'pending'],
])('the reminder of a human task that %s', async (_, finish, status) => {
  const board = backlog();
  const reviewItems = ReviewItemRouter.initialize(board.db);
  // Without an emitter of its own, the closer listens on the shared one, so it has to be detached
  // before the next case emits there.
  onTestFinished(attachHumanTaskReviewItemCloser({ db: board.db, logger: recordingLogger(), reviewItems }));
  const taskId = await board.add('task', { executor: 'human' });
  const reminder = { kind: 'human_task', title: 'Human work', source: `human-task:${taskId}` } as const;
  await reviewItems.applyReviewItem(1, { op: 'create', actor: 'orchestrator', ...reminder });

  await finish(board, taskId);
  // The closer writes in the background, so a finished change does not yet mean a closed reminder.
  await reviewItems.awaitProjectWritesSettled(1);
  expect(board.db.prepare('SELECT status FROM review_items').pluck().get()).toBe(status);
});
