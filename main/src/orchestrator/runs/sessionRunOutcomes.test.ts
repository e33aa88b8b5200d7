/*
 * Runs the outcome stamps and the dismissal of inbox items against a migrated database, since
 * their rules live mostly in SQL. `hosting` builds a project with a session and hands out helpers
 * that add runs, file review items and read back what is stored. It initializes the router first,
 * because dismissals go through that shared instance. The tests compare the stored rows as well as
 * the returned counts.
 */
import { expect, test } from 'vitest';
import { flattenStepIds, resolveWorkflowDefinition } from '../../../../shared/types/workflows';
import {
  insertRow,
  insertRun,
  migratedDatabase,
  projectWithSession,
  recordingLogger,
} from '../../../../test/builders';
import { ReviewItemRouter } from '../reviewItemRouter';
import {
  backfillArchivedSessionReviewItems,
  dismissPendingReviewItemsForSession,
} from './sessionReviewItems';
import {
  hasFlowAtWork,
  sessionCompletedNoCodeWork,
  sessionDeliveredWork,
  stampSessionRunsCompleted,
  stampSessionRunsPrOpen,
} from './sessionRunOutcomes';

function hosting() {
  const db = migratedDatabase();
  ReviewItemRouter.initialize(db);
  const { project, session, addSession } = projectWithSession(db);
  // The given columns come last, so a test can override the status or put the run in another
  // session.
  const add = (columns: Record<string, unknown> = {}) =>
    insertRun(db, { project_id: project.id, session_id: session.id, status: 'completed', ...columns });
  /** As sessions were linked to their run before runs knew their session. */
  const addOlder = (columns: Record<string, unknown> = {}) => {
    // The null comes after the spread, so that the session's own `run_id` is the only link. A
    // session holds one such link: a second call would replace the first.
    const runId = add({ ...columns, session_id: null });
    db.prepare('UPDATE sessions SET run_id = ? WHERE id = ?').run(runId, session.id);
    return runId;
  };
  // One counter for all kinds, so a decision filed fourth is `decision-4`.
  let ids = 0;
  const file = (run_id: string, kind: string) =>
    insertRow(db, 'review_items', {
      ...{ id: `${kind}-${++ids}`, project_id: project.id, run_id, kind, title: kind, status: 'pending' },
      ...{ created_at: '2027-01-01T00:00:00.000Z', source: 'agent:test', blocking: 0 },
    });
  const open = () =>
    db.prepare(`SELECT id FROM review_items WHERE status = 'pending' ORDER BY id`).pluck().all();
  const outcomes = () => db.prepare('SELECT outcome FROM workflow_runs ORDER BY rowid').pluck().all();
  return { db, sessionId: session.id, addSession, add, addOlder, file, open, outcomes };
}

test('work that a person says counts is never taken for lost, whoever names whom', () => {
  const { db, sessionId, add, addOlder, outcomes } = hosting();
  // This run has an outcome already, so the `true` below comes from the older run alone, found
  // through the session's link.
  add({ outcome: 'canceled' });
  addOlder();
  expect([sessionDeliveredWork(db, sessionId), sessionCompletedNoCodeWork(db, sessionId)]).toEqual([
    false,
    true,
  ]);
  add({ outcome: 'pr_open' });
  // The canceled run and the unstamped one change; `pr_open` stays.
  expect(stampSessionRunsCompleted(db, sessionId)).toBe(2);
  expect(outcomes()).toEqual(['completed', 'completed', 'pr_open']);
  expect([sessionDeliveredWork(db, sessionId), sessionCompletedNoCodeWork(db, sessionId)]).toEqual([
    true,
    false,
  ]);
});

test('a workflow that went through all of its steps has finished, though it still rests', () => {
  const { db, sessionId, add } = hosting();
  // This chat matches the query for unstamped runs too, so it must not pass for a finished walk.
  add({ status: 'awaiting_review', workflow: '__quick__', execution_model: 'programmatic' });
  const runId = add({ status: 'awaiting_review', workflow: 'planner', execution_model: 'programmatic' });
  const pass = (stepId: string) =>
    insertRow(db, 'step_results', { run_id: runId, step_id: stepId, outcome: 'done', attempts: 1 });
  // Reversed, the list starts with the last step, which is held back until the others have passed.
  const [last, ...others] = flattenStepIds(resolveWorkflowDefinition('planner', null)).reverse();
  others.forEach(pass);
  expect(sessionCompletedNoCodeWork(db, sessionId)).toBe(false);
  pass(last!);
  expect(sessionCompletedNoCodeWork(db, sessionId)).toBe(true);
});

test('a pull request ends the workflows that rest, and nothing that works or chats', () => {
  const { db, sessionId, add } = hosting();
  const resting = add({ status: 'awaiting_review' });
  // Stored just like the run before it; only the callback given below tells them apart.
  const atGate = add({ status: 'awaiting_review' });
  add({ status: 'awaiting_review', workflow: '__quick__' });
  expect(hasFlowAtWork(db, sessionId)).toBe(false);
  add({ status: 'running' });
  expect(hasFlowAtWork(db, sessionId)).toBe(true);
  expect(stampSessionRunsPrOpen(db, sessionId, (runId) => runId === atGate)).toBe(1);
  expect(db.prepare('SELECT id FROM workflow_runs WHERE outcome = ?').pluck().all('pr_open')).toEqual([
    resting,
  ]);
});

test('what was found in delivered work outlives its session, and nothing else does', async () => {
  const { db, sessionId, add, addOlder, addSession, file, open } = hosting();
  const merged = add({ outcome: 'merged' });
  file(merged, 'finding');
  file(merged, 'permission');
  // Canceled work was not delivered, so this finding goes, reached through the older link.
  file(addOlder({ outcome: 'canceled' }), 'finding');
  const elsewhere = add({ session_id: addSession().id });
  file(elsewhere, 'decision');

  const logger = recordingLogger();
  expect(await dismissPendingReviewItemsForSession(db, sessionId, logger)).toEqual({
    itemsDismissed: 2,
    itemsFailed: 0,
  });
  // `permission-2` and `finding-3` are gone. The decision belongs to another session, and the
  // finding that stays to a merged run.
  expect(open()).toEqual(['decision-4', 'finding-1']);
  // Archives every session, so the backfill now reaches `decision-4` too.
  db.prepare('UPDATE sessions SET archived = 1').run();
  expect(await backfillArchivedSessionReviewItems(db, logger)).toEqual({ itemsDismissed: 1, itemsFailed: 0 });
  expect(open()).toEqual(['finding-1']);
});
