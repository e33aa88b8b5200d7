/*
 * Drives the inbox router through its public changes and checks three traces of each: the stored
 * row, the history in `entity_events` and the events that listeners hear. Every test starts with a
 * freshly migrated database, one run and a router initialized on it. The event emitter belongs to
 * the module and outlives a test, so listeners that stay registered are taken off when their test
 * finishes.
 */
import type Database from 'better-sqlite3';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { ReviewItem, ReviewItemChangedEvent } from '../../../shared/types/reviews';
import { insertRun, migratedDatabase } from '../../../test/builders';
import { selectRunFindings } from './reviewItemListing';
import {
  type CreateReviewItem,
  ReviewItemRouter,
  reviewItemChangeEvents,
  reviewItemProjectChannel,
} from './reviewItemRouter';

let db: Database.Database;
let inbox: ReviewItemRouter;
let runId: string;

beforeEach(() => {
  db = migratedDatabase();
  runId = insertRun(db);
  inbox = ReviewItemRouter.initialize(db);
});

/**
 * The defaults make a valid finding by themselves; `given` is spread last, so a test can override
 * any of them.
 */
const finding = (given: Partial<CreateReviewItem> = {}): CreateReviewItem => ({
  op: 'create',
  actor: 'agent:executor',
  kind: 'finding',
  title: 'A query without an index',
  ...given,
});

async function file(given: Partial<CreateReviewItem> = {}): Promise<string> {
  return (await inbox.applyReviewItem(1, finding(given))).reviewItemId;
}

/**
 * Reads the row past the router but shapes it with the router's own function, so the payload
 * arrives parsed.
 */
function item(id: string): ReviewItem {
  return ReviewItemRouter.shapeRow(
    db.prepare('SELECT * FROM review_items WHERE id = ?').get(id) as Parameters<
      typeof ReviewItemRouter.shapeRow
    >[0],
  );
}

function history(id: string) {
  const events = db
    .prepare(
      'SELECT seq, kind, actor, run_id, changes_json FROM entity_events WHERE entity_id = ? ORDER BY seq',
    )
    .all(id) as { seq: number; kind: string; actor: string; run_id: string | null; changes_json: string }[];
  return events.map(({ changes_json, ...event }) => ({ ...event, changes: JSON.parse(changes_json) }));
}

/**
 * Returns a live array that fills as events arrive, so it has to be called before the write that a
 * test wants to hear.
 */
function listen(): ReviewItemChangedEvent[] {
  const heard: ReviewItemChangedEvent[] = [];
  const keep = (event: ReviewItemChangedEvent) => void heard.push(event);
  reviewItemChangeEvents.on(reviewItemProjectChannel(1), keep);
  onTestFinished(() => void reviewItemChangeEvents.off(reviewItemProjectChannel(1), keep));
  return heard;
}

test('an item is filed, settled once, and keeps its history', async () => {
  const heard = listen();
  const id = await file({
    kind: 'decision',
    blocking: true,
    runId,
    payload: { kind: 'decision', gate: 'g' },
  });
  expect(id).toMatch(/^rvw_[0-9a-f]{20}$/);
  const resolve = {
    op: 'resolve',
    actor: 'user',
    reviewItemId: id,
    resolution: 'approve',
    resolutionMeta: { outcome: 'approve', surface: 'queue' },
  } as const;
  await inbox.applyReviewItem(1, resolve);
  // Here a second settlement is an error, unlike the helpers in reviewItemListing, which answer
  // null.
  await expect(inbox.applyReviewItem(1, resolve)).rejects.toMatchObject({ code: 'invalid_status' });

  // The outcome and surface from `resolutionMeta` end up in the payload, beside the gate that was
  // there before.
  expect(item(id)).toMatchObject({
    status: 'resolved',
    resolved_by: 'user',
    resolution: 'approve',
    payload: { kind: 'decision', gate: 'g', resolvedOutcome: 'approve', resolvedSurface: 'queue' },
  });
  // An array must match in length as well, so this also shows that the refused second resolve
  // wrote no event.
  expect(history(id)).toMatchObject([
    { seq: 1, kind: 'created', actor: 'agent:executor', run_id: runId },
    {
      seq: 2,
      kind: 'resolved',
      actor: 'user',
      changes: [
        { field: 'status', from: 'pending', to: 'resolved' },
        { field: 'resolution', from: null, to: 'approve' },
      ],
    },
  ]);
  // Settling does not clear `blocking`, so whoever looks for items that hold up a run has to check
  // the status too.
  expect(heard.map(({ action, item: { status, blocking } }) => [action, status, blocking])).toEqual([
    ['created', 'pending', true],
    ['resolved', 'resolved', true],
  ]);
});

test('triage judges, approves and selects a finding, and leaves it open', async () => {
  const id = await file({ payload: { kind: 'finding', category: 'speed' } });
  await inbox.applyReviewItem(1, {
    op: 'mutate',
    actor: 'user',
    reviewItemId: id,
    priority: 'P0',
    proposedTarget: 'fix',
  });
  // Approval only sets `staged_at`: the finding stays pending and is not yet selected.
  await inbox.applyReviewItem(1, { op: 'approve', actor: 'user', reviewItemId: id });
  expect(item(id)).toMatchObject({
    status: 'pending',
    priority: 'P0',
    staged_at: expect.any(String),
    selected: false,
    payload: { kind: 'finding', category: 'speed', proposedTarget: 'fix' },
  });
  await expect(inbox.applyReviewItem(1, { op: 'approve', actor: 'user', reviewItemId: id })).rejects.toThrow(
    `review item ${id} is not untriaged (status='pending', staged_at=set)`,
  );

  const select = (reviewItemIds: string[], selected: boolean) =>
    inbox.applyReviewItem(1, { op: 'set-selected', actor: 'user', reviewItemIds, selected });
  await select([id], true);
  const untriaged = await file();
  // One untriaged item refuses the whole batch. The staged one keeps its selection, although the
  // same call asked to clear it.
  await expect(select([id, untriaged], false)).rejects.toMatchObject({ code: 'invalid_status' });
  expect(item(id)).toMatchObject({ status: 'pending', selected: true });
});

