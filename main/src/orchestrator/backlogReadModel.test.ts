/*
 * Tests the read side of the backlog against a real database filled through the change router,
 * with direct inserts for rows that come from elsewhere, such as runs, sessions and experiments.
 * Much of it compares readers with each other: the board, the single read, the decomposition of an
 * idea and the change event should describe an entity alike. Each test starts with its own board,
 * so refs such as TASK-004 follow from the order in which the test adds entities.
 */
import Database from 'better-sqlite3';
import { beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import type { BacklogTaskItem, TaskChangedEvent } from '../../../shared/types/backlog';
import { insertRow, insertRun } from '../../../test/builders';
import { type Backlog, backlog } from '../../../test/builders/backlog';
import {
  resolveBacklogRef,
  selectIdeaDecomposition,
  selectProjectBacklog,
  selectRunDecomposition,
  selectTaskById,
} from './backlogReadModel';
import { TASK_ALL_CHANNEL, taskChangeEvents } from './taskChangeRouter';

let board: Backlog;
beforeEach(() => {
  board = backlog();
});

/**
 * A function, so that each call reads the database again after a change.
 */
const list = () => selectProjectBacklog(board.db, 1);
const ids = (items: BacklogTaskItem[] = []) => items.map(({ id }) => id);

test('the board shows ideas, epics with their tasks, and tasks of no epic, in the order of the user', async () => {
  const idea = await board.add('idea');
  const epic = await board.add('epic', { originatingIdeaId: idea });
  const lineage = { originatingIdeaId: idea, parentEpicId: epic };
  const [open, finished] = [await board.add('task', lineage), await board.add('task', lineage)];
  // Placed by hand, this task comes before the idea and the epic, although it was created last.
  const alone = await board.add('task', { fields: { sortOrder: 2 } });
  await board.router.applyChange(1, { actor: 'user', taskId: finished, stageId: board.stage(9) });
  // Archiving must not take the idea off the board; the next expectation still lists it.
  await board.router.applyChange(1, { actor: 'user', taskId: idea, archived: true });

  // The two tasks of the epic appear only inside it, which leaves three entries at the top.
  expect(ids(list())).toEqual([alone, idea, epic]);
  // Both tasks count as children, but the one moved to stage 9 is no longer pending, hence 2 and
  // 1.
  const shown = list()[2];
  expect(shown).toMatchObject({ childCount: 2, pendingTasks: 1, scope: null, originating_idea_id: idea });
  expect(ids(shown?.children)).toEqual([open, finished]);
  expect(selectTaskById(board.db, epic)).toEqual(shown);
  // Null asks for all projects. Only project 1 has entities, so both lists are equal, and project
  // 2 is empty.
  expect(selectProjectBacklog(board.db, null)).toEqual(list());
  expect(selectProjectBacklog(board.db, 2)).toEqual([]);
});

test('an idea tells what has become of it', async () => {
  const idea = await board.add('idea');
  const ofIdea = { originatingIdeaId: idea };
  const epics = [await board.add('epic', ofIdea), await board.add('epic', ofIdea)];
  // The first task names only its epic, so it must be found through the epic. The second stands
  // directly under the idea.
  const tasks = [await board.add('task', { parentEpicId: epics[0] }), await board.add('task', ofIdea)];
  const found = selectIdeaDecomposition(board.db, idea);
  // Two epics and one direct task make 3; the task inside the first epic is not counted again.
  expect(found?.childCount).toBe(3);
  expect(ids(found?.children)).toEqual([...epics, tasks[1]]);
  expect(found?.children?.map(({ children }) => ids(children))).toEqual([[tasks[0]], [], []]);

  const empty = await board.add('idea');
  expect(selectIdeaDecomposition(board.db, empty)).toMatchObject({ children: [], childCount: 0 });
  // An id of another type gives null just as an unknown one does, unlike an idea without children.
  expect([epics[0]!, 'ide_none'].map((id) => selectIdeaDecomposition(board.db, id))).toEqual([null, null]);
  // The newer idea is named first, which shows that the order of the run counts and not the age.
  // It stands in both columns but must come out once.
  const runId = insertRun(board.db, { seed_idea_id: empty, seed_idea_ids: JSON.stringify([empty, idea]) });
  expect(ids(selectRunDecomposition(board.db, runId))).toEqual([empty, idea]);
  expect(resolveBacklogRef(board.db, 1, 'EPIC-002')).toBe(epics[1]);
  expect(resolveBacklogRef(board.db, 2, 'EPIC-002')).toBeNull();
});

test('a task is ready when no agent has to finish another one first', async () => {
  // The refs expected below rest on these being numbered in the order of the calls, from TASK-001
  // for the task itself to TASK-005 for the related one.
  const [task, done, open, human, related] = await Promise.all([
    board.add('task'),
    board.add('task'),
    board.add('task'),
    board.add('task', { executor: 'human' }),
    board.add('task'),
  ]);
  const wait = (dependsOnTaskId: string) =>
    board.router.applyChange(1, { actor: 'user', taskId: task, dependsOnTaskId });
  await board.router.applyChange(1, { actor: 'user', taskId: done, stageId: board.stage(9) });
  await wait(done);
  await wait(human);
  // A change with a dependsOnTaskId writes a blocking edge, so the related one goes straight into
  // the table.
  insertRow(board.db, 'task_dependencies', { task_id: task, depends_on_task_id: related, kind: 'related' });
  // The finished task no longer blocks, and the human one is named without making the task
  // unready.
  expect(board.item(task)).toMatchObject({
    readyToWork: true,
    waitingOnHuman: ['TASK-004'],
    relatedTo: [{ taskId: related, ref: 'TASK-005', title: 'A new task' }],
  });
  await wait(open);
  expect(board.item(task).readyToWork).toBe(false);
  // Blockers are listed in the order they were added, and the finished one stays among them.
  expect(board.item(task).blockedBy?.map(({ ref }) => ref)).toEqual(['TASK-002', 'TASK-004', 'TASK-003']);
  expect(list().find(({ id }) => id === task)).toEqual(board.item(task));
});

describe('what is under way', () => {
  const session = { initial_prompt: '', worktree_name: 'w', worktree_path: '/w' };

  test('shows alike on the board, in a single read and in the change event', async () => {
    const idea = await board.add('idea');
    const epic = await board.add('epic', { originatingIdeaId: idea });
    const task = await board.add('task', { parentEpicId: epic });
    insertRow(board.db, 'sessions', { id: 'session', name: 'shared-session', ...session });
    insertRow(board.db, 'sprint_batches', { id: 'bat_1', project_id: 1, status: 'running' });
    insertRow(board.db, 'sprint_batch_tasks', { batch_id: 'bat_1', task_id: task });
    // The current step is looked up in this snapshot to find its agent, which is then shown
    // without its prefix.
    const steps = JSON.stringify({ build: 'halvoran-implement' });
    const run = { batch_id: 'bat_1', task_id: task, session_id: 'session', current_step_id: 'build' };
    const runId = insertRun(board.db, { ...run, steps_snapshot_json: steps });
    // A finished run of the same task, which must not show up: the expected inFlow has exactly one
    // entry.
    insertRun(board.db, { task_id: task, status: 'completed' });
    const approval = { id: 'a', run_id: runId, tool_name: 'Bash', tool_input_json: '{}', tool_use_id: 'a' };
    insertRow(board.db, 'approvals', approval);
    addExperiment(task);

    const heard: TaskChangedEvent[] = [];
    // Registered after the setup, so the first event heard is that of the renaming, and the
    // listener is gone after it.
    taskChangeEvents.once(TASK_ALL_CHANNEL, (event) => heard.push(event));
    await board.router.applyChange(1, { actor: 'user', taskId: task, fields: { title: 'Renamed' } });
    expect(heard[0]?.task).toMatchObject({
      inFlow: [
        { runId, status: 'running', agent: 'implement', sessionId: 'session', sessionName: 'shared-session' },
      ],
      awaitingReview: true,
      inExperiment: true,
      memberships: [
        { kind: 'sprint', id: 'bat_1', label: 'shared-session · bat_1', status: 'running' },
        {
          kind: 'experiment',
          id: 'exp_1',
          label: 'sprint: Variant A vs Snapshot B · exp_1',
          status: 'running',
        },
      ],
    });
    // The readers add dependency fields that the event lacks. The task has no dependencies, so the
    // empty values are laid over the event before comparing.
    const dependencies = { blockedBy: [], relatedTo: [], readyToWork: true, waitingOnHuman: [] };
    const item = { ...heard[0]!.task, ...dependencies };
    expect(board.item(task)).toEqual(item);
    expect(board.item(epic).children).toEqual([item]);
    expect(list()[1]?.children).toEqual([item]);
    expect(selectIdeaDecomposition(board.db, idea)?.children?.[0]?.children).toEqual([item]);
  });

  // Arm A has a stored variant to take its label from. The variant of arm B has no row, so its
  // label has to come from the run.
  function addExperiment(task: string): void {
    const variant = { workflow_id: 'wf-sprint', label: 'Variant A' };
    insertRow(board.db, 'workflow_variants', { id: 'variant_a', ...variant });
    const run_b_id = insertRun(board.db, { status: 'completed', variant_label: 'Snapshot B' });
    const arms = { variant_a_id: 'variant_a', variant_b_id: 'deleted', run_b_id };
    insertRow(board.db, 'experiments', { id: 'exp_1', workflow_id: 'wf-sprint', ...arms });
    // Both arms point to the same original task, yet it must show a single membership in the
    // experiment.
    for (const arm of ['A', 'B']) {
      const clone_task_id = `clone ${arm}`;
      insertRow(board.db, 'experiment_seed_tasks', {
        experiment_id: 'exp_1',
        arm,
        original_task_id: task,
        clone_task_id,
      });
    }
  }

  // Each row gives a title, the workflow, a function from the idea's id to the seed columns, and
  // how many runs the idea should show. The broken text must count as no ideas and not make the
  // read fail.
  test.each([
    ['a planner with one idea', 'planner', (idea: string) => ({ seed_idea_id: idea }), 1],
    [
      'a ship run with several',
      'ship',
      (idea: string) => ({ seed_idea_ids: JSON.stringify(['x', idea]) }),
      1,
    ],
    ['a text that is no list', 'ship', () => ({ seed_idea_ids: 'broken' }), 0],
    ['another workflow', 'compound', (idea: string) => ({ seed_idea_id: idea }), 0],
    [
      'a run that has ended',
      'planner',
      (idea: string) => ({ seed_idea_id: idea, status: 'failed' as const }),
      0,
    ],
  ])('an idea is carried by the runs that plan it: %s', async (_, workflow, seeds, runs) => {
    const idea = await board.add('idea');
    insertRun(board.db, { workflow, ...seeds(idea) });
    expect(board.item(idea).inFlow).toHaveLength(runs);
    expect(list()[0]?.inFlow).toHaveLength(runs);
  });
});

test('a database from before sprints, experiments and human tasks is read all the same', async () => {
  const task = await board.add('task');
  const waiting = await board.add('task', { dependsOn: [task] });
  insertRun(board.db, { task_id: task });
  // A copy made from the serialized bytes, so dropping tables leaves the board's own database as
  // it was.
  const older = new Database(board.db.serialize());
  onTestFinished(() => void older.close());
  older.exec(`
    DROP TABLE sprint_batch_tasks; DROP TABLE sprint_batches; DROP TABLE experiment_seed_tasks;
    DROP TABLE experiments; DROP TABLE approvals;
    ALTER TABLE tasks DROP COLUMN executor; ALTER TABLE workflow_runs DROP COLUMN seed_idea_ids`);
  // Without the executor column both tasks read as agent, and without the sprint and experiment
  // tables they have no memberships. The run is still found through its task.
  const shown = selectProjectBacklog(older, 1);
  expect(shown.map(({ executor, memberships, inFlow }) => [executor, memberships, inFlow.length])).toEqual([
    ['agent', [], 1],
    ['agent', [], 0],
  ]);
  // The dependency still holds the second task back.
  expect(selectTaskById(older, waiting)?.readyToWork).toBe(false);
});
