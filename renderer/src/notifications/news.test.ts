/*
 * Checks which changes between two snapshots of sessions or of runs count as news: each row gives
 * a status before, a status now and the expected outcome.
 */
import { expect, test } from 'vitest';
import { endedRuns, newsOfSessions } from './news';

const tea = (status: 'running' | 'completed_unviewed' | 'error' | 'stopped') => ({
  id: 't',
  name: 'Tea',
  status,
});

test.each([
  ['finishes', tea('running'), tea('completed_unviewed'), ['notifyOnComplete']],
  ['fails', tea('running'), tea('error'), ['notifyOnStatusChange']],
  ['stays finished', tea('completed_unviewed'), tea('completed_unviewed'), []],
  ['begins a run', tea('stopped'), tea('completed_unviewed'), []],
  ['is looked at', tea('completed_unviewed'), tea('stopped'), []],
  ['is read from the last run of the program', undefined, tea('completed_unviewed'), []],
])('a session that %s', (_, before, now, kinds) => {
  // An undefined `before` becomes an empty list, so the session is seen for the first time and
  // yields nothing.
  expect(newsOfSessions(before ? [before] : [], [now]).map(({ kind }) => kind)).toEqual(kinds);
});

test.each([
  ['rests', 'running', 'awaiting_review', true],
  ['fails', 'running', 'failed', true],
  ['has a question', 'running', 'awaiting_input', false],
  ['has landed', 'awaiting_review', 'completed', false],
] as const)('a run that %s', (_, before, now, isEnd) => {
  // Both snapshots share one id, as endedRuns matches by id. A run that goes from
  // 'awaiting_review' to 'completed' is left out because it was no longer at work before.
  const run = { id: 'r', session_id: 't' };
  expect(endedRuns([{ ...run, status: before }], [{ ...run, status: now }])).toHaveLength(isEnd ? 1 : 0);
});