// The table of cases is built before any database exists, so the cases name fixed ids that the
// test body then inserts.
describe('refused, with nothing written', () => {
  test.each([
    ['a notification that blocks', 'invalid_payload', finding({ kind: 'notification', blocking: true })],
    ['half a link to an entity', 'invalid_entity', finding({ entityType: 'idea' })],
    ['a change without content', 'invalid_payload', { op: 'mutate', actor: 'user', reviewItemId: 'open' }],
    [
      'an unknown priority',
      'invalid_payload',
      { op: 'mutate', actor: 'user', reviewItemId: 'open', priority: 'P3' },
    ],
    ['an item of another project', 'not_found', { op: 'dismiss', actor: 'user', reviewItemId: 'foreign' }],
    [
      'advice on a settled item',
      'invalid_status',
      { op: 'annotate', actor: 'monitor', reviewItemId: 'settled', heading: 'Advice', markdown: 'Yes' },
    ],
    ['an unknown change', 'invalid_payload', { op: 'reopen', actor: 'user', reviewItemId: 'open' }],
  ])('%s', async (_, code, change) => {
    // Inserted with plain SQL, which leaves the history empty; any event found afterwards would
    // come from the refused change.
    db.exec(`
      INSERT INTO projects (id, name, path) VALUES (2, 'Other', '/other');
      INSERT INTO review_items (id, project_id, kind, title, status) VALUES
        ('open', 1, 'finding', 'Open', 'pending'), ('settled', 1, 'finding', 'Settled', 'resolved'),
        ('foreign', 2, 'finding', 'Foreign', 'pending')`);
    const before = db.prepare('SELECT * FROM review_items').all();
    // The cast lets through changes that the types forbid, such as the unknown 'reopen'.
    await expect(inbox.applyReviewItem(1, change as CreateReviewItem)).rejects.toMatchObject({ code });
    expect(db.prepare('SELECT * FROM review_items').all()).toEqual(before);
    expect(db.prepare('SELECT * FROM entity_events').all()).toEqual([]);
  });
});

test('advice on an open gate is replaced, not repeated', async () => {
  const id = await file({ kind: 'decision', body: 'Approve the plan?' });
  const advise = (markdown: string) =>
    inbox.applyReviewItem(1, {
      op: 'annotate',
      actor: 'monitor',
      reviewItemId: id,
      heading: 'Advice',
      markdown,
    });
  await advise('No');
  await advise('Yes');
  // The section is found again by its heading: 'No' is gone, while the question above it is
  // untouched.
  expect(item(id).body).toBe('Approve the plan?\n\n## Advice\n\nYes\n');
});

test('two writers with one source file one item, until it is settled', async () => {
  const heard = listen();
  const check = finding({ source: 'verification-posture:run' });
  // Both calls start before either has finished. If looking for a pending item and filing one were
  // separate steps, both could find none and file two.
  const [first, second] = await Promise.all([
    inbox.createIfNoPending(1, check),
    inbox.createIfNoPending(1, check),
  ]);
  expect(first.created).toBe(true);
  // The zeros stand in for an event, since the second call wrote none.
  expect(second).toEqual({ reviewItemId: first.reviewItemId, created: false, event: { id: 0, seq: 0 } });
  expect(heard).toHaveLength(1);

  await inbox.applyReviewItem(1, { op: 'dismiss', actor: 'user', reviewItemId: first.reviewItemId });
  expect((await inbox.createIfNoPending(1, check)).created).toBe(true);
  await expect(inbox.createIfNoPending(1, finding({ source: '' }))).rejects.toThrow('requires a non-empty');
});

test('a reader that waits for the project sees what was filed without waiting', async () => {
  // Files a second finding while the first is being announced. It listens only once, because its
  // own finding is announced as well and would otherwise set off another without end.
  reviewItemChangeEvents.once(
    reviewItemProjectChannel(1),
    () => void file({ runId, source: 'agent:executor' }),
  );
  // Carries no run, so the run's findings count only the one that the listener files.
  void file();
  expect(selectRunFindings(db, runId)).toHaveLength(0);
  // Has to cover writes that are added during the wait, not just those under way when it began.
  await inbox.awaitProjectWritesSettled(1);
  expect(selectRunFindings(db, runId)).toHaveLength(1);
});

test('a listener that fails takes neither the write nor the other listeners with it', async () => {
  const complain = vi.spyOn(console, 'error').mockReturnValue();
  onTestFinished(() => complain.mockRestore());
  const fail = () => {
    throw new Error('a broken card');
  };
  // Registered ahead of the listener that keeps events. A Node emitter calls listeners in order
  // and stops at the first that throws, so a bare `emit` would never reach the second.
  reviewItemChangeEvents.on(reviewItemProjectChannel(1), fail);
  onTestFinished(() => void reviewItemChangeEvents.off(reviewItemProjectChannel(1), fail));
  const heard = listen();
  // The write has to resolve normally, although a listener threw while it was being announced.
  expect(item(await file()).status).toBe('pending');
  expect(heard).toHaveLength(1);
});
