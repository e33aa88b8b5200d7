/*
 * Calls the board and sprint tools the way an agent does, by name through a socket, and checks
 * both the answers and what the board then holds. The setup joins a fresh backlog, the sprint lane
 * store and the registered tools, and records which kinds of item the tools report as written. The
 * tests follow a plan from idea to tasks, read long texts in pieces, try what has to be refused,
 * and take created tasks into a sprint. Refusals are recognized by the code at the start of the
 * error message.
 */
import { beforeEach, expect, test } from 'vitest';
import { insertRow, insertRun, recordingLogger } from '../../../../test/builders';
import { type AgentSocket, agentSocket } from '../../../../test/builders/agentSocket';
import { type Backlog, backlog } from '../../../../test/builders/backlog';
import { SprintLaneStore } from '../sprintLaneStore';
import { registerBacklogTools } from './agentTools';

let board: Backlog;
let socket: AgentSocket;
let documented: string[];
beforeEach(async () => {
  board = backlog();
  // The sprint tools work on this shared store, so it has to point at the new database before each
  // test.
  SprintLaneStore.initialize(board.db, { logger: recordingLogger() });
  documented = [];
  registerBacklogTools({
    db: board.db,
    logger: recordingLogger(),
    // Takes the place of the code that makes documents, so the test sees just which run wrote
    // which type.
    handleEntityWrite: (runId, type) => documented.push(`${runId} ${type}`),
  });
  socket = await agentSocket(board.db);
});

/**
 * Adds the common prefix, so the tests name the tools without it.
 */
const call = (runId: string, name: string, args = {}) => socket.callTool(runId, `halvoran_${name}`, args);

test('a planning agent breaks an idea down, and the board has it at once', async () => {
  const idea = await board.add('idea');
  const runId = insertRun(board.db, { workflow: 'planner', seed_idea_id: idea });
  // The tools take a readable ref such as IDEA-001 wherever an id is asked for.
  await call(runId, 'update_task', { task_id: 'IDEA-001', scope: 'large' });
  expect(await call(runId, 'get_task', { task_id: 'IDEA-001' })).toMatchObject({ scope: 'large' });
  const epic = await call(runId, 'create_task', {
    task_type: 'epic',
    title: 'Search',
    originating_idea_id: 'IDEA-001',
  });
  const ofEpic = { task_type: 'task', parent_epic_id: epic.ref };
  await call(runId, 'create_task', { ...ofEpic, title: 'Index' });
  const files = [{ path: 'src/page.ts' }];
  // Depends on the task created just before, so it is not ready to work while that one is open.
  const page = await call(runId, 'create_task', {
    ...ofEpic,
    title: 'Page',
    depends_on: ['TASK-001'],
    files,
  });
  expect(page).toMatchObject({ ref: 'TASK-002' });
  // The new task is at version 1, and this change moves it on. That makes the same expected
  // version outdated in the next update.
  await call(runId, 'update_task', { task_id: 'TASK-002', body: 'Show the hits.', expected_version: 1 });
  await call(runId, 'create_task', { ...ofEpic, title: 'Later' });
  // A refused update must leave no part of itself behind: TASK-002 is read below with TASK-001 as
  // its one dependency.
  const refused = { task_id: 'TASK-002', depends_on: ['TASK-003'], expected_version: 1 };
  await expect(call(runId, 'update_task', refused)).rejects.toThrow(/^concurrency: /);

  // The task was created with its epic alone, yet it also names the idea, which it takes over from
  // that epic.
  expect(await call(runId, 'get_task', { task_id: 'TASK-002' })).toMatchObject({
    body: 'Show the hits.',
    parent_epic_id: epic.task_id,
    originating_idea_id: idea,
    stage: 'Ready for development',
    depends_on: [{ ref: 'TASK-001' }],
    files: [{ path: 'src/page.ts', ownership: 'owned' }],
    ready_to_work: false,
    draft: true,
  });
  expect(await call(runId, 'list_tasks', { task_type: 'task' })).toEqual({
    tasks: [
      expect.objectContaining({ ref: 'TASK-001', ready_to_work: true }),
      expect.objectContaining({ ref: 'TASK-002', ready_to_work: false }),
      expect.objectContaining({ ref: 'TASK-003', ready_to_work: true }),
    ],
  });
  // One change of the idea, one new epic, then three new tasks and one changed task. The refused
  // update and the reads leave no entry.
  expect(documented).toEqual([`${runId} idea`, `${runId} epic`, ...Array(4).fill(`${runId} task`)]);
});

test('a long body arrives in pieces', async () => {
  // 20 characters, 1500 times, are 30,000. With answers below 10,000 characters, that takes at
  // least four calls.
  const body = 'A line of the plan.\n'.repeat(1500);
  const task_id = await board.add('task', { body });
  const runId = insertRun(board.db);
  let read = '';
  // Starts at 0 and goes on with the `next` of each answer; the last piece has none, which ends
  // the loop.
  for (let offset: unknown = 0; offset !== undefined; ) {
    const answer = await call(runId, 'get_task', { task_id, offset });
    expect(JSON.stringify(answer).length).toBeLessThan(10_000);
    read += answer.body;
    offset = answer.next;
  }
  // Equality shows that no character is lost or doubled where two pieces meet.
  expect(read).toBe(body);
});

