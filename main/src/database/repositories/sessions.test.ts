/*
 * Checks how sessions are ordered, listed, updated and stopped, with an eye on two times:
 * updated_at, which records activity, and idle_since, which records when a session came to rest.
 * Most of these tests start from oldSession, whose updated_at lies far back, so that a fresh write
 * stands out. What may change a status, and what must not count as activity, is laid out in tables
 * of cases.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { insertRow, migratedDatabaseService, projectWithSession } from '../../../../test/builders';
import type { DatabaseService } from '../database';

/**
 * Written in the form that SQLite gives its own times, so it reads back as the same text and can
 * be compared directly.
 */
const LONG_AGO = '2026-01-01 00:00:00';
const STATUSES = ['pending', 'running', 'stopped', 'completed', 'failed'] as const;

/**
 * Reduces a time to a word, so that no test depends on the clock. Whatever is neither empty nor
 * LONG_AGO counts as 'just now', because the tests store no other fixed time.
 */
function when(time: string | null | undefined): string {
  if (!time) return 'never';
  return time === LONG_AGO ? 'long ago' : 'just now';
}

/** A session that last did something long ago. */
function oldSession(given: { status?: string; idle_since?: string | null } = {}) {
  const database = migratedDatabaseService();
  const { session } = projectWithSession(database.getDb());
  // The id and updated_at come after the given values, so a case cannot override them. The row is
  // written by plain SQL because updateSession would set updated_at to the present.
  const row = { status: 'pending', idle_since: null, ...given, id: session.id, updated_at: LONG_AGO };
  database
    .getDb()
    .prepare(
      'UPDATE sessions SET status = @status, idle_since = @idle_since, updated_at = @updated_at WHERE id = @id',
    )
    .run(row);
  return { database, id: session.id };
}

test('a new session goes below the other sessions and folders of its project', () => {
  const database = migratedDatabaseService();
  const { project, session, addSession } = projectWithSession(database.getDb());
  insertRow(database.getDb(), 'folders', { id: 'f', name: 'f', project_id: project.id, display_order: 5 });
  // Three sessions that must not count for the place of a new one: one inside a folder, one for
  // the main repository and one that gets archived. They are moved to 50, far below the rest, so
  // that counting any of them would show.
  const elsewhere = [
    addSession({ folder_id: 'f' }),
    addSession({ is_main_repo: true }),
    addSession({ id: 'archived' }),
  ];
  database.reorderSessions(elsewhere.map(({ id }) => ({ id, displayOrder: 50 })));
  database.archiveSession('archived');

  expect(session).toMatchObject({
    display_order: 0,
    status: 'pending',
    permission_mode: 'approve',
    agent_provider: 'claude',
    agent_runtime: 'claude-sdk',
    tool_type: 'claude',
    is_quick: 0,
    in_place: 0,
    base_commit: null,
  });
  // The first session stands at 0 and the folder at 5, so the new session gets 5 + 1 = 6. Had one
  // of the three at 50 counted, it would be 51.
  expect(addSession().display_order).toBe(6);
});

test('lists leave out what is archived and what works in the project itself', () => {
  const database = migratedDatabaseService();
  const { project, session, addSession } = projectWithSession(database.getDb());
  const other = projectWithSession(database.getDb());
  const quick = addSession({ in_place: true });
  const main = addSession({ is_main_repo: true });
  const archived = addSession({ id: 'archived' });
  database.archiveSession('archived');
  // The archived session is made quick as well, so that its absence from the quick list can only
  // come from being archived.
  database.getDb().prepare('UPDATE sessions SET is_quick = 1 WHERE id IN (?, ?)').run(quick.id, archived.id);
  const ids = (sessions: { id: string }[]) => sessions.map(({ id }) => id);

  expect(ids(database.getAllSessions(project.id))).toEqual([session.id, quick.id]);
  // Without a project, the list spans both: the first session and the quick one here, and the
  // single session of the other project. Adding the main repository's session and the archived one
  // makes the 5 below.
  expect(database.getAllSessions()).toHaveLength(3);
  expect(ids(database.getQuickSessions(project.id))).toEqual([quick.id]);
  expect(database.getQuickSessions(other.project.id)).toEqual([]);
  expect(database.getMainRepoSession(project.id)).toEqual(main);
  expect(database.getAllSessionsIncludingArchived()).toHaveLength(5);
  expect(ids(database.getSessionWorktreeRefs(other.project.id))).toEqual([other.session.id]);
});

test('the trust of a folder comes from its live session, or else from the newest', () => {
  const database = migratedDatabaseService();
  const { addSession } = projectWithSession(database.getDb());
  // All three share one folder. The live session is neither the first nor the last added, so
  // picking by age alone would give the wrong one.
  for (const id of ['oldest', 'live', 'newest']) addSession({ id, worktree_path: '/shared' });
  database.archiveSession('oldest');
  database.archiveSession('newest');
  expect(database.getSessionByWorktreePath('/shared')?.id).toBe('live');
  database.archiveSession('live');
  expect(database.getSessionByWorktreePath('/shared')?.id).toBe('newest');
});

