import { expect, test } from 'vitest';
import { isForkPoolWorker, isOrphanedWorker, resolveForkCap } from './testConcurrency';

test.each([
  ['a person sets nothing', [undefined, undefined, 10, 8, 0], undefined],
  ['a person sets a cap', ['3', undefined, 10, 1, 0], 3],
  ['an agent sets a cap', ['7', '1', 10, 10, 0], 7],
  ['five agents share ten cores', [undefined, '1', 10, 5, 0], 2],
  ['orphans keep cores busy', [undefined, '1', 10, 2, 4], 3],
  ['there are more runs than cores', [undefined, '1', 4, 9, 0], 1],
  ['the cap is no number of workers', ['0', '1', 10, 5, 0], 2],
  ['the mark is not ours', [undefined, 'true', 10, 5, 0], undefined],
] as const)('%s', (_, [cap, managed, cores, gates, orphans], workers) => {
  expect(resolveForkCap(cap, managed, cores, gates, orphans)).toBe(workers);
});

test.each([
  ['  node (vitest 17)  ', 1, true],
  ['node (vitest 2)', 4242, false],
  ['node (vitest)', 1, false],
  ['node server.js', 1, false],
])('"%s" below process %i is an orphan: %s', (title, parentPid, isOrphan) => {
  expect(isOrphanedWorker(title, parentPid)).toBe(isOrphan);
});

test('a worker in a thread is no process of its own', () => {
  expect(isForkPoolWorker('node (vitest 7)', true)).toBe(true);
  expect(isForkPoolWorker('node (vitest 7)', false)).toBe(false);
  expect(isForkPoolWorker('node (vitest)', true)).toBe(false);
});
