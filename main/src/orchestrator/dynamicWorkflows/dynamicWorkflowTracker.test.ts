/*
 * Drives the tracker from outside: events go in through a router, files are written where Claude
 * Code would keep them, and the outcome is read from the tracker's list, its change events and the
 * review items in the database. A shared builder sets up one session with a run and offers
 * shorthands to launch and end workflows by name. Most outcomes arrive a little later, so the
 * tests wait for them with short polling intervals, or move faked intervals forward by hand.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { EventRouter, type PersistedEvent } from '../../../../shared/streamParser';
import type { DynamicWorkflowChangedEvent } from '../../../../shared/types/dynamicWorkflows';
import { encodeCwd } from '../../../../shared/utils/encodeCwd';
import {
  eventually,
  insertRun,
  migratedDatabase,
  projectWithSession,
  recordingLogger,
  temporaryFolder,
} from '../../../../test/builders';
import { ReviewItemRouter } from '../reviewItemRouter';
import { DynamicWorkflowTracker, dynamicWorkflowEvents } from './index';

/**
 * The defaults poll quickly but stall late, so a test meets the idle timeout only if it asks for a
 * short one.
 */
function trackedSession({ idleTimeoutMs = 60_000, pollMs = 10 } = {}) {
  const db = migratedDatabase();
  const logger = recordingLogger();
  const worktreePath = temporaryFolder();
  const { session } = projectWithSession(db, {
    session: { name: 'My Session', worktree_path: worktreePath },
  });
  const runId = insertRun(db);
  db.prepare('UPDATE sessions SET chat_run_id = ?').run(runId);
  ReviewItemRouter.initialize(db);
  const rollups: string[] = [];
  // Stands in for the real rollup and notes just the id that it is called with.
  const rollupUsage = (_: unknown, id: string) => rollups.push(id);
  const tracker = DynamicWorkflowTracker.initialize(db, { logger, rollupUsage, pollMs, idleTimeoutMs });
  const events: DynamicWorkflowChangedEvent[] = [];
  // This emitter belongs to the module and outlives a test, so its listeners are removed at the
  // end; otherwise they would go on collecting the events of later tests.
  dynamicWorkflowEvents.on('event', (event) => events.push(event));
  onTestFinished(() => {
    tracker.dispose();
    dynamicWorkflowEvents.removeAllListeners();
  });

  const router = new EventRouter<PersistedEvent>();
  tracker.attachToRouter(router, { runId, sessionId: session.id });
  // The folder of the session's conversation, built from the encoded worktree path. Launch texts
  // point into it, and tests put records and scripts there.
  const conversation = join(homedir(), '.claude/projects', encodeCwd(worktreePath), session.id);
  // Sends the call before its result, because a result counts as a launch only when its id belongs
  // to a Workflow call seen earlier. The name runs through the ids and paths, so 'one' becomes
  // task-one and wf_one.
  const launch = (name: string) => {
    const id = `call-${name}`;
    const content = `Workflow launched in background. Task ID: task-${name}
Transcript dir: ${conversation}/subagents/workflows/wf_${name}
Script file: ${conversation}/workflows/scripts/${name}-wf_${name}.js
Run ID: wf_${name}`;
    const call = { type: 'tool_use' as const, id, name: 'Workflow', input: {} };
    router.emitForRun(runId, { type: 'assistant', message: { content: [call] } });
    const result = { type: 'tool_result' as const, tool_use_id: id, content };
    router.emitForRun(runId, { type: 'user', message: { content: [result] } });
  };
  // Names the task id that launch gave out, which is how an end finds its workflow.
  const end = (name: string, status = 'completed') => {
    const text = `<task-notification>\n<task-id>task-${name}</task-id>\n<status>${status}</status>\n</task-notification>`;
    router.emitForRun(runId, { type: 'user', message: { content: [{ type: 'text', text }] } });
  };
  const notices = () => db.prepare('SELECT title, status, body FROM review_items').all();
  const statuses = () => tracker.list().map(({ wfRunId, status }) => `${wfRunId} ${status}`);
  const place = { session, runId, router, worktreePath, conversation };
  return { ...place, logger, tracker, rollups, events, launch, end, notices, statuses };
}

test('the notice of a finished workflow goes with its session', async () => {
  const { tracker, session, launch, end, notices } = trackedSession();
  launch('one');
  expect(tracker.list(session.id)).toMatchObject([
    { name: 'one', status: 'running', sessionName: 'My Session' },
  ]);
  // A status that is no end, followed by the same end twice, must still produce exactly one
  // notice.
  end('one', 'in_progress');
  end('one');
  end('one');
  // This test writes no terminal record and no transcripts, hence the placeholder and the count of
  // 0.
  const body = '(no summary in the terminal record)\n0 subagents ran.\nSession: My Session';
  const notice = { title: 'Dynamic workflow finished: one', body };
  await eventually(notices).toEqual([{ ...notice, status: 'pending' }]);
  expect(await tracker.resolveReviewItemsForSession(session.id, 'user')).toBe(1);
  expect(notices()).toEqual([{ ...notice, status: 'resolved' }]);
  // The count covers what was resolved by this call, so a repetition finds nothing left.
  expect(await tracker.resolveReviewItemsForSession(session.id, 'user')).toBe(0);
});

