/*
 * Puts five review items from two projects into a migrated database, drains them through the
 * router and looks at which are still pending.
 */
import { expect, test } from 'vitest';
import { insertRow, migratedDatabase, projectWithSession, recordingLogger } from '../../../test/builders';
import { drainLegacyIdleReviewItems } from './legacyIdleReviewDrain';
import { ReviewItemRouter } from './reviewItemRouter';

test('quiet sessions of earlier releases leave the inbox, each through its own project', async () => {
  const db = migratedDatabase();
  const [first, second] = [projectWithSession(db).project.id, projectWithSession(db).project.id];
  const add = (id: string, project_id: number, more: object = {}) =>
    insertRow(db, 'review_items', {
      id,
      project_id,
      kind: 'human_task',
      status: 'pending',
      title: id,
      source: `idle-session:${id}`,
      ...more,
    });
  add('a', first);
  add('b', second);
  add('refused', second);
  // The source has another prefix here, and the next item keeps the idle prefix but is of another
  // kind. Either difference alone keeps an item out of the query.
  add('human', first, { source: 'human-task:7' });
  add('finding', first, { kind: 'finding' });

  const router = ReviewItemRouter.initialize(db);
  const drained = await drainLegacyIdleReviewItems({
    db,
    logger: recordingLogger(),
    applyReviewItem: async (projectId, change) => {
      // A failing item is logged and stays pending: three items match the query, one throws, so
      // the count is 2.
      if (change.reviewItemId === 'refused') throw new Error('locked');
      return router.applyReviewItem(projectId, change);
    },
  });
  expect(drained).toBe(2);
  const left = db.prepare("SELECT id FROM review_items WHERE status = 'pending' ORDER BY id").pluck().all();
  expect(left).toEqual(['finding', 'human', 'refused']);
});
