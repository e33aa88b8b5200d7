/*
 * Runs whole sprints with a real agent process, database and git worktree, while a scripted model
 * decides what the agents say and do. `sprintWith` builds the world and returns a `run` function
 * together with the stores and records that the tests inspect. The scenario callback sees each
 * model request, works out step and task from the prompt text and answers with text, a tool call,
 * an error or a delay. Scenarios may refer to the sprint they belong to, because the requests that
 * need it come only after `run` was called.
 */
import { mkdir } from 'node:fs/promises';
import { expect, test } from 'vitest';
import type { WorkflowRunRow } from '../../../../shared/types/workflowRows';
import { claudeLane } from '../../../../test/agents/claudeLane';
import { realQueries } from '../../../../test/agents/supervisor';
import { agentStep, lanesStep, workflowOf } from '../../../../test/builders/scriptedWalk';
import { answersToolCall, type Scenario, wantsStructure } from '../../../../test/model/scriptedModel';
import { ensureGitExcludeEntries } from '../../services/git/gitExclude';
import { SubstrateDispatchFacade } from '../../services/substrateDispatchFacade';
import { runGitAsync, runGitExit } from '../../utils/commandRunner';
import { laneRewindHandler } from '../runControl/laneRewindHandler';
import { selectRunTurns } from '../runs/runTurns';
import { SprintLaneStore } from '../sprintLaneStore';
import { TaskChangeRouter } from '../taskChangeRouter';
import { selectRun } from '../workflowStore';
import { createLaneProbes } from './commitIntegrity';
import type { ProgrammaticRunContext } from './controllerTypes';
import { DefaultProgrammaticRunner } from './defaultProgrammaticRunner';
import type { SystemicPauseRequest } from './gateTypes';
import { LaneBuildSlots, verifyLaneBuildSlotsIgnored } from './laneBuildSlots';
import { createHistoryReader } from './monitor/historyReader';
import { DefaultMonitorSession } from './monitor/monitorSession';
import { createRunDirectives } from './runDirectives';
import { createSprintFanOutDriver } from './sprintFanOutDriver';

/**
 * Both lane steps loop back to `implement`, so a blocking review has the task built again.
 * `sprint-verify` stands outside the lanes and follows them.
 */
const definition = workflowOf(
  agentStep('analyze-dependencies'),
  lanesStep([
    { id: 'implement', agent: 'implement', loopback: 'implement' },
    { id: 'code-review', agent: 'code-review', loopback: 'implement' },
  ]),
  agentStep('sprint-verify'),
);

