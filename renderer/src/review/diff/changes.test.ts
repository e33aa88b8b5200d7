/*
 * Feeds arrangeChanges one group of untracked files that covers equal file names, a generated
 * file, a very long one and one without counts, then filters the result.
 */
import { expect, test } from 'vitest';
import { allChanges, arrangeChanges, filterChanges } from './changes';

const counts = (additions: number) => ({ additions, deletions: 0 });

test('the list names files apart and sets aside what nobody reads', () => {
  const files = ['src/a/index.ts', 'src/b/index.ts', 'package-lock.json', 'data.csv', 'logo.png'];
  // logo.png is left without counts, so it has no reason to be set aside.
  const fileStats = Object.fromEntries(files.slice(0, 4).map((file) => [file, counts(1)]));
  // One more than the 3,000 changed lines that are still shown unasked.
  fileStats['data.csv'] = counts(3001);
  const { groups } = arrangeChanges({
    diff: '',
    stats: { ...counts(0), filesChanged: 0 },
    changedFiles: [],
    resolvedBase: null,
    worktree: {
      entries: [],
      committedUnavailable: true,
      groups: [{ scope: 'untracked', files, fileStats, ...counts(3004) }],
    },
  });
  expect(allChanges(groups).map(({ name, setAside }) => [name, setAside])).toEqual([
    ['a/index.ts', undefined],
    ['b/index.ts', undefined],
    ['package-lock.json', 'A program wrote it.'],
    ['data.csv', 'It has 3,001 changed lines.'],
    ['logo.png', undefined],
  ]);
  expect(allChanges(filterChanges(groups, 'INDEX b/')).map(({ path }) => path)).toEqual(['src/b/index.ts']);
});
