/*
 * Checks how the turns of a lane become one state and one line each, and how the list of
 * acceptance criteria is cut out of a task's Markdown.
 */
import { expect, test } from 'vitest';
import type { RunTurn } from '../../../main/src/orchestrator/runs/runTurns';
import { acceptanceOf, laneTurns } from './laneInWords';

/**
 * The order counts: a turn is sent back when the next one belongs to an earlier step.
 */
const chain = [
  { id: 'implement', agent: 'implement' },
  { id: 'code-review', agent: 'code-review' },
];
const turn = (stepId: string, text: string): RunTurn => ({
  stepId,
  provider: 'claude',
  startedAt: '2026-01-01 10:00:00',
  endedAt: '2026-01-01 10:01:00',
  text,
});

test('a lane tells in a line each what was done, and what a reviewer wanted mended', () => {
  const turns = [
    turn('implement', '## Done\n\nAll of it.'),
    turn('code-review', '## Blocking\n\n- `a.ts:1`: too short\n- b\n\nREVIEW: BLOCKING'),
    turn('implement', 'Made it **longer**.'),
    turn('code-review', 'REVIEW: CLEAN'),
  ];
  // The first review (place 1) is followed by `implement` (place 0), hence `sentBack` with its
  // first bullet. The last holds only a verdict, which is cut away.
  expect(laneTurns(turns, 'integrated', chain).map(({ state, saying }) => [state, saying])).toEqual([
    ['done', 'Done'],
    ['sentBack', 'a.ts:1: too short'],
    ['done', 'Made it longer.'],
    ['done', ''],
  ]);
});

test.each([
  ['Acceptance criteria:\n- a\n- b\n\nFiles: c', '- a\n- b'],
  ['Text\n\n### Done when\n\n1. a\n2. b', '1. a\n2. b'],
  ['- a\n- b', undefined],
  [null, undefined],
])('when a task is done: %j', (body, list) => {
  expect(acceptanceOf(body)).toBe(list);
});
