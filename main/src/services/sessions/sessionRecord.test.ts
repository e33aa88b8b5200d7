/*
 * Holds down how a stored status, list or time is shown, and how a shown status is stored again.
 * Each row comes from a migrated database, with only the columns in question replaced.
 */
import { expect, test } from 'vitest';
import { migratedDatabase, projectWithSession } from '../../../../test/builders';
import type { DbSession } from '../../database';
import { convertDbSessionToSession, mapSessionStatusToDbStatus } from './sessionRecord';

/**
 * One second before REST, the smallest step that this format can tell apart.
 */
const BEFORE = '2026-03-01 09:59:59';
const REST = '2026-03-01 10:00:00';

test.each([
  ['pending', null, 'initializing'],
  ['running', BEFORE, 'running'],
  ['completed', null, 'completed_unviewed'],
  ['completed', BEFORE, 'completed_unviewed'],
  ['completed', REST, 'stopped'],
  ['stopped', null, 'stopped'],
  ['stopped', BEFORE, 'completed_unviewed'],
  ['stopped', REST, 'stopped'],
  ['failed', BEFORE, 'error'],
  ['archived', BEFORE, 'stopped'],
])('a session stored as "%s" and last seen at %s shows "%s"', (status, lastViewedAt, shown) => {
  // The row always changed at REST, so BEFORE means seen too early, and REST itself already counts
  // as seen.
  const row = storedSession({ status: status as never, last_viewed_at: lastViewedAt, updated_at: REST });
  expect(convertDbSessionToSession(row).status).toBe(shown);
});

// "constructor" stands for names that every object inherits: a plain lookup would find a function
// there.
test.each([
  ['initializing', 'pending'],
  ['ready', 'running'],
  ['waiting', 'running'],
  ['completed_unviewed', 'stopped'],
  ['error', 'failed'],
  ['constructor', 'stopped'],
])('"%s" is stored as "%s"', (shown, stored) => {
  expect(mapSessionStatusToDbStatus(shown)).toBe(stored);
});

// Text that is no list reads as undefined, while an empty list stays a list. The 3 is dropped
// without spoiling its neighbours.
test.each([
  [null, undefined],
  ['not json', undefined],
  ['{}', undefined],
  ['[]', []],
  ['["a", 3, "b"]', ['a', 'b']],
])('the list %s reads as %j', (json, list) => {
  expect(convertDbSessionToSession(storedSession({ enabled_plugins_json: json })).enabledPlugins).toEqual(
    list,
  );
});

// The rest is the earlier of the two times here, so picking the later one would fail.
test('a stored time is read as UTC, and a rest outranks the last change', () => {
  const resting = convertDbSessionToSession(storedSession({ idle_since: BEFORE, updated_at: REST }));
  expect(resting.lastActivity).toBe('2026-03-01T09:59:59.000Z');
  const busy = convertDbSessionToSession(storedSession({ idle_since: null, updated_at: REST }));
  expect(busy.lastActivity).toBe('2026-03-01T10:00:00.000Z');
});

function storedSession(given: Partial<DbSession>): DbSession {
  return { ...projectWithSession(migratedDatabase()).session, ...given };
}
