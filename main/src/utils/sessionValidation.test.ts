/*
 * Tests the validator against two small fake lookups, then the logging and the answer made from
 * its results. The table's results are worked out while the file loads, before any test runs; each
 * row only compares one of them. Later tests look at the recorded calls, so these are cleared
 * after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import {
  createValidationError,
  logValidationFailure,
  SessionValidator,
  type ValidationResult,
} from './sessionValidation';

/**
 * Panel p1 belongs to the live session s1. Panel p2 belongs to s2, which `getSession` does not
 * know, so p2 passes as a panel but not as one of s1.
 */
const getPanel = vi.fn((id: string) => ({ p1: { sessionId: 's1' }, p2: { sessionId: 's2' } })[id]);
/**
 * The flag is a number here, 0 or 1, and any other id gives undefined, which stands for a lost
 * session.
 */
const getSession = vi.fn((id: string) => ({ s1: { archived: 0 }, old: { archived: 1 } })[id]);
const validator = new SessionValidator({ getSession, getPanel });

afterEach(() => vi.clearAllMocks());

// A row holds its title, the finished result and the expected error, where undefined means that
// the check passes.
test.each<[string, ValidationResult, string | undefined]>([
  ['a session', validator.validateSessionExists('s1'), undefined],
  ['no id', validator.validateSessionExists(''), 'Session ID is required'],
  ['a lost session', validator.validateSessionExists('s9'), 'Session s9 not found'],
  ['an archived one', validator.validateSessionExists('old'), 'Session old is archived'],
  ['an active one', validator.validateSessionIsActive('s1'), undefined],
  ['a panel', validator.validatePanelExists('p2'), undefined],
  ['no panel id', validator.validatePanelExists(undefined), 'Panel ID is required'],
  ['a lost panel', validator.validatePanelExists('p9'), 'Panel p9 not found'],
  ['an owned panel', validator.validatePanelSessionOwnership('p1', 's1'), undefined],
  [
    'a foreign panel',
    validator.validatePanelSessionOwnership('p2', 's1'),
    'Panel p2 belongs to session s2, not s1',
  ],
  ['ownership by nobody', validator.validatePanelSessionOwnership('p1', null), 'Session ID is required'],
  ['no event', validator.validateEventContext(undefined, 's1'), 'Event data is required'],
  ['an event', validator.validateEventContext({ sessionId: 's1' }), undefined],
  ['an event of nobody', validator.validateEventContext({}, 's1'), 'Event must contain sessionId'],
  [
    'an event of another session',
    validator.validateEventContext({ sessionId: 'sX' }, 's1'),
    'Event sessionId sX does not match expected s1',
  ],
  ['a panel event', validator.validatePanelEventContext({ panelId: 'p1' }, 'p1', 's1'), undefined],
  ['one of any session', validator.validatePanelEventContext({ panelId: 'p2' }, 'p2'), undefined],
  [
    'one without its panel',
    validator.validatePanelEventContext({ sessionId: 's1' }, 'p1'),
    'Event must contain panelId when panel context is expected',
  ],
  [
    'one of another panel',
    validator.validatePanelEventContext({ panelId: 'p2' }, 'p1', 's1'),
    'Event panelId p2 does not match expected p1',
  ],
  ['a session event', validator.validatePanelEventContext({ sessionId: 's1' }, null, 's1'), undefined],
  ['one that nobody expects', validator.validatePanelEventContext({ panelId: 'p9' }), 'Panel p9 not found'],
  [
    'an event without a name',
    validator.validatePanelEventContext({}),
    'Event must contain either panelId or sessionId',
  ],
])('%s: %j', (_, { valid, error }, expected) => {
  // Only validity and message are compared; the ids in a result are left to the tests below.
  expect({ valid, error }).toEqual({ valid: expected === undefined, error: expected });
});

test('nothing is looked up that an earlier check has settled', () => {
  // An empty id is refused before the lookup is asked.
  validator.validateSessionExists('');
  expect(getSession).not.toHaveBeenCalled();
  // The session is checked before the panel, so a lost session ends the check. The panel id is
  // still added to the result, for the log.
  expect(validator.validatePanelSessionOwnership('p1', 's9')).toEqual({
    valid: false,
    error: 'Session s9 not found',
    sessionId: 's9',
    panelId: 'p1',
  });
  expect(getPanel).not.toHaveBeenCalled();
});

test('an agent that speaks while its session is archived is no error', () => {
  // The spies also silence the console, so the expected failures do not clutter the test output.
  const log = vi.spyOn(console, 'log').mockImplementation(() => {});
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  logValidationFailure('output', validator.validateSessionExists('s1'));
  expect(log).not.toHaveBeenCalled();
  // The archived session carries `expected`, which sends it to `console.log` as skipped instead of
  // to `console.error` as failed.
  logValidationFailure('output', validator.validateSessionExists('old'));
  // The logged object also has a `panelId` of undefined, which this matcher treats like a missing
  // one.
  expect(log).toHaveBeenCalledWith('[Validation] output skipped:', {
    error: 'Session old is archived',
    sessionId: 'old',
  });
  expect(error).not.toHaveBeenCalled();
  logValidationFailure('output', validator.validatePanelExists('p9'));
  expect(error).toHaveBeenCalledExactlyOnceWith('[Validation] output failed:', {
    error: 'Panel p9 not found',
    panelId: 'p9',
  });
  // A failed result without a message still gives the caller a text.
  expect(createValidationError({ valid: false })).toEqual({ success: false, error: 'Validation failed' });
});
