/*
 * Runs the co-write, settle and read helpers for inbox items against in-memory SQLite databases,
 * with no router and no events in between. Most tests migrate a database, insert a run, put items
 * on it and compare what the narrow reads return. Items come from the co-write helpers where their
 * result matters, and from plain row inserts where a test needs a state those helpers do not
 * write, such as another audience or a settled finding.
 */
import Database from 'better-sqlite3';
import { expect, onTestFinished, test } from 'vitest';
import { insertRow, insertRun, migratedDatabase } from '../../../test/builders';
import {
  buildAskUserQuestionRecoveryGate,
  countPendingBlockingReviewItems,
  countRunPendingFindings,
  coWriteDecisionReviewItem,
  coWritePermissionReviewItem,
  dismissReviewItemById,
  hasReviewItemsTable,
  liftLocations,
  resolvePermissionReviewItem,
  resolveReviewItemById,
  selectFindingForSeed,
  selectPendingBlockingItemRows,
  selectPendingBlockingReviewItems,
  selectProjectFindings,
  selectRunFindings,
} from './reviewItemListing';

const now = '2026-03-01T12:00:00.000Z';

/**
 * Passes on the id or null of the co-write, so the tests for a missing table or project can use it
 * too. Only the run and the approval id vary, since a permission is later found by its approval
 * id.
 */
function permission(db: Database.Database, runId: string, approvalId: string) {
  const input = { command: 'ls' };
  return coWritePermissionReviewItem(db, {
    runId,
    toolName: 'Bash',
    input,
    approvalId,
    source: 'approval',
    now,
  });
}

test("a run's open permission and decision hold it up until each is settled, once", () => {
  const db = migratedDatabase();
  const runId = insertRun(db);
  const asked = permission(db, runId, 'approval 1')!;
  const decision = coWriteDecisionReviewItem(db, { runId, title: 'Approve?', source: 'question', now })!;
  // Belongs to a second run, so a count that ignored the run would give 3 below.
  permission(db, insertRun(db), 'approval 2');
  // SQLite's `json_extract` raises an error on malformed text. The lookup by approval id scans
  // pending items, and its `json_valid` guard keeps a row like this one from breaking it.
  db.prepare(`UPDATE review_items SET payload_json = '{' WHERE id = ?`).run(decision);

  expect(countPendingBlockingReviewItems(db, runId)).toBe(2);
  expect(
    selectPendingBlockingItemRows(db, runId)
      .map(({ title }) => title)
      .sort(),
  ).toEqual(['Approve?', 'Permission: Bash']);
  expect(resolvePermissionReviewItem(db, 'approval 3', 'user', 'approved', now)).toBeNull();
  expect(resolvePermissionReviewItem(db, 'approval 1', 'user', 'approved', now)).toBe(asked);
  expect(resolvePermissionReviewItem(db, 'approval 1', 'user', 'approved', now)).toBeNull();
  // The run is passed here because a settlement by id otherwise records none in the history.
  expect(dismissReviewItemById(db, decision, 'system', 'canceled', now, runId)).toBe(decision);
  expect(resolveReviewItemById(db, decision, 'user', null, now)).toBeNull();
  expect(countPendingBlockingReviewItems(db, runId)).toBe(0);

  // Creation is seq 1 and dismissal seq 2, so the late resolve left no event behind. The history
  // names the fixed actor of these helpers, while 'system' was only given as the one who resolved
  // it.
  const last = db.prepare('SELECT * FROM entity_events WHERE entity_id = ? ORDER BY seq DESC').get(decision);
  expect(last).toMatchObject({ seq: 2, kind: 'dismissed', actor: 'orchestrator', run_id: runId });
});

test('what is kept for the machine holds up nobody', () => {
  const db = migratedDatabase();
  const runId = insertRun(db);
  const base = { project_id: 1, run_id: runId, kind: 'finding', title: 'T', source: 'agent:executor' };
  insertRow(db, 'review_items', { ...base, id: 'machine', blocking: 1, audience: 'machine' });
  expect(countPendingBlockingReviewItems(db, runId)).toBe(0);
  expect(countRunPendingFindings(db, runId)).toBe(0);
  // This read has no audience clause, so it still returns the item that both counts leave out.
  expect(selectPendingBlockingReviewItems(db, runId)).toHaveLength(1);
});

