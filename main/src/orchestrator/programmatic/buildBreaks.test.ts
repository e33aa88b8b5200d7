/*
 * Pins how titles of build breaks shrink to one comparable text, how that text becomes a short
 * key, and which stored findings add up to a shared break. The first two are plain functions of
 * text; the sweep reads rows that the test inserts one by one.
 */
import { expect, test } from 'vitest';
import { insertRow, insertRun, migratedDatabase } from '../../../../test/builders';
import { buildBreakGroupKey, normalizeBuildBreak, sweepBuildBreaks } from './buildBreaks';

test('one error reads the same from every lane, and two errors do not', () => {
  const reports = [
    "Build break: src/store.ts(12,7): error TS2304: Cannot find name 'Entry'.",
    "build break:  /work/tree/src/store.ts(14,9): error TS2304: Cannot find  name 'Entry'.",
    "\u001b[31msrc/store.ts\u001b[0m:12:7: error TS2304: Cannot find name 'Entry'.",
  ];
  expect(new Set(reports.map((title) => normalizeBuildBreak(title, '/work/tree')))).toEqual(
    new Set(["src/store.ts: error TS2304: Cannot find name 'Entry'."]),
  );
  // A number goes only after a file extension, so the ports stay and keep these errors apart.
  expect(normalizeBuildBreak('connect localhost:3000')).not.toBe(
    normalizeBuildBreak('connect localhost:3001'),
  );
});

// Empty text never enters the loop and yields the start value; "€" is hashed as one UTF-16 unit,
// not as three UTF-8 bytes.
test.each([
  ['', '811c9dc5'],
  ['abc', '1a47e90b'],
  ['€', 'a93e2c4b'],
])('the key of "%s"', (text, key) => {
  expect(buildBreakGroupKey(text)).toBe(key);
});

test('a break counts as shared when several tasks report it', () => {
  const db = migratedDatabase();
  const runId = insertRun(db, { worktree_path: '/work/tree' });
  let reports = 0;
  const report = (title: string, item: Record<string, unknown> = {}) =>
    insertRow(db, 'review_items', {
      id: `item-${(reports += 1)}`,
      project_id: 1,
      run_id: runId,
      kind: 'finding',
      title,
      payload_json: '{"kind":"finding","category":"build-break"}',
      entity_type: 'task',
      entity_id: 't1',
      ...item,
    });
  // None of these four makes a second task: t1 counts once however often it reports, t2 is no
  // longer pending, and t3's payload has no readable category.
  report('Build break: a.ts(1,2): no Entry');
  report('Build break: a.ts(1,2): no Entry');
  report('Build break: a.ts(1,2): no Entry', { entity_id: 't2', status: 'dismissed' });
  report('Build break: a.ts(1,2): no Entry', { entity_id: 't3', payload_json: 'not JSON' });
  expect(sweepBuildBreaks(db, runId)).toEqual([]);
  // Without worktree path and position this too reads "a.ts: no Entry", so t1 and t4 make 2. The
  // break in b.ts stays at 1 and is dropped.
  report('Build break: /work/tree/a.ts(3,4): no Entry', { entity_id: 't4' });
  report('Build break: b.ts: no Entry', { entity_id: 't5' });
  expect(sweepBuildBreaks(db, runId)).toEqual([
    { normalized: 'a.ts: no Entry', count: 2, sampleTitle: 'Build break: a.ts(1,2): no Entry' },
  ]);
});