test('an end is told with its record, which is written a moment after the agent speaks of it', async () => {
  // Polls are far enough apart that the 30 ms wait below leaves time to write the record before
  // the next one is due.
  const { tracker, conversation, launch, end, notices } = trackedSession({ pollMs: 200 });
  launch('one');
  end('one');
  await wait(30);
  const records = join(conversation, 'workflows');
  mkdirSync(records, { recursive: true });
  // Carries the task id of the launch, and a summary and a count that appear nowhere else, so
  // finding them shows that the record was read.
  const record = { taskId: 'task-one', status: 'completed', summary: 'All tidy.', agentCount: 2 };
  writeFileSync(join(records, 'wf_one.json'), JSON.stringify(record));
  await eventually(() => tracker.list()).toMatchObject([{ status: 'completed', totals: { agentCount: 2 } }]);
  await eventually(notices).toMatchObject([{ body: expect.stringContaining('All tidy.') }]);
});

test('what is dismissed while it ends is gone for good', async () => {
  const { tracker, events, launch, end, notices } = trackedSession();
  launch('one');
  launch('two');
  end('one');
  // Nothing is awaited since the end was sent, so this dismissal comes while the workflow is still
  // ending.
  expect(tracker.dismiss('wf_one')).toBe(true);
  end('two', 'killed');
  await eventually(() => tracker.list()[0]?.status).toBe('failed');
  // Launching the dismissed one again must not bring it back: the next call counts a single ended
  // workflow, and the list is empty after it.
  launch('one');
  expect(tracker.dismissTerminalForSession(tracker.list()[0]!.sessionId)).toBe(1);
  expect(tracker.list()).toEqual([]);
  const removed = events.filter(({ kind }) => kind === 'removed');
  expect(removed).toEqual(['wf_one', 'wf_two'].map((wfRunId) => ({ kind: 'removed', wfRunId })));
  // The array has to match in length as well, so this also shows that the dismissed workflow left
  // no notice, even late.
  await eventually(notices).toMatchObject([{ title: 'Dynamic workflow finished: two' }]);
});

test('of a session the newest workflows are kept, and all that run', async () => {
  const { launch, end, statuses } = trackedSession();
  const names = ['a', 'b', 'c', 'd', 'e', 'f'];
  names.forEach(launch);
  expect(statuses()).toHaveLength(6);
  // With b ended, it is the one workflow that may be let go; the launch of g then removes it,
  // though a is older and still running.
  end('b', 'killed');
  await eventually(statuses).toContain('wf_b failed');
  launch('g');
  expect(statuses()).toEqual(['a', 'c', 'd', 'e', 'f', 'g'].map((name) => `wf_${name} running`));
});

test('a workflow that has stalled stays failed, whatever is heard of it later', async () => {
  const { tracker, rollups, launch, end, notices } = trackedSession({ idleTimeoutMs: 30 });
  launch('one');
  // No transcript is ever written, so the workflow shows no activity and the short timeout runs
  // out.
  await eventually(notices).toMatchObject([{ title: 'Dynamic workflow stalled: one' }]);
  end('one');
  await eventually(() => rollups).toHaveLength(2); // what its agents have used still counts
  expect(tracker.list()).toMatchObject([{ status: 'failed' }]);
  // The late end adds no second notice to the one about the stall.
  expect(notices()).toHaveLength(1);
});

test('the workflow of an agent in a terminal is found by its script', () => {
  // Faking the intervals alone lets the test trigger the scan itself, while other timers stay
  // real.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const { logger, tracker, conversation, router, runId, worktreePath } = trackedSession();
  // Frees the setup's run first, so that the router is heard for the run attached next and nothing
  // else.
  tracker.detachRun(runId);
  // No session has this id, which is why the name below is empty and the warning is logged. The
  // worktree path is passed along because it cannot come from a session row.
  tracker.attachToRouter(router, { runId: 'flow-run', sessionId: 'flow-run', worktreePath });
  const folder = join(conversation, 'workflows/scripts');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'tidy-wf_1.js'), "export const meta = { name: 'Tidy up' }");
  vi.advanceTimersByTime(1000);
  // No launch text was seen, so the run id comes from the end of the script's file name, the task
  // id repeats it, and the name is taken from the script's meta.
  expect(tracker.list()).toMatchObject([
    { wfRunId: 'wf_1', taskId: 'wf_1', runId: 'flow-run', name: 'Tidy up', sessionName: '' },
  ]);
  expect(logger.lines).toContain(
    'warn: [dynamicWorkflowTracker] session flow-run not found — using sentinel project id',
  );
});

test('a demonstration runs to its end without an agent', () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const { tracker, session, runId } = trackedSession();
  tracker.injectDemoWorkflow({ runId, sessionId: session.id });
  // Asked right after the start, for the run that owns the demonstration and for one that owns
  // nothing.
  expect([tracker.hasRunningForRun(runId), tracker.hasRunningForRun('another')]).toEqual([true, false]);
  // Far more than needed: four steps of 3000 ms are over after 12 seconds.
  vi.advanceTimersByTime(60_000);
  const [state] = tracker.list();
  expect(state).toMatchObject({ status: 'completed', completedAt: expect.any(String) });
  // The final step has to mark all agents as done, not just the workflow as a whole.
  expect(state?.agents.filter(({ status }) => status === 'running')).toEqual([]);
});
