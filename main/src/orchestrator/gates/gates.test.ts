/*
 * Tests the gate helpers against the database that `backlog()` supplies, with rows inserted
 * directly where no store is under test. They cover the cards for human work, the summary of a
 * sprint with failures, the stored thoroughness level, and the rule that a read error must surface
 * and not pass for a missing answer.
 */
import { expect, test, vi } from 'vitest';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { insertRow, insertRun, recordingLogger } from '../../../../test/builders';
import { backlog } from '../../../../test/builders/backlog';
import { GateSideEffects } from '../gateSideEffects';
import { ReviewItemRouter } from '../reviewItemRouter';
import { SprintLaneStore } from '../sprintLaneStore';
import { readGateItem } from './gateItems';
import { surfaceHumanPrerequisites } from './humanPrerequisites';
import { composePartialSprintGateBody } from './partialSprintGateSummary';
import { readSolutionThoroughness, stampSolutionThoroughness } from './projectSettings';

test('work that only a person can do is named once, however many sprints need it', async () => {
  const { db, add } = backlog();
  const reviewItems = ReviewItemRouter.initialize(db);
  const human = await add('task', { title: 'Buy the domain', executor: 'human' });
  // Created after the human task, so the refs run on from TASK-001 to TASK-002 and TASK-003, which
  // the expected body relies on.
  const tasks = [await add('task'), await add('task')];
  for (const taskId of tasks) {
    insertRow(db, 'task_dependencies', { task_id: taskId, depends_on_task_id: human });
  }
  const batch = { projectId: 1, batchId: 'b', taskIds: tasks };
  // Two edges lead to the same human task and are grouped into one card, hence 1 and not 2.
  expect(await surfaceHumanPrerequisites(db, reviewItems, batch)).toBe(1);
  // The first card is still pending under the same source, so nothing new is created.
  expect(await surfaceHumanPrerequisites(db, reviewItems, batch)).toBe(0);
  const [item] = db.prepare('SELECT title, body, blocking FROM review_items').all();
  expect(item).toEqual({
    title: 'Human work: TASK-001 Buy the domain',
    body: expect.stringContaining('2 sprint tasks depend on this work: TASK-002, TASK-003.'),
    blocking: 0,
  });
});

test('the last gate of a sprint says what has failed and what never began', async () => {
  const { db, add } = backlog();
  const [first, second] = [await add('task', { title: 'Add chat panel' }), await add('task')];
  insertRow(db, 'task_dependencies', { task_id: second, depends_on_task_id: first });
  const store = SprintLaneStore.initialize(db, { logger: recordingLogger() });
  const { batchId } = store.createForRun(1, 'sdk', [first, second]);
  const runId = insertRun(db, { batch_id: batchId });
  // Both lanes exist but none has failed yet, and without a failed lane there is no summary.
  expect(composePartialSprintGateBody(db, runId)).toBeNull();
  store.updateLane({ runId, batchId, taskId: first, status: 'failed' });
  const body = composePartialSprintGateBody(db, runId);
  expect(body).toContain('1 failed lane');
  expect(body).toContain('`TASK-001` — Add chat panel');
  // The second task was never touched: its lane is still queued and names the failed task it
  // depends on.
  expect(body).toMatch(/`TASK-002`.*, waiting on TASK-001/);
});

test('a project learns how finished its solutions have to be, and tells of it once', () => {
  const { db } = backlog();
  const emitProjectUpdated = vi.fn();
  expect(readSolutionThoroughness(db, 1)).toBeNull();
  for (const level of ['production', 'production', 'v1'] as const) {
    stampSolutionThoroughness({ db, emitProjectUpdated }, { projectId: 1, level });
  }
  expect(readSolutionThoroughness(db, 1)).toBe('v1');
  // Three calls make two events: null to production, then production again, which is skipped, then
  // production to v1.
  expect(emitProjectUpdated.mock.calls).toEqual([[1], [1]]);
});

test('a database that cannot be read is no gate without an answer', () => {
  const { db } = backlog();
  // `fail` is declared further down, which works because the arrow function reads it only when
  // `prepare` is called.
  const broken = { ...db, prepare: () => fail() } as unknown as DatabaseLike;
  const fail = () => {
    throw new Error('database disk image is malformed');
  };
  expect(() => readGateItem(broken, 'gate')).toThrow('malformed');
  const sideEffects = GateSideEffects.initialize({ db: broken });
  expect(() => sideEffects.latestGateResolution('run', 'approve-design')).toThrow('malformed');
});