/** A sprint on three tasks in a real worktree, with the real agent and everything that stands between them. */
async function sprintWith(scenario: Scenario) {
  const lane = await claudeLane(scenario);
  const { db, logger } = lane;
  const worktreePath = lane.session.worktree_path!;
  const git = (...args: string[]) => runGitAsync(worktreePath, args);
  await git('init', '--quiet');
  // The agents have none of the user's settings.
  await git('config', 'user.name', 'An agent');
  await git('config', 'user.email', 'agent@localhost');
  // An empty first commit gives the agents a history to build on; it shows up as `Begin` when a
  // test reads the log.
  await git('commit', '--quiet', '--allow-empty', '--message', 'Begin');
  db.exec(`UPDATE sessions SET permission_mode = 'ignore'`); // nobody is asked about tool calls
  const facade = new SubstrateDispatchFacade({
    managers: [{ lane: 'claude-sdk', manager: lane.manager }],
    registry: { getRunById: (id) => selectRun(db, id) },
    logger,
  });
  const lanes = new SprintLaneStore(db, { logger });
  const backlog = TaskChangeRouter.initialize(db, { logger });
  const taskIds: string[] = [];
  // Created one after another, so the order of `taskIds` is the order of creation. A later test
  // relies on this when it takes `TASK-001` for the first id.
  for (const title of ['one', 'two', 'three']) {
    const change = { actor: 'user', entityType: 'task', title } as const;
    taskIds.push((await backlog.applyChange(lane.project.id, change)).taskId);
  }
  const { batchId } = lanes.createForRun(lane.project.id, 'sdk', taskIds);
  const runId = lane.addRun();
  // Ties the run to its batch of lanes. This has to happen before `run` is called, because the row
  // is read from the database at that point.
  db.prepare(`UPDATE workflow_runs SET batch_id = ?, execution_model = 'programmatic' WHERE id = ?`).run(
    batchId,
    runId,
  );

  // Holds what the supervisor's session puts into the transcript, each event as JSON. The runner's
  // own `injectEvent` is a no-op further down, so its events do not appear here.
  const said: string[] = [];
  const pauses: SystemicPauseRequest[] = [];
  // The workflow has no human gate, so `reject` is merely an answer that cannot hang. The systemic
  // gate notes each pause and answers `retry` at once, which lets a test count the pauses without
  // waiting for a person.
  const runner = new DefaultProgrammaticRunner({
    ...{ db, logger, spawner: facade },
    reporter: { report: () => {} },
    gate: { resolve: async () => 'reject' },
    systemicGate: { awaitClear: async (request) => (pauses.push(request), 'retry') },
    // The supervisor is a real session as well, but its queries go to the scripted model's
    // address, so scenarios have to answer for it too.
    monitorFactory: (ctx) =>
      new DefaultMonitorSession({
        ...{ ctx, logger, history: createHistoryReader(db, lanes, logger), ...realQueries(lane.model.url) },
        injectEvent: (event) => said.push(JSON.stringify(event)),
      }),
    // Spreads two objects into one driver: the lane operations on the database and the probes that
    // look at the worktree.
    fanOutDriverFactory: (sprint) => ({
      ...createSprintFanOutDriver({ db, lanes, logger }, sprint.batchId),
      ...createLaneProbes(sprint.worktreePath, () => []),
    }),
    createLaneBuildSlots: (path) =>
      new LaneBuildSlots(path, {
        // Null from the helper counts as a failure and everything else as success.
        ensureExcluded: async (directory, lines) =>
          (await ensureGitExcludeEntries(directory, lines, { logger, label: '[test]' })) !== null,
        verifyIgnored: (directory, root) =>
          verifyLaneBuildSlotsIgnored(directory, root, (args) => runGitExit(directory, args)),
        mkdirp: (directory) => mkdir(directory, { recursive: true }),
      }),
  });
  // The same text goes into the workflow's row and into the run's context, so both describe the
  // same steps.
  const specJson = JSON.stringify(definition);
  db.prepare(`UPDATE workflows SET spec_json = ? WHERE name = 'flow'`).run(specJson);
  const directives = createRunDirectives();
  // Without an argument the signal belongs to a controller that nobody holds, so the run cannot be
  // canceled through it.
  const run = (signal = new AbortController().signal) =>
    runner.run({
      ...{ runId, panelId: runId, sessionId: runId, worktreePath, signal, directives },
      run: selectRun(db, runId) as WorkflowRunRow,
      workflow: { name: 'flow', spec_json: specJson } as ProgrammaticRunContext['workflow'],
      agentPermissionMode: 'auto',
      injectEvent: () => {},
    });
  return { lane, facade, lanes, batchId, runId, taskIds, pauses, said, git, run, directives };
}

/**
 * Takes the first step id in the prompt: a text with "(id: `code-review`)" gives `code-review`. A
 * request that names no step gives undefined and falls through to the scenario's last answer.
 */
const stepOf = (text: string) => /\(id: `([\w-]+)`\)/.exec(text)?.[1];
/** Agents also read the names of the other tasks' files. */
const taskOf = (text: string) => /\(`(tsk_\w+)`\)/.exec(text)?.[1];

