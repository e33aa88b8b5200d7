/*
 * Checks which label a sent message gets and whether it may be sent again, one row for each case.
 * The rows vary the message's connection and how far it got, and set it against an agent in the
 * middle of a switch or a disconnected one.
 */
import { expect, test } from 'vitest';
import type { PersistentAgentView, ThreadMessage } from '../../../shared/types/persistentAgents';
import { sentStandingOf } from './standing';

/**
 * Messages over 'present' or 'next' find their connection here; 'earlier' matches neither and so
 * counts as revoked.
 */
const agent = {
  connection: { id: 'present', state: 'verified' },
  pendingSwitch: { connection: { id: 'next', state: 'pending' } },
} as PersistentAgentView;
const disconnected = {
  connection: { id: 'present', state: 'revoked' },
  pendingSwitch: null,
} as PersistentAgentView;
const message = (given: Partial<ThreadMessage>) =>
  ({
    ...{ connectionId: 'present', sendState: 'on_bridge', sendAttempts: 1 },
    ...{ nextAttemptAt: null, pickedUpAt: null, remoteAck: null, ...given },
  }) as ThreadMessage;

test.each([
  ['waits for the agent', message({}), agent, 'On the bridge', false],
  ['went to the new connection', message({ connectionId: 'next' }), agent, 'On the bridge', false],
  [
    'was left on an earlier connection',
    message({ connectionId: 'earlier' }),
    agent,
    'Perhaps not read',
    true,
  ],
  [
    'was on its way at the disconnect',
    message({ sendState: 'ambiguous' }),
    disconnected,
    'Perhaps not read',
    true,
  ],
  ['was read before the disconnect', message({ pickedUpAt: '2027' }), disconnected, 'Picked up', false],
  [
    'waits for the next connection',
    message({ sendState: 'queued' }),
    disconnected,
    'Waiting · agent disconnected',
    false,
  ],
  ['could not be sent', message({ sendState: 'failed' }), agent, 'Not sent', true],
])('a message that %s', (_, sent, to, label, canSendAgain) => {
  // Compares these two fields only, so a row says nothing about the tone or the time.
  expect(sentStandingOf(sent, to, 0)).toMatchObject({ label, canSendAgain });
});
