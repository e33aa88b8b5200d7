/*
 * Feeds short lists of turns to `aggregateExecutionDiffTotals` and compares the summed counts with
 * the expected totals. A case names just the starting commit and the three counts of each turn;
 * the test body makes full database rows of them.
 */
import { expect, test } from 'vitest';
import { aggregateExecutionDiffTotals } from './executionDiffAggregation';

type Turn = [before: string | null, additions: number, deletions: number, files: number];

test.each<[what: string, turns: Turn[], totals: [added: number, deleted: number, files: number]]>([
  ['nothing', [], [0, 0, 0]],
  [
    'turns without a commit',
    [
      ['a', 5, 0, 1],
      ['a', 12, 0, 1],
      ['a', 22, 0, 2],
    ],
    [22, 0, 2],
  ],
  [
    'turns that commit',
    [
      ['a', 5, 1, 1],
      ['b', 7, 2, 1],
      ['c', 3, 0, 1],
    ],
    [15, 3, 3],
  ],
  [
    'both',
    [
      ['a', 4, 0, 1],
      ['b', 6, 1, 1],
      ['c', 2, 0, 1],
      ['c', 9, 1, 2],
      ['c', 15, 3, 3],
    ],
    [25, 4, 5],
  ],
  [
    'turns before the first commit',
    [
      [null, 3, 0, 1],
      [null, 8, 1, 2],
      ['a', 5, 2, 1],
    ],
    [13, 3, 3],
  ],
])('%s', (_, turns, [totalLinesAdded, totalLinesDeleted, totalFilesChanged]) => {
  const rows = turns.map(
    ([before_commit_hash, stats_additions, stats_deletions, stats_files_changed], index) => ({
      execution_sequence: index + 1,
      files_changed: ['shared.ts', `turn-${index}.ts`],
      before_commit_hash,
      after_commit_hash: null,
      stats_additions,
      stats_deletions,
      stats_files_changed,
    }),
  );
  const totals = aggregateExecutionDiffTotals(rows);
  expect(totals).toMatchObject({ totalLinesAdded, totalLinesDeleted, totalFilesChanged });
  // File names are collected from every row, counted or not. Each turn names `shared.ts` and one
  // file of its own, so three turns give four names, while no turns give none.
  expect(totals.filesModified.size).toBe(turns.length && turns.length + 1);
});
