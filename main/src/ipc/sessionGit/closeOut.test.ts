/*
 * Plays a sprint session through to its end and checks what the board, the runs and the sprint's
 * batch say afterwards. Every test starts from `sprintSession`, which leaves one committed feature
 * on a session branch that has not landed. The tests differ in how the work reaches main and in
 * who settles it: `markComplete`, `finishCutOffWork` at a start, or the backfill. Outcomes are
 * read straight from the database, apart from what the operations answer.
 */
import { expect, test, vi } from 'vitest';
import { eventually, insertRow, insertRun } from '../../../../test/builders';
import { workspace } from '../../../../test/builders/workspace';
import { SprintLaneStore } from '../../orchestrator/sprintLaneStore';
import { TaskChangeRouter } from '../../orchestrator/taskChangeRouter';
import { GitStatusManager } from '../../services/gitStatusManager';
import { PanelEventBus } from '../../services/panelEventBus';
import {
  backfillLandedSprintCloseOuts,
  createGitOps,
  finishCutOffWork,
  LANDED_CLOSE_OUT_BACKFILL_CUTOFF,
} from '../git';

/** A session whose sprint has finished two tasks and failed at the third. */
async function sprintSession() {
  const shop = await workspace();
  const { databaseService, sessionManager, logger, project, repository } = shop;
  const db = databaseService.getDb();
  // Both singletons must stand before anything is settled, since the close-out fetches them with
  // `getInstance`.
  const backlog = TaskChangeRouter.initialize(db, { logger });
  const lanes = SprintLaneStore.initialize(db, { logger });
  const session = await shop.addSession('sprint');
  const add = async () =>
    (await backlog.applyChange(project.id, { actor: 'user', entityType: 'task', title: 'A task' })).taskId;
  const tasks = [await add(), await add(), await add()] as const;
  const { batchId } = lanes.createForRun(project.id, 'sdk', tasks);
  const runId = insertRun(db, { session_id: session.id, batch_id: batchId, status: 'awaiting_review' });
  for (const taskId of tasks) {
    // Captured before the recompute, which puts the task in development: a failed task goes back
    // to position 6 later, not to where the sprint had it.
    await backlog.captureEntryStageIfUnset(taskId, runId);
    await backlog.recomputeTaskExecutionStage(taskId);
    const status = taskId === tasks[2] ? 'failed' : 'integrated';
    lanes.updateLane({ runId, batchId, taskId, status });
  }
  repository.write('feature.txt', 'done', session.worktreePath);
  await repository.commit('Feature', session.worktreePath);

  const deps = {
    ...shop,
    gitStatusManager: new GitStatusManager({ sessionManager, logger }),
    panelEventBus: new PanelEventBus(logger),
    endLiveSession: async () => {},
    dispatchFacade: { hasTurnInFlightForSession: () => false },
    mainBranchTimeoutMs: 30_000,
  };
  const ops = createGitOps(deps);
  const one = (sql: string, id: string) => db.prepare(sql).pluck().get(id);
  return {
    ...shop,
    db,
    deps,
    sessionId: session.id,
    tasks,
    runId,
    markComplete: () => ops.markComplete({ sessionId: session.id }),
    land: () => repository.git(['merge', '--quiet', '--ff-only', 'sprint']),
    positions: () =>
      tasks.map((id) =>
        one(
          'SELECT position FROM board_stages JOIN tasks ON stage_id = board_stages.id WHERE tasks.id = ?',
          id,
        ),
      ),
    run: () => db.prepare('SELECT outcome, merge_sha FROM workflow_runs WHERE id = ?').get(runId),
    batch: () => one('SELECT status FROM sprint_batches WHERE id = ?', batchId),
  };
}

const DONE = 9;
const READY = 6;
const IN_DEVELOPMENT = 7;

test('a sprint that is not on main leaves its tasks open', async () => {
  const { markComplete, positions, run, batch } = await sprintSession();
  expect(await markComplete()).toEqual({ success: true, data: { stamped: 1, laneTasksLeftOpen: 2 } });
  expect(positions()).toEqual([IN_DEVELOPMENT, IN_DEVELOPMENT, IN_DEVELOPMENT]);
  expect(run()).toEqual({ outcome: 'completed', merge_sha: null });
  expect(batch()).toBe('running');
  // The run has its outcome by now, so a second call finds nothing to stamp.
  expect(await markComplete()).toMatchObject({ data: { stamped: 0 } });
});

test('a sprint that somebody has merged by hand is settled', async () => {
  const { markComplete, land, positions, run, batch, repository } = await sprintSession();
  await land();
  // The failed task moves too, back to position 6, but only integrated ones are counted: 2 and not
  // 3.
  expect(await markComplete()).toEqual({ success: true, data: { stamped: 1, tasksMovedToDone: 2 } });
  expect(positions()).toEqual([DONE, DONE, READY]);
  expect(run()).toEqual({ outcome: 'merged', merge_sha: await repository.git(['rev-parse', 'HEAD']) });
  expect(batch()).toBe('completed');
});