test('three real agents build side by side, wait out a limit together and are reviewed', {
  timeout: 120_000,
}, async () => {
  // The scenario needs the ids before `sprintWith` has returned them, so it closes over a variable
  // that is filled just before the run starts.
  let taskIds: string[] = [];
  let refusals = 0;
  const reviews = new Map<string, number>();
  const sprint = await sprintWith((request) => {
    const text = JSON.stringify(request.body.messages);
    const taskId = taskOf(text);
    const step = stepOf(text);
    // The first three build requests are refused, counted over all tasks. The header asks the
    // client not to retry by itself, so that the refusal reaches the lanes.
    if (step === 'implement' && taskId && refusals < 3) {
      refusals += 1;
      const message = 'Claude AI usage limit reached|1751234567';
      return {
        error: { status: 429, type: 'rate_limit_error', message, headers: { 'x-should-retry': 'false' } },
      };
    }
    // A build turn has two requests: the first gets the shell command, and the one that carries
    // the command's result falls through to `done`.
    if (step === 'implement' && taskId && !answersToolCall(request)) {
      const file = `${taskId}.txt`;
      // Naming the file after `--` keeps a commit from taking in what a sibling has staged in the
      // shared index.
      const commit = `git add ${file} && git commit -qm ${taskId} -- ${file}`; // siblings may hold git's lock
      // Appending gives a second build of the same task something new to commit; writing the same
      // content again would make `git commit` fail, and the loop would never end.
      const command = `echo x >> ${file}; touch $HALVORAN_LANE_SCRATCH_DIR/a.o; until ${commit}; do sleep 0.1; done`;
      return [{ type: 'tool', name: 'Bash', input: { command, description: 'work' } }];
    }
    if (step === 'code-review' && taskId) {
      const round = (reviews.get(taskId) ?? 0) + 1;
      reviews.set(taskId, round);
      // One task is sent back in its first review. In round 2 it passes, like the other two in
      // round 1.
      const isSentBack = taskId === taskIds[0] && round === 1;
      return isSentBack ? '## Blocking\n\n- `a:1`: too short\n\nREVIEW: BLOCKING' : 'REVIEW: CLEAN';
    }
    return 'done';
  });
  ({ taskIds } = sprint);
  await sprint.run();

  // Three refusals lead to a single pause, which shows that the lanes wait together and not each
  // for itself.
  expect(sprint.pauses).toHaveLength(1);
  expect(sprint.pauses[0]).toMatchObject({ info: { fanOut: true, blockedProvider: 'claude' } });
  // Lanes that were never sent back end with 0 attempts, so having waited for the limit is not
  // held against them.
  const states = taskIds.map((taskId) => sprint.lanes.readLane(sprint.batchId, taskId));
  expect(states).toMatchObject([
    { status: 'integrated', attempts: 2 },
    { status: 'integrated', attempts: 0 },
    { status: 'integrated', attempts: 0 },
  ]);
  // For the first task this gives five turns: the refused build, then build and review twice.
  const [sentBack, other] = taskIds.map((taskId) => selectRunTurns(sprint.lane.db, sprint.runId, taskId));
  const chain = ['implement', 'code-review'];
  // The first ran into the limit.
  expect(sentBack!.map(({ stepId }) => stepId)).toEqual(['implement', ...chain, ...chain]);
  expect(other!.at(-1)).toMatchObject({
    provider: 'claude',
    endedAt: expect.any(String),
    text: 'REVIEW: CLEAN',
  });
  // An empty status means that every task's file was committed and that the scratch files stay out
  // of git's sight.
  expect(await sprint.git('status', '--porcelain')).toBe('');
  // Five commits are expected: the initial one, one for each task and a second for the task that
  // was sent back. Both sides are sorted because the lanes commit in no fixed order.
  const commits = (await sprint.git('log', '--format=%s')).trim().split('\n');
  expect(commits.toSorted()).toEqual(['Begin', ...taskIds, taskIds[0]!].toSorted());
  // The reviewer's words must turn up in a later build prompt; otherwise the agent would build
  // again without knowing why.
  const told = sprint.lane.model.requests.map(({ body }) => JSON.stringify(body.messages));
  expect(
    told.filter((text) => stepOf(text) === 'implement' && text.includes('`a:1`: too short')),
  ).not.toEqual([]);
  expect(told.some((text) => stepOf(text) === 'sprint-verify')).toBe(true);
});

test('a lane that is sent back again and again is helped by the supervisor before its last attempt', {
  timeout: 120_000,
}, async () => {
  // This sentence also serves as the signal: the reviewer gives in once it appears in a build
  // prompt, so the lane can succeed only if the supervisor's guidance gets through.
  const guidance = 'Keep the tests beside the code, as the review asks.';
  const verdict = { verdict: 'retry', reason: 'It is close.', targetStepId: 'implement', guidance };
  let stubborn: string | undefined;
  const sprint = await sprintWith((request) => {
    const text = JSON.stringify(request.body.messages);
    // Requests for structured output come from the supervisor. It gives its verdict through a tool
    // call and then finishes once the result is back.
    if (wantsStructure(request)) {
      return answersToolCall(request) ? 'done' : [{ type: 'tool', name: 'StructuredOutput', input: verdict }];
    }
    const taskId = taskOf(text);
    // Drops the mark as soon as the guidance has arrived, so the next review of this task is
    // clean.
    if (stepOf(text) === 'implement' && taskId === stubborn && text.includes(guidance)) stubborn = '';
    if (stepOf(text) !== 'code-review') return 'done';
    return taskId === stubborn ? '## Blocking\n\n- `a:1`: no tests\n\nREVIEW: BLOCKING' : 'REVIEW: CLEAN';
  });
  [stubborn] = sprint.taskIds;
  await sprint.run();
  expect(sprint.lanes.listLanes(sprint.batchId).map(({ status }) => status)).toEqual(
    Array(3).fill('integrated'),
  );
  // An exact list: one notice that triage starts and one with the verdict. A second triage would
  // make the test fail.
  expect(sprint.said).toEqual([
    expect.stringContaining('Triaging the lane before its final attempt'),
    expect.stringContaining('re-drive the lane from `implement`. It is close.'),
  ]);
});

