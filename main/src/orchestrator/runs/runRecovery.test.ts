/*
 * Drives start-up recovery against a fresh backlog database in each case and checks what becomes
 * of runs that no queue holds. The tests insert run rows, call the recovery functions with a queue
 * registry, and read the rows back. Agent-led runs are resumed, given up or left alone, while
 * walks come back with the steps they have completed. The last test covers the backfills, which
 * fill in outcomes that are still empty.
 */
import { expect, test } from 'vitest';
import { flattenStepIds } from '../../../../shared/types/workflows';
import { WORKFLOW_DEFINITIONS } from '../../../../shared/workflows/builtInDefinitions';
import { insertRow, insertRun, temporaryFolder } from '../../../../test/builders';
import { backlog } from '../../../../test/builders/backlog';
import { RunQueueRegistry } from '../runQueueRegistry';
import {
  backfillInterruptedOutcomes,
  backfillTerminalOutcomes,
  listParkedProgrammaticRuns,
  recoverActiveStateOrphans,
} from './runRecovery';
import { StepResultStore } from './stepResultStore';

type Database = ReturnType<typeof backlog>['db'];
/**
 * Gives status, error message and outcome in that order, which the expected arrays must follow.
 */
const standsAt = (db: Database, id: string) => {
  const { status, error_message, outcome } = db
    .prepare('SELECT * FROM workflow_runs WHERE id = ?')
    .get(id) as Record<string, unknown>;
  return [status, error_message, outcome];
};

const GIVEN_UP = ['failed', 'app_restart', 'interrupted'];
/**
 * The folder has to exist, because recovery looks for it on disk before it resumes a run. Each row
 * below spoils this good case.
 */
const resumable = () => ({ worktree_path: temporaryFolder(), claude_session_id: 'conversation' });

// The last value of a row is the number of runs handed back for resuming. It tells a resumed run
// from one that merely kept an active status.
test.each([
  ['goes on with its conversation', {}, ['starting', null, null], 1],
  ['is given up when its worktree is gone', { worktree_path: '/gone' }, GIVEN_UP, 0],
  ['is given up without a conversation', { claude_session_id: null }, GIVEN_UP, 0],
  ['is given up after a month', { updated_at: '2020-01-01 00:00:00' }, GIVEN_UP, 0],
  [
    'is given up in a terminal',
    { substrate: 'interactive', agent_runtime: 'claude-interactive' },
    GIVEN_UP,
    0,
  ],
  ['waits for its next message as a chat', { workflow: '__quick__' }, GIVEN_UP, 0],
  [
    'is left alone as a chat in an experiment',
    { workflow: '__quick__', experiment_id: 'e' },
    ['running', null, null],
    0,
  ],
])('a run that was cut off %s', (_, columns, expected, resumed) => {
  const { db } = backlog();
  const id = insertRun(db, { ...resumable(), ...columns });
  // An empty registry holds no queue, so the inserted run counts as an orphan.
  const { orchestratedToResume } = recoverActiveStateOrphans(db, new RunQueueRegistry());
  expect([standsAt(db, id), orchestratedToResume.length]).toEqual([expected, resumed]);
});

test('a run that this process drives is left alone, and nobody waits for what a lost one asked', () => {
  const { db } = backlog();
  const runQueues = new RunQueueRegistry();
  const [live, lost] = [insertRun(db), insertRun(db, { status: 'starting' })];
  // Having a queue is what marks a run as driven here. Without this line the live run would be
  // given up too, and runningRecovered would be 1.
  runQueues.getOrCreate(live);
  insertRow(db, 'approvals', {
    id: 'a',
    run_id: lost,
    tool_name: 'Bash',
    tool_use_id: 't',
    tool_input_json: '{}',
    status: 'pending',
  });
  expect(recoverActiveStateOrphans(db, runQueues)).toMatchObject({
    runningRecovered: 0,
    startingRecovered: 1,
    approvalsCanceled: 1,
  });
  expect(db.prepare('SELECT status, decided_by FROM approvals').get()).toEqual({
    status: 'timed_out',
    decided_by: 'system',
  });
  expect(standsAt(db, live)[0]).toBe('running');
});

test('a walk goes on where it stood, also at a gate, unless it had ended', () => {
  const { db } = backlog();
  const results = new StepResultStore(db);
  const walk = (
    status: 'running' | 'awaiting_input' | 'awaiting_review',
    outcomes: Record<string, string>,
  ) => {
    const columns = { execution_model: 'programmatic', current_step_id: 'architecture' };
    const runId = insertRun(db, { workflow: 'planner', status, ...columns });
    for (const [stepId, outcome] of Object.entries(outcomes)) {
      // The outcomes arrive as plain strings, hence the cast; values other than 'done' are
      // recorded as well.
      results.record({ runId, stepId, outcome: outcome as 'done', attempts: 1 });
    }
    return runId;
  };
  // Done and skipped steps count as completed but a failed one does not, so epics is missing from
  // the list expected below.
  const working = walk('running', { context: 'done', 'ui-prototype': 'skipped', epics: 'failed' });
  const asking = walk('awaiting_input', { context: 'done' });
  // One rejected step ends a walk, even though later steps have no outcome.
  walk('awaiting_review', { context: 'done', 'approve-idea': 'rejected' });
  const allDone = flattenStepIds(WORKFLOW_DEFINITIONS.planner).map((stepId) => [stepId, 'done']);
  // Here each step has an outcome, so nothing is left to wait for.
  walk('awaiting_review', Object.fromEntries(allDone));

  const runQueues = new RunQueueRegistry();
  expect(recoverActiveStateOrphans(db, runQueues).programmaticToResume).toEqual([
    { id: working, currentStepId: 'architecture', completedStepIds: ['context', 'ui-prototype'] },
  ]);
  // This has to follow the recovery above: listing moves the asking run to 'running', and recovery
  // would then pick it up as a run at work.
  expect(listParkedProgrammaticRuns(db, runQueues).map(({ id }) => id)).toEqual([asking]);
  expect(standsAt(db, asking)[0]).toBe('running');
});

test('what runs came to is written down once, in either order', () => {
  // Both orders must agree because the two failed cases exclude each other by error message.
  // Neither touches an outcome that is already set, so 'merged' stays.
  for (const fill of [
    [backfillTerminalOutcomes, backfillInterruptedOutcomes],
    [backfillInterruptedOutcomes, backfillTerminalOutcomes],
  ]) {
    const { db } = backlog();
    const failed = insertRun(db, { status: 'failed' });
    const cutOff = insertRun(db, { status: 'failed', error_message: 'app_restart' });
    const canceled = insertRun(db, { status: 'canceled' });
    const merged = insertRun(db, { status: 'failed', outcome: 'merged' });
    for (const one of fill) one(db);
    expect([failed, cutOff, canceled, merged].map((id) => standsAt(db, id)[2])).toEqual([
      'failed',
      'interrupted',
      'canceled',
      'merged',
    ]);
  }
});