describe('a change of status', () => {
  test('is possible from every status to every other', () => {
    // Goes through all 25 pairs, those from a status to itself included. The first update of each
    // round only sets the starting point.
    const { database, id } = oldSession();
    for (const from of STATUSES) {
      for (const to of STATUSES) {
        database.updateSession(id, { status: from });
        expect(database.updateSession(id, { status: to })?.status).toBe(to);
      }
    }
  });

  // Each case gives its name, the status and idle_since before, the change, and what idle_since
  // should be afterwards. Going from running or pending to a resting status sets it, moving
  // between resting statuses keeps it, and running clears it.
  test.each([
    ['coming to rest starts the quiet time', 'running', null, { status: 'completed' }, 'just now'],
    ['so does a start that never got to run', 'pending', null, { status: 'stopped' }, 'just now'],
    ['resting on keeps it', 'completed', LONG_AGO, { status: 'stopped' }, 'long ago'],
    ['resting on invents none', 'completed', null, { status: 'completed' }, 'never'],
    ['work ends it', 'failed', LONG_AGO, { status: 'running' }, 'never'],
    ['a new name leaves it alone', 'stopped', LONG_AGO, { name: 'Renamed' }, 'long ago'],
  ] as const)('%s', (_, status, idle_since, changes, expected) => {
    const { database, id } = oldSession({ status, idle_since });
    const updated = database.updateSession(id, changes);
    expect(updated).toMatchObject(changes);
    expect(when(updated?.idle_since)).toBe(expected);
    // Holds in each case, so even a new name counts as activity, though it leaves the quiet time
    // alone.
    expect(when(updated?.updated_at)).toBe('just now');
  });

  test('takes only statuses that may be stored, except in a release', () => {
    const { database, id } = oldSession({ status: 'running' });
    // 'waiting' is not among the statuses that may be stored. The cast gets it past the type
    // check, as a careless caller might, and the new name shows whether the rest of the update is
    // held back too.
    const shownOnly = { status: 'waiting', name: 'Renamed' } as object;
    const message = `Illegal session status transition: running -> waiting (sessionId=${id})`;
    expect(() => database.updateSession(id, shownOnly)).toThrow(message);
    expect(database.getSession(id)).toMatchObject({ status: 'running', updated_at: LONG_AGO });

    // With DEV off, the same update goes through and the message is logged instead of thrown.
    vi.stubEnv('DEV', false);
    const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
    // Registered before the checks, so the environment and the console are restored even when one
    // of them fails.
    onTestFinished(() => {
      vi.unstubAllEnvs();
      logged.mockRestore();
    });
    expect(database.updateSession(id, shownOnly)).toMatchObject({ status: 'waiting', name: 'Renamed' });
    expect(logged).toHaveBeenCalledWith(message);
  });
});

test('an update writes no column that it does not know, and no session that is not there', () => {
  const { database, id } = oldSession();
  const before = database.getSession(id);
  const foreign = { project_id: 7, "name = 'x' --": 1 } as object;
  // Equal to the row from before, its old updated_at included, so nothing at all was written.
  expect(database.updateSession(id, foreign)).toEqual(before);
  expect(database.updateSession(id, { is_favorite: true })).toMatchObject({ is_favorite: 1 });
  expect(database.updateSession('nobody', { status: 'running' })).toBeUndefined();
});

test('what a crash left busy has been quiet since it last did something', () => {
  const { database, id } = oldSession({ status: 'running' });
  // Archived sessions must be found as well, since one may have been running when the crash came.
  database.archiveSession(id);
  const { session: resting } = projectWithSession(database.getDb());
  database.updateSession(resting.id, { status: 'completed' });

  const busy = database.getActiveSessions().map((session) => session.id);
  expect(busy).toEqual([id]);
  database.markSessionsAsStopped(busy);
  const stopped = database.getSession(id);
  // The quiet time is taken from the old updated_at, not from the moment of the cleanup, although
  // updated_at itself moves to the present.
  expect(stopped).toMatchObject({ status: 'stopped', idle_since: LONG_AGO });
  expect(when(stopped?.updated_at)).toBe('just now');
  expect(database.getSession(resting.id)?.status).toBe('completed');
});

// Each case names something that happens around a session and does it. None of them may move
// updated_at, which would make the session look as if it had been worked in.
test.each<[string, (database: DatabaseService, id: string) => unknown]>([
  ['looking at it', (database, id) => database.markSessionAsViewed(id)],
  ['moving it', (database, id) => database.reorderSessions([{ id, displayOrder: 3 }])],
  [
    'opening a panel',
    (database, id) => {
      database.createPanelAndSetActive({ id: 'p', sessionId: id, type: 'claude', title: 'Chat' });
    },
  ],
  ['what its agent prints', (database, id) => database.addSessionOutput(id, 'stdout', 'hello')],
  ['what is said in it', (database, id) => database.addConversationMessage(id, 'user', 'Hello')],
  [
    'a summary',
    (database, id) => {
      database.persistSessionSummaryResult({
        sessionId: id,
        summary: 'Greeted.',
        lastTurnId: 1,
        costUsdDelta: 0,
        entries: [],
      });
    },
  ],
])('%s is no activity of a session', (_, act) => {
  const { database, id } = oldSession();
  act(database, id);
  expect(database.getSession(id)?.updated_at).toBe(LONG_AGO);
});
