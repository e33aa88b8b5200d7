/*
 * Tests the inbox with the real routers on a migrated database, with the dock badge replaced by a
 * stand-by object. The first test follows one approval and one question from request to answer and
 * compares the events and badge counts. The second pauses the inbox, clears the runs and reads the
 * statuses left in the database. `createInbox` must run first in each, because the tests reach the
 * routers through `getInstance()`.
 */
import { expect, onTestFinished, test } from 'vitest';
import { insertRun, migratedDatabaseService, recordingLogger } from '../../../test/builders';
import type { AppServices } from '../ipc/services';
import { ApprovalRouter } from '../orchestrator/approvalRouter';
import { QuestionRouter } from '../orchestrator/questionRouter';
import { approvalEvents, questionEvents } from '../orchestrator/rpc/events';
import { createInbox } from './inboxComposition';

test('the page hears of every call and question, and of its end, and the dock counts the calls', async () => {
  const databaseService = migratedDatabaseService();
  const runId = insertRun(databaseService.getDb());
  const badges: number[] = [];
  const dockBadgeService = { setBadgeCount: (count: number) => badges.push(count) };
  // The cast allows three services to pass for all. Building the inbox touches no others; the rest
  // would be needed only when designs are bound.
  createInbox({ databaseService, dockBadgeService, logger: recordingLogger() } as unknown as AppServices);
  const heard: unknown[] = [];
  for (const [emitter, name] of [
    [approvalEvents, 'created'],
    [approvalEvents, 'decided'],
    [questionEvents, 'created'],
    [questionEvents, 'answered'],
  ] as const) {
    const keep = (event: unknown) => void heard.push(event);
    emitter.on(name, keep);
    // The emitters belong to the module and outlive the test, so each listener is taken off again.
    // That works only with the same `keep` function.
    onTestFinished(() => void emitter.off(name, keep));
  }

  // Not awaited yet: the promise settles once the request is answered, so waiting here would hang
  // the test. The next line relies on the request being listed as pending already.
  const call = ApprovalRouter.getInstance().requestApproval(runId, 'Bash', {}, () => {});
  const approvalId = ApprovalRouter.getInstance().getPending()[0]!.id;
  await ApprovalRouter.getInstance().respond(approvalId, { behavior: 'allow' });
  await call;
  const answer = QuestionRouter.getInstance().requestQuestion(runId, 't', [], () => {});
  const questionId = QuestionRouter.getInstance().getPending()[0]!.id;
  await QuestionRouter.getInstance().respond(questionId, { answers: {} });
  await answer;
  // For arrays `toMatchObject` also checks length and order, while each object may hold more
  // fields than are named here.
  expect(heard).toMatchObject([
    { id: approvalId, workflowName: 'sprint' },
    { approvalId, decision: 'approved' },
    { question: { id: questionId, workflowName: 'sprint' } },
    { questionId, runId, status: 'answered' },
  ]);
  // One call waiting gives 1, its decision gives 0. The question adds no count.
  expect(badges).toEqual([1, 0]);
});

test('what agents wait for when the program quits is still open afterwards', async () => {
  const databaseService = migratedDatabaseService();
  const db = databaseService.getDb();
  const services = { databaseService, dockBadgeService: { setBadgeCount() {} }, logger: recordingLogger() };
  const hooks = createInbox(services as unknown as AppServices);
  // Two runs, because each kind of request leaves its own status on its run.
  const [asking, calling] = [insertRun(db), insertRun(db)];
  const answers = [
    QuestionRouter.getInstance().requestQuestion(asking, 't', [], () => {}),
    ApprovalRouter.getInstance().requestApproval(calling, 'Bash', {}, () => {}),
  ];
  await Promise.resolve();
  // The pause has to come before the clearing below. After it, clearing releases the waiting
  // callers but leaves the rows open.
  hooks.pause?.();
  for (const runId of [asking, calling]) {
    QuestionRouter.getInstance().clearPendingForRun(runId, { preserveGates: true });
    ApprovalRouter.getInstance().clearPendingForRun(runId);
  }
  await Promise.all(answers); // nobody is left waiting
  // `UNION ALL` keeps equal rows; a plain `UNION` would merge the two 'pending' into one. The
  // expected order is question, approval, then the runs as inserted.
  const open = db.prepare(`
    SELECT status FROM questions UNION ALL SELECT status FROM approvals UNION ALL SELECT status FROM workflow_runs`);
  expect(open.pluck().all()).toEqual(['pending', 'pending', 'awaiting_input', 'awaiting_review']);
});
