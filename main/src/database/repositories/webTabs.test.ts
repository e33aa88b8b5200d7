/*
 * Takes two tabs of one session through opening, change and deletion on a migrated database, with
 * a clock that the test moves by hand, and checks that the event trail outlasts the tabs.
 */
import { expect, test } from 'vitest';
import { migratedDatabase, projectWithSession } from '../../../../test/builders';
import { WebTabsRepository } from './webTabs';

test('tabs come back in the order of the strip, and what happened in them outlives them', () => {
  const db = migratedDatabase();
  const sessionId = projectWithSession(db).session.id;
  let now = Date.UTC(2026, 0, 1, 10);
  const tabs = new WebTabsRepository(db, () => now);

  // Goes in before "a" at the same clock time, so only position (0, then 1) keeps it first; a sort
  // by id would turn the two around.
  tabs.insertTab({ id: 'b', sessionId, initialUrl: 'http://localhost:1/?token=x', openedBy: 'user' });
  tabs.insertTab({
    id: 'a',
    sessionId,
    initialUrl: 'http://localhost:2/',
    openedBy: 'agent',
    openedByRunId: 'r',
  });
  tabs.appendEvent({
    sessionId,
    kind: 'tab_opened',
    tabId: 'a',
    origin: 'http://localhost:2',
    detail: 'agent',
  });
  now += 1000;
  tabs.updateTab('a', { title: 'Shop', humanTouched: true });
  // With no column to set, this returns before any SQL is built, and the title "Shop" has to
  // survive it.
  tabs.updateTab('a', {});
  tabs.appendEvent({ sessionId, kind: 'human_touched', tabId: 'a' });

  const created = '2026-01-01T10:00:00.000Z';
  expect(tabs.listTabs(sessionId)).toEqual([
    {
      id: 'b',
      sessionId,
      initialUrl: 'http://localhost:1/?token=x',
      currentUrl: null,
      title: null,
      position: 0,
      openedBy: 'user',
      openedByRunId: null,
      humanTouched: false,
      createdAt: created,
      lastActiveAt: created,
    },
    expect.objectContaining({ id: 'a', title: 'Shop', position: 1, openedByRunId: 'r', humanTouched: true }),
  ]);

  tabs.deleteTab('b');
  // Only "a" is left to count, since "b" went on its own.
  expect(tabs.deleteTabsForSession(sessionId)).toBe(1);
  expect(tabs.deleteTabsForSession(sessionId)).toBe(0);
  // The array must match in length too, so the deletions may add no events.
  expect(tabs.listEvents(sessionId)).toMatchObject([
    { kind: 'human_touched', origin: null, createdAt: '2026-01-01T10:00:01.000Z' },
    { kind: 'tab_opened', tabId: 'a', runId: null, origin: 'http://localhost:2', detail: 'agent' },
  ]);
});