test('agents are shown what agents filed, a project also the notices of the system', () => {
  const db = migratedDatabase();
  const runId = insertRun(db);
  const base = { project_id: 1, run_id: runId, kind: 'finding', title: 'T' };
  // The bare string among the locations is dropped when the finding is read, which leaves the one
  // with a path.
  const payload_json = JSON.stringify({ category: 'speed', locations: [{ path: 'a', line: 3 }, 'x'] });
  insertRow(db, 'review_items', { ...base, id: 'agent', source: 'agent:executor', payload_json });
  insertRow(db, 'review_items', { ...base, id: 'system', source: 'visual-verify', staged_at: now });
  insertRow(db, 'review_items', { ...base, id: 'done', source: 'agent:executor', status: 'resolved' });
  insertRow(db, 'review_items', { ...base, id: 'gate', source: 'agent:planner', kind: 'decision' });

  expect(countRunPendingFindings(db, runId)).toBe(1);
  expect(selectRunFindings(db, runId)).toMatchObject([
    { id: 'agent', runId, category: 'speed', blocking: false, locations: [{ path: 'a', line: 3 }] },
  ]);
  // The settled finding and the decision are both left out. `staged` is true just where
  // `staged_at` is set.
  expect(selectProjectFindings(db, 1).map(({ id, staged }) => [id, staged])).toEqual([
    ['agent', false],
    ['system', true],
  ]);
  // A seed is looked up by id, so a settled finding still qualifies, but an item of another kind
  // does not.
  expect(selectFindingForSeed(db, 'done')).toMatchObject({ id: 'done', locations: null });
  expect(selectFindingForSeed(db, 'gate')).toBeNull();
});

test('of the places that a finding names, those with a path count', () => {
  // A line that is not a number is dropped while its path stays, so 'b' survives without '4'. A
  // line without a path says nothing and goes entirely.
  expect(
    liftLocations({ locations: [{ path: 'a', line: 3 }, { path: 'b', line: '4' }, { line: 2 }] }),
  ).toEqual([{ path: 'a', line: 3 }, { path: 'b' }]);
  for (const none of [null, {}, { locations: [] }, { locations: 'a' }])
    expect(liftLocations(none)).toBeNull();
});

test('a database without an inbox is asked for it once and counts as empty', () => {
  const db = new Database(':memory:');
  onTestFinished(() => void db.close());
  expect(permission(db, 'run', 'approval')).toBeNull();
  // The table appears only after the first question, whose answer is remembered. Asked anew, the
  // helpers would query a table that has none of the columns they need.
  db.exec('CREATE TABLE review_items (id TEXT)');
  expect(hasReviewItemsTable(db)).toBe(false);
  expect(resolveReviewItemById(db, 'item', 'user', null, now)).toBeNull();
  expect([countRunPendingFindings(db, 'run'), countPendingBlockingReviewItems(db, 'run')]).toEqual([0, 0]);
});

test('a run that no project owns files nothing', () => {
  const db = migratedDatabase();
  insertRun(db);
  expect(permission(db, 'unknown run', 'approval')).toBeNull();
  // This run exists, but its project has no row, so the join finds nothing to file under.
  expect(permission(db, insertRun(db, { project_id: 99 }), 'approval')).toBeNull();
});

test('the gate of an unanswered question says what was asked', () => {
  const question = { question: 'Approve the plan?', header: '', multiSelect: false, options: [] };
  expect(buildAskUserQuestionRecoveryGate('run', [question], now)).toMatchObject({
    title: expect.stringContaining('Approve the plan?'),
    payload: { gate: 'ask-user-question-recovery', recoveredQuestions: [question] },
  });
  expect(buildAskUserQuestionRecoveryGate('run', [], now).title).toContain('answer to continue');
});