test('a start settles a landing after which the program ended at once, and repeats what fails', async () => {
  const { db, deps, sessionId, positions, run, repository } = await sprintSession();
  // Never resolves, so this landing stops after it has been noted and before a run or task is
  // settled, as if the process had ended there.
  const endHostedRuns = vi.fn(() => new Promise<boolean>(() => {}));
  const cutOff = createGitOps({ ...deps, endHostedRuns });
  void cutOff.squashAndRebaseToMain({ sessionId, commitMessage: 'Feature' });
  await eventually(() => endHostedRuns.mock.calls.length).toBe(1);
  expect(run()).toMatchObject({ outcome: null });
  // The refusal must leave the row of the first landing in place: a landing that fails drops only
  // a row that it has written itself.
  expect(await createGitOps(deps).rebaseToMain({ sessionId })).toMatchObject({ reason: 'nothing_to_land' });
  // With both columns empty, the start has no note to rely on and must find out from the branch
  // whether the work is on main.
  db.exec('UPDATE landings_under_way SET landed_at = NULL, merge_sha = NULL'); // it ended a moment earlier
  const landed = await repository.git(['rev-parse', 'main']);
  repository.write('later.txt', 'by somebody else');
  await repository.commit('Later');
  // Main holds the feature and then the later commit, so `main~2` is from before the landing. The
  // checkout thus lacks the work, and the target kept in the row has to lead to it.
  await repository.git(['checkout', '--quiet', '-b', 'hotfix', 'main~2']);

  // The first start fails twice over, at ending the runs and at moving the first task; either
  // would be enough to keep the row for the next one.
  const ended = vi.fn(async () => true).mockResolvedValueOnce(false);
  const moving = vi.spyOn(TaskChangeRouter.getInstance(), 'applyChange');
  moving.mockRejectedValueOnce(new Error('database is locked'));
  const start = () => finishCutOffWork({ ...deps, endHostedRuns: ended });
  await start();
  // Begun after the landing, so the second start, which settles only up to `landedAt`, must pass
  // this run over.
  const columns = {
    session_id: sessionId,
    status: 'awaiting_review',
    created_at: '2100-01-01 00:00:00',
  } as const;
  const next = insertRun(db, columns);
  const { worktree_path: worktreePath } = deps.databaseService.getSession(sessionId)!;
  repository.write('next.txt', 'begun', worktreePath);
  await repository.commit('Next', worktreePath);
  await start();
  await start();
  expect(run()).toEqual({ outcome: 'merged', merge_sha: landed });
  expect(db.prepare('SELECT outcome FROM workflow_runs WHERE id = ?').pluck().get(next)).toBeNull();
  expect(positions()).toEqual([DONE, DONE, READY]);
  // The second start succeeds and removes the row, so the third has nothing to end.
  expect(ended).toHaveBeenCalledTimes(2);
});

test('a start settles what has landed, also where it cannot end something else', async () => {
  const { db, deps, sessionId, land, run, repository, addSession } = await sprintSession();
  await land();
  await repository.git(['branch', '--move', 'main', 'master']);
  const { id: halfDone, worktreePath } = await addSession('half-done');
  repository.write('half.txt', 'done', worktreePath);
  await repository.commit('Half', worktreePath);
  for (const id of [halfDone, sessionId]) insertRow(db, 'landings_under_way', { session_id: id });
  db.prepare("UPDATE sessions SET chat_run_id = 'just opened'").run();
  // Only the half-done session waits for this clean-up. The landed one is settled before it is
  // awaited, and the other keeps its row for the next start.
  vi.spyOn(deps.worktreeManager, 'finishCutOffWork').mockRejectedValue(new Error('files are in the way'));
  const endLiveSession = vi.fn();
  await finishCutOffWork({ ...deps, endLiveSession });
  expect(run()).toMatchObject({ outcome: 'merged' });
  expect(db.prepare('SELECT session_id FROM landings_under_way').pluck().all()).toEqual([halfDone]);
  expect(endLiveSession).not.toHaveBeenCalled();
});

test('a start settles sprints that had landed before anybody looked', async () => {
  const sprint = await sprintSession();
  const { db, land, positions, run } = sprint;
  const completedAt = (moment: string) =>
    db.prepare("UPDATE workflow_runs SET outcome = 'completed', updated_at = ?").run(moment);
  // Early enough to be a candidate, but the branch is not on main, so nothing changes.
  completedAt('2026-09-20 23:59:59');
  await backfillLandedSprintCloseOuts(sprint);
  expect(run()).toMatchObject({ outcome: 'completed' });

  await land();
  // The cutoff itself is outside: a run stamped at exactly that moment is no candidate, one from a
  // second earlier is.
  completedAt(LANDED_CLOSE_OUT_BACKFILL_CUTOFF);
  await backfillLandedSprintCloseOuts(sprint);
  expect(run()).toMatchObject({ outcome: 'completed' });
  completedAt('2026-09-20 23:59:59');
  await backfillLandedSprintCloseOuts(sprint);
  expect(run()).toMatchObject({ outcome: 'merged' });
  expect(positions()).toEqual([DONE, DONE, READY]);
});
