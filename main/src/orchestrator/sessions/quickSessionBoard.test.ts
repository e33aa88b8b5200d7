/*
 * Checks how a session's state is derived, and what the board lists from a migrated database. The
 * board test sets the columns of four sessions by hand, so that order, project filter, archive
 * flag and unread mark each have a row that depends on them. It then stores one summary several
 * times to follow a question through its dismissal.
 */
import { expect, test } from 'vitest';
import type { SessionStatus } from '../../../../shared/workflows/sessionStateMachine';
import { migratedDatabase, projectWithSession } from '../../../../test/builders';
import { dismissSessionAsk, upsertSessionSummary } from '../../database/repositories/sessionSummaries';
import { deriveQuickSessionState, listQuickSessions } from './quickSessionBoard';

// A waiting run outweighs the status, even a completed one. The empty id is in the blocked set on
// purpose: a session with an empty run id must still not count as blocked.
test.each<[status: SessionStatus, chatRunId: string | null, state: string]>([
  ['running', 'asking', 'blocked'],
  ['completed', 'asking', 'blocked'],
  ['pending', 'busy', 'running'],
  ['running', null, 'running'],
  ['stopped', 'quiet', 'idle'],
  ['failed', '', 'idle'],
])('a session that is %s on the run "%s" shows as %s', (status, chatRunId, state) => {
  expect(deriveQuickSessionState({ status, chatRunId }, new Set(['asking', '']))).toBe(state);
});

test('the board shows quick sessions, the longest quiet first, each with its open question', () => {
  const db = migratedDatabase();
  const { project, session: early, addSession } = projectWithSession(db);
  const late = addSession({ name: 'Late' });
  const away = addSession();
  const elsewhere = projectWithSession(db).session;
  const write = (id: string, columns: string) =>
    db.prepare(`UPDATE sessions SET is_quick = 1, ${columns} WHERE id = ?`).run(id);
  write(early.id, "status = 'completed', updated_at = '2026-07-16 09:00:00'");
  // Viewed at 11:00, after its last change at 10:00, so it is read. The early one was never viewed
  // and counts as unread because it completed.
  write(
    late.id,
    "status = 'stopped', updated_at = '2026-07-16 10:00:00', last_viewed_at = '2026-07-16 11:00:00'",
  );
  write(away.id, 'archived = 1');
  write(elsewhere.id, "updated_at = '2026-07-16 08:00:00'");

  const summarize = (waitingOn: string) =>
    upsertSessionSummary(db, {
      sessionId: late.id,
      summary: 'Fixed',
      lastTurnId: 1,
      costUsdDelta: 0,
      state: 'needs_input',
      waitingOn,
    });
  const board = () => listQuickSessions(db, new Set(), project.id);
  summarize('Merge it?');
  expect(board()).toMatchObject([
    { id: early.id, unviewed: true, idleSince: '2026-07-16T09:00:00Z', summary: null, waitingOn: null },
    { id: late.id, unviewed: false, summary: 'Fixed', summaryState: 'needs_input', waitingOn: 'Merge it?' },
  ]);
  // Without a project the session from the other one joins in, and its 08:00 puts it first. The
  // archived one stays out.
  expect(listQuickSessions(db, new Set()).map(({ id }) => id)).toEqual([elsewhere.id, early.id, late.id]);

  dismissSessionAsk(db, late.id);
  // The same question with spaces around it stays dismissed; only other words bring it back.
  summarize(' Merge it? ');
  expect(board()[1]).toMatchObject({ summaryState: null, waitingOn: null });
  summarize('Merge it now?');
  expect(board()[1]).toMatchObject({ summaryState: 'needs_input', waitingOn: 'Merge it now?' });
});
