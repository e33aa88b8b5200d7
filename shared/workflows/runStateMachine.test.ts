/*
 * Checks the table of run statuses through the functions that read it: the sources of a status,
 * their form as an SQL list, and the errors for steps outside the table. The expected values are
 * written out by hand, so a change to the table has to be repeated here.
 */
import { expect, test } from 'vitest';
import {
  allowedSourcesFor,
  allowedSourcesSqlIn,
  assertTransitionAllowed,
  assertTransitionAllowedFromAny,
  IllegalTransitionError,
  RUN_STATUSES,
  TERMINAL_RUN_STATUSES_SQL_IN,
} from './runStateMachine';

/**
 * In the order of RUN_STATUSES, because toEqual compares order and the row for canceled uses this
 * list as it stands.
 */
const LIVE = ['queued', 'starting', 'running', 'awaiting_review', 'awaiting_input', 'paused', 'stuck'];

test.each([
  ['queued', []],
  ['starting', ['queued']],
  ['running', ['starting', 'awaiting_review', 'awaiting_input', 'paused', 'stuck']],
  ['paused', ['running', 'awaiting_review']],
  ['completed', ['running', 'awaiting_review', 'stuck']],
  ['failed', ['starting', 'running', 'awaiting_review', 'stuck']],
  ['canceled', LIVE],
] as const)('a run becomes %s from %j', (to, sources) => {
  expect(allowedSourcesFor(to)).toEqual(sources);
});

test('a finished run stays finished', () => {
  // The union of the sources of every status: a terminal status with a way out would turn up in
  // it.
  const sources = new Set(RUN_STATUSES.flatMap(allowedSourcesFor));
  expect([...sources].toSorted()).toEqual(LIVE.toSorted());
});

test('guards in SQL name the sources, and a guard that could never match is refused', () => {
  expect(allowedSourcesSqlIn('completed')).toBe("('running', 'awaiting_review', 'stuck')");
  expect(TERMINAL_RUN_STATUSES_SQL_IN).toBe("('completed', 'failed', 'canceled')");
  // Nothing leads to queued, so its list of sources is empty.
  expect(() => allowedSourcesSqlIn('queued')).toThrow('no workflow_run status');
});

test('an illegal step says which run and which statuses', () => {
  expect(() => assertTransitionAllowed('failed', 'running', 'r1')).toThrow(
    new IllegalTransitionError('failed', 'running', 'r1'),
  );
  const error = new IllegalTransitionError('failed', 'running');
  expect(error.message).toBe('Illegal workflow_run status transition: failed -> running');
  expect(() => assertTransitionAllowedFromAny(['running', 'queued'], 'paused')).toThrow('queued -> paused');
});
