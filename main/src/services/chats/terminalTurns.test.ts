/*
 * Plays a turn's start and its end, told twice, to `followTerminalTurns` and reads the session's
 * stored status after each event. A plain emitter stands in for the facade, since only its `on` is
 * needed.
 */
import { EventEmitter } from 'node:events';
import { expect, test } from 'vitest';
import { projectWithSession } from '../../../../test/builders';
import { panelRegistry } from '../../../../test/builders/panelRegistry';
import { SessionManager } from '../sessionManager';
import type { SubstrateDispatchFacade } from '../substrateDispatchFacade';
import { followTerminalTurns } from './terminalTurns';

test.each([
  ['is busy and rests with its turns', 'interactive', 'chat', ['running', 'completed', 'completed']],
  ['does not care about the runs in it', 'interactive', 'run', ['stopped', 'stopped', 'stopped']],
  ['without a terminal is led by others', 'sdk', 'chat', ['stopped', 'stopped', 'stopped']],
])('a session %s', (_, substrate, runId, expected) => {
  const { db, panelManager, logger } = panelRegistry();
  const { session } = projectWithSession(db.getDb());
  // "stopped" differs from what a start or an end would store, so a row that keeps it was left
  // alone.
  const columns = "status = 'stopped', chat_run_id = 'chat', substrate = ?";
  db.getDb().prepare(`UPDATE sessions SET ${columns} WHERE id = ?`).run(substrate, session.id);
  const facade = new EventEmitter() as unknown as SubstrateDispatchFacade;
  followTerminalTurns(facade, new SessionManager(db, { panelManager, logger }));

  const turn = { panelId: 'panel', sessionId: session.id, runId };
  const statuses = (['turn-start', 'turn-end', 'turn-end'] as const).map((name) => {
    // Listeners run within `emit`, so the status can be read right after it. The second end finds
    // "completed" instead of "running" and changes nothing.
    facade.emit(name, turn);
    return db.getSession(session.id)?.status;
  });
  expect(statuses).toEqual(expected);
});