test('a task with much around its text still fits into one answer', async () => {
  const runId = insertRun(board.db);
  const files = Array.from({ length: 300 }, (_, index) => ({ path: `src/pages/${index}.ts` }));
  // The summary alone has 10,000 characters, as much as a whole answer may not reach, and 300
  // files come on top. The fields around the body have to be shortened as well.
  const task = { task_type: 'task', title: 'Page', summary: 'word '.repeat(2000), files };
  const { task_id } = await call(runId, 'create_task', { ...task, body: 'Begin here. '.repeat(1000) });
  const answer = await call(runId, 'get_task', { task_id });
  expect(JSON.stringify(answer).length).toBeLessThan(10_000);
  // The list of files ends with an entry that says how many were left out.
  expect(answer.files).toContainEqual(expect.stringMatching(/^and \d+ more$/));
  // Some of the body has to remain, however much stands around it.
  expect(answer.body).toContain('Begin here.');
});

test.each([
  ['invalid_dependency', { task_type: 'epic', title: 'Search', depends_on: ['TASK-001'] }],
  ['invalid_file', { task_type: 'idea', title: 'Search', files: [{ path: 'src/page.ts' }] }],
])('what only a task has is refused elsewhere: %s', async (code, entity) => {
  // Makes TASK-001 exist, so the first case is refused for the type of the item and not for an
  // unknown dependency.
  await board.add('task');
  const runId = insertRun(board.db);
  await expect(call(runId, 'create_task', entity)).rejects.toThrow(`${code}: `);
  // Without the two fields the same item is accepted, which shows that they were the reason. The
  // update then tries them on an existing item; the field that a case does not use is undefined.
  const { depends_on, files, ...rest } = entity as Record<string, unknown>;
  const { task_id } = await call(runId, 'create_task', rest);
  await expect(call(runId, 'update_task', { task_id, depends_on, files })).rejects.toThrow(`${code}: `);
});

test('an agent reaches neither another project nor the other arm of its experiment', async () => {
  // Both runs belong to one experiment and one project, so the arm is all that separates them.
  const arm = (experiment_arm: string) => insertRun(board.db, { experiment_id: 'exp', experiment_arm });
  const [a, b] = [arm('A'), arm('B')];
  const ofA = await call(a, 'create_task', { task_type: 'task', title: 'Of A' });
  expect((await call(a, 'list_tasks')).tasks).toHaveLength(1);
  expect((await call(b, 'list_tasks')).tasks).toEqual([]);
  insertRow(board.db, 'projects', { id: 2, name: 'Other', path: '/other' });
  // The answer is `not_found`, the same as for an item that does not exist, so a stranger does not
  // learn that it is there.
  for (const stranger of [b, insertRun(board.db, { project_id: 2 })])
    await expect(call(stranger, 'get_task', { task_id: ofA.task_id })).rejects.toThrow(/^not_found: /);
});

test('a run makes one sprint of the tasks that it has created', async () => {
  const idea = await board.add('idea');
  const runId = insertRun(board.db, { workflow: 'ship', seed_idea_id: idea, plan_approved_at: 'now' });
  // The run has created no task yet, so there is nothing to make a sprint of.
  await expect(call(runId, 'create_sprint_batch')).rejects.toThrow(/^not_eligible: /);
  const { task_id: parent_epic_id } = await call(runId, 'create_task', {
    task_type: 'epic',
    title: 'Search',
  });
  // These become TASK-001 to TASK-003. The task added next, outside the run, becomes TASK-004.
  for (const title of ['Index', 'Page', 'Help'])
    await call(runId, 'create_task', { task_type: 'task', title, parent_epic_id });
  await board.add('task'); // of the user

  // TASK-004 is asked for but was not created by this run. It is missing from the sprint listed
  // below, as is TASK-002, which was not asked for.
  const task_ids = ['TASK-001', 'TASK-003', 'TASK-004'];
  const sprint = await call(runId, 'create_sprint_batch', { task_ids });
  expect(sprint).toMatchObject({ created: true });
  // Asked again without any ids, the tool answers with the batch that exists instead of making one
  // of the remaining tasks.
  expect(await call(runId, 'create_sprint_batch')).toEqual({ created: false, batch_id: sprint.batch_id });
  expect(board.item(idea).decomposed_at).not.toBeNull();

  const step = { task_id: 'TASK-003', status: 'running', current_step_id: 'implement' };
  expect(await call(runId, 'update_sprint_task', step)).toMatchObject({ ref: 'TASK-003', status: 'running' });
  // Once the task is in the sprint, the draft mark is absent altogether, not set to false.
  expect(await call(runId, 'get_task', { task_id: 'TASK-003' })).not.toHaveProperty('draft');
  expect((await call(runId, 'list_sprint_tasks')).tasks).toMatchObject([
    { ref: 'TASK-001', status: 'queued' },
    { ref: 'TASK-003', status: 'running', current_step_id: 'implement' },
  ]);
  const card = board.db.prepare('SELECT id FROM tasks WHERE ref = ?').pluck().get('TASK-003') as string;
  // The update of the sprint task has moved the card on the board too.
  expect(board.item(card).stage_position).toBe(7);
  await expect(call(runId, 'update_sprint_task', { ...step, current_step_id: 'deploy' })).rejects.toThrow(
    /^bad_request: /,
  );
  // With this execution model an agent may no longer move tasks: the very step that was accepted
  // above is refused.
  board.db.exec(`UPDATE workflow_runs SET execution_model = 'programmatic'`);
  await expect(call(runId, 'update_sprint_task', step)).rejects.toThrow(/^not_available: /);
});
