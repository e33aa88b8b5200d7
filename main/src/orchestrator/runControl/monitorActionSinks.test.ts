/*
 * Lets the sinks of a run's supervisor write through the real inbox and task routers into a test
 * database, then reads the rows back. The first test looks at the findings it files and at what
 * happens for a run that does not exist. The second follows one item from its filing through
 * annotation and resolution to the count of resolves.
 */
import { expect, test } from 'vitest';
import { insertRun, recordingLogger } from '../../../../test/builders';
import { backlog } from '../../../../test/builders/backlog';
import { ReviewItemRouter } from '../reviewItemRouter';
import { SprintLaneStore } from '../sprintLaneStore';
import { selectRun } from '../workflowStore';
import {
  buildGateEscalationSinks,
  buildLaneTriageActions,
  buildMonitorFindingSink,
  buildSetAsideFindingSink,
} from './monitorActionSinks';

function sinks() {
  const { db, router } = backlog();
  const logger = recordingLogger();
  const inbox = ReviewItemRouter.initialize(db);
  const deps = {
    db,
    // Answers undefined for an id without a row, which is how `'unknown'` below comes to write
    // nothing.
    runProjectId: (runId: string) => selectRun(db, runId)?.project_id,
    applyReviewItem: inbox.applyReviewItem.bind(inbox),
    taskMutations: {
      ...{ db, logger },
      applyTaskChange: router.applyChange.bind(router),
      applyTaskDelete: router.applyDelete.bind(router),
      laneStore: new SprintLaneStore(db, { logger }),
    },
  };
  // `raw()` gives each row as an array in the order of the selected columns, as the expected lists
  // are written.
  const items = () =>
    db.prepare('SELECT title, severity, blocking, source, payload_json FROM review_items').raw().all();
  return { db, runId: insertRun(db), deps, items };
}

test('what the supervisor does by itself stands in the inbox, and holds nobody up', async () => {
  const { runId, deps, items } = sinks();
  const fileFinding = buildMonitorFindingSink(deps);
  await fileFinding(runId, { title: 'Round 2', body: 'because', category: 'review-loop' });
  await buildLaneTriageActions(deps).fileFinding(runId, { title: 'rescued TASK-014', body: '' });
  const aside = {
    entry: { id: 'AR-1', title: 'No undo', severity: 'minor' } as const,
    reason: 'out of scope',
    round: 2,
  };
  // Both rounds of the loop yield the source `set-aside:<runId>:2:AR-1`, so the second finds the
  // first and files nothing.
  for (const _ of [1, 2]) await buildSetAsideFindingSink(deps)(runId, aside);
  await fileFinding('unknown', { title: 'lost', body: '' });
  expect(items()).toEqual([
    ['Round 2', 'info', 0, 'monitor', JSON.stringify({ kind: 'finding', category: 'review-loop' })],
    ['rescued TASK-014', 'info', 0, 'monitor', null],
    ['AR-1: No undo', 'info', 0, `set-aside:${runId}:2:AR-1`, JSON.stringify({ kind: 'finding' })],
  ]);
  // Here an unknown run is answered with a reason, while a finding for it is dropped silently.
  const change = { taskRef: 'TASK-001', body: 'Smaller' };
  expect(await buildLaneTriageActions(deps).adjustTask('unknown', change)).toEqual({
    ok: false,
    reason: 'Run not found.',
  });
});

test('the supervisor hears when a person was first, and its budget is never read as unspent', async () => {
  const { db, runId, deps } = sinks();
  const { resolveAsMonitor, annotate, countMonitorResolves, listRunReviewItems } =
    buildGateEscalationSinks(deps);
  // The count goes by this category on a filed finding. Resolving an item does not raise it, so
  // the finding is filed by hand.
  await buildMonitorFindingSink(deps)(runId, { title: 'Closed', body: '', category: 'escalation-resolve' });
  const [item] = listRunReviewItems(runId);
  expect(item).toMatchObject({ kind: 'finding', status: 'pending', title: 'Closed', source: 'monitor' });
  const reviewItemId = item!.id;
  await annotate(runId, { reviewItemId, markdown: 'Approve it.' });
  await resolveAsMonitor(runId, { reviewItemId, resolution: 'fixed' });
  // The item is settled by now, as if a person had been quicker, and the inbox's refusal has to
  // reach the caller.
  await expect(resolveAsMonitor(runId, { reviewItemId, resolution: 'again' })).rejects.toMatchObject({
    code: 'invalid_status',
  });
  expect(countMonitorResolves(runId)).toBe(1);
  // Without the table both reads fail, but differently: the count passes the error on, the list
  // answers empty.
  db.exec('DROP TABLE review_items');
  expect(() => countMonitorResolves(runId)).toThrow();
  expect(listRunReviewItems(runId)).toEqual([]);
});