test('canceling ends all agents, and no task fails because of it', { timeout: 120_000 }, async () => {
  const cancel = new AbortController();
  // A set, so a repeated request from one task does not count as another busy lane.
  const busy = new Set<string>();
  const sprint = await sprintWith(({ body }) => {
    const text = JSON.stringify(body.messages);
    const taskId = taskOf(text);
    if (!taskId) return 'done';
    busy.add(taskId);
    // Cancels when all three lanes are in the middle of a turn. The signal stops the walk and the
    // facade ends the agents; its promise is not awaited, because the scenario has to return an
    // answer.
    if (busy.size === 3) {
      cancel.abort();
      void sprint.facade.abort(sprint.runId);
    }
    // Far longer than canceling should take, so the turns cannot finish normally first.
    return { delayMs: 60_000 };
  });
  await sprint.run(cancel.signal);
  expect(sprint.facade.listLiveSpawnKeys(sprint.runId)).toEqual([]);
  // The lanes keep the status they had at the moment of canceling and are not marked as failed.
  expect(sprint.lanes.listLanes(sprint.batchId).map(({ status }) => status)).toEqual([
    'running',
    'running',
    'running',
  ]);
});

test('a task that a person sends back in mid-turn is done again while the others go on', {
  timeout: 120_000,
}, async () => {
  let taskIds: string[] = [];
  // Keeps the handler's promise for the check at the end and also marks that the rewind was made,
  // so it happens once.
  let sentBack: Promise<unknown> | undefined;
  const sprint = await sprintWith((request) => {
    const text = JSON.stringify(request.body.messages);
    const taskId = taskOf(text);
    if (stepOf(text) === 'implement' && taskId && !answersToolCall(request)) {
      const command = `until git commit -q --allow-empty -m ${taskId}; do sleep 0.1; done`;
      return [{ type: 'tool', name: 'Bash', input: { command, description: 'work' } }];
    }
    // Everything but the first review of the first task gets this answer, including the end of a
    // build turn, where the verdict has no meaning.
    if (stepOf(text) !== 'code-review' || taskId !== taskIds[0] || sentBack) return 'REVIEW: CLEAN';
    sentBack = laneRewindHandler(sprint.runId, 'TASK-001', 'implement', {
      db: sprint.lane.db,
      hasActiveExecution: () => true,
      // Writes into the same directives object that `run` hands to the runner, which is how the
      // request reaches a walk already under way.
      requestLaneRewind: (_, itemId, stepId) => void sprint.directives.laneRewinds.set(itemId, stepId),
      listLiveSpawnKeys: (runId) => sprint.facade.listLiveSpawnKeys(runId),
      // Ends the review that is hanging in the delay below; without this the lane would sit out
      // the full minute before it could start again.
      abortLaneSpawn: (spawnKey) => sprint.facade.abort(spawnKey),
    });
    return { delayMs: 60_000 };
  });
  ({ taskIds } = sprint);
  await sprint.run();
  expect(await sentBack).toEqual({ delivered: true, taskId: taskIds[0], stepId: 'implement' });
  // The task that was sent back also ends with 0 attempts, so a person's rewind does not use up
  // the lane's tries.
  const integrated = { status: 'integrated', attempts: 0 };
  expect(sprint.lanes.listLanes(sprint.batchId)).toMatchObject([integrated, integrated, integrated]);
  const stepsOf = (taskId: string) =>
    selectRunTurns(sprint.lane.db, sprint.runId, taskId).map(({ stepId }) => stepId);
  const chain = ['implement', 'code-review'];
  // The first task's interrupted review is still recorded as a turn, which makes its history two
  // full chains. The others go through theirs once.
  expect(taskIds.map(stepsOf)).toEqual([[...chain, ...chain], chain, chain]);
});
