/*
 * Runs the tracker on a real git repository and a migrated database, and compares the stored rows
 * with what git itself reports. `trackedSession` builds the parts around one session; its `turn`
 * puts some work between the start and the end of an execution, since the tracker reads HEAD at
 * both moments. The cancelling test calls the tracker directly, as it has to step in between them.
 */
import { expect, test } from 'vitest';
import {
  gitProject,
  migratedDatabaseService,
  projectWithSession,
  recordingLogger,
} from '../../../test/builders';
import { ExecutionTracker } from './executionTracker';
import { GitDiffManager } from './gitDiffManager';
import { SessionManager } from './sessionManager';

async function trackedSession() {
  const git = await gitProject();
  const db = migratedDatabaseService();
  const { session } = projectWithSession(db.getDb(), { path: git.path });
  const logger = recordingLogger();
  const sessions = new SessionManager(db, { logger });
  const tracker = new ExecutionTracker(sessions, new GitDiffManager(logger), logger);
  const turn = async (work: () => unknown) => {
    await tracker.startExecution(session.id, git.path, undefined, 'go on');
    await work();
    await tracker.endExecution(session.id);
  };
  const rows = () => db.getExecutionDiffStats(session.id);
  return { git, db, session, tracker, turn, rows };
}

test('turns without a commit report everything since the last one', async () => {
  const { git, turn, rows } = await trackedSession();
  const head = await git.git(['rev-parse', 'HEAD']);
  await turn(() => git.write('a.txt', 'one\n'));
  await turn(() => git.write('b.txt', 'one\ntwo\n'));
  // HEAD stays put, so both turns are compared with the same commit: the second counts the one
  // line of a.txt again and adds the two of b.txt, which makes 3.
  const common = { before_commit_hash: head, after_commit_hash: null };
  expect(rows()).toMatchObject([
    { ...common, execution_sequence: 1, files_changed: ['a.txt'], stats_additions: 1 },
    { ...common, execution_sequence: 2, files_changed: ['a.txt', 'b.txt'], stats_additions: 3 },
  ]);
});

test('a turn that commits is stored with its commit alone', async () => {
  const { git, db, session, turn, rows } = await trackedSession();
  const before = await git.git(['rev-parse', 'HEAD']);
  await turn(async () => {
    git.write('a.txt', 'one\n');
    await git.commit('Add a');
    // Absent from the row: once HEAD has moved, only the range between the two commits is
    // compared, not the working directory.
    git.write('later.txt', 'unfinished\n');
  });
  const after = await git.git(['rev-parse', 'HEAD']);
  expect(rows()).toMatchObject([
    { before_commit_hash: before, after_commit_hash: after, files_changed: ['a.txt'], stats_additions: 1 },
  ]);
  const stored = db.getDb().prepare('SELECT commit_message FROM execution_diffs WHERE session_id = ?');
  expect(stored.get(session.id)).toEqual({ commit_message: 'Add a' });
});

test("the turn that makes a repository's first commit is stored with what it holds", async () => {
  const { git, turn, rows } = await trackedSession();
  // Takes the commit away from the branch but leaves the files, so the turn starts with an empty
  // hash and is compared with the empty tree.
  await git.git(['update-ref', '-d', 'HEAD']);
  await turn(() => git.commit('First'));
  expect(rows()).toMatchObject([
    { before_commit_hash: null, files_changed: ['README.md'], stats_additions: 1 },
  ]);
});

test('a cancelled turn is forgotten, and only a tracked one can be cancelled', async () => {
  const { git, session, tracker, rows } = await trackedSession();
  const cancelled: unknown[] = [];
  tracker.on('execution-cancelled', (turn) => cancelled.push(turn));
  // Nothing is tracked yet, so this emits nothing; the one event expected below comes from the
  // second call.
  tracker.cancelExecution(session.id);
  await tracker.startExecution(session.id, git.path, undefined, 'go on');
  expect(tracker.isTracking(session.id)).toBe(true);
  tracker.cancelExecution(session.id);
  await tracker.endExecution(session.id);
  expect(cancelled).toEqual([{ sessionId: session.id, executionSequence: 1 }]);
  expect([tracker.isTracking(session.id), rows()]).toEqual([false, []]);
});
