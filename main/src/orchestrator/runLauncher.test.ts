/*
 * Exercises the launcher against the builders' workspace and its database, with an executor that
 * records the status it meets and then throws. `launching` wires everything up, and its `launch`
 * helper turns named options into the long positional call. The publisher and the executor write
 * to one `order` list, so their sequence can be compared directly. Results are mostly read back
 * from `workflow_runs`, since a refused launch and a failed one differ in whether a row is left.
 */
import { rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { WORKFLOW_DEFINITIONS } from '../../../shared/workflows/builtInDefinitions';
import { recordingLogger } from '../../../test/builders';
import { workspace } from '../../../test/builders/workspace';
import { buildBuiltInWorkflows } from './builtInWorkflows';
import { makeDatabaseLike } from './databaseLike';
import { type LaunchOptions, RunLauncher, type RunLauncherDeps } from './runLauncher';
import { RunQueueRegistry } from './runQueueRegistry';
import { restartOptions } from './runs/restart';
import { WorkflowRegistry } from './workflowRegistry';
import { selectRun } from './workflowStore';

/**
 * `more` is spread last into the dependencies, so whatever a caller passes wins over the defaults
 * set here.
 */
async function launching(more: Partial<RunLauncherDeps> = {}) {
  const services = await workspace();
  const db = makeDatabaseLike(services.databaseService);
  const logger = recordingLogger();
  const workflowRegistry = new WorkflowRegistry(db, logger);
  workflowRegistry.ensureGlobalBuiltIns(buildBuiltInWorkflows());
  const session = await services.addSession('plan');
  const order: string[] = [];
  const launcher = new RunLauncher({
    ...{ db, logger, workflowRegistry, worktreeManager: services.worktreeManager },
    sessionPermission: services,
    publisher: { publish: (_, { type }) => order.push(type) },
    runQueues: new RunQueueRegistry(),
    runExecutor: {
      // The status is read at the moment of the call, so `order` shows how far the row had come
      // when execution began. The throw that follows stands for an execution that fails after the
      // launch has returned.
      async execute(runId) {
        order.push(`execute ${selectRun(db, runId)?.status}`);
        throw new Error('no credit');
      },
    },
    ...more,
  });
  const idOf = (name: string) =>
    workflowRegistry.listByProject(services.project.id).find((workflow) => workflow.name === name)!.id;
  // `sessionId` and `taskIds` are taken out because the launcher wants them by position; the rest
  // goes through as its options object. The default session replaces only `undefined`, so an empty
  // string reaches the launcher and can be refused there.
  const launch = (
    name: string,
    {
      sessionId = session.id,
      taskIds,
      ...options
    }: LaunchOptions & { sessionId?: string; taskIds?: string[] } = {},
  ) =>
    launcher.launch(
      ...([idOf(name), services.project.path, 'sdk', undefined, undefined, sessionId] as const),
      ...([undefined, undefined, taskIds, services.project.id, undefined, undefined, undefined] as const),
      ...([undefined, undefined, options] as const),
    );
  return { ...services, db, logger, order, session, launch, launcher, workflowRegistry };
}

test('a run works in the worktree of its session, and is driven once the page knows of it', async () => {
  const { db, launch, session, order, logger, sessionManager } = await launching();
  const { runId, worktreePath, branchName } = await launch('launch', { seedPrompt: 'A shop for tea' });
  expect([worktreePath, branchName]).toEqual([session.worktreePath, 'plan']);
  expect(selectRun(db, runId)).toMatchObject({
    status: 'starting',
    session_id: session.id,
    seed_prompt: 'A shop for tea',
    base_sha: expect.stringMatching(/^[0-9a-f]{40}$/),
    steps_snapshot_json: expect.stringContaining('"human"'),
  });
  expect(sessionManager.getDbSession(session.id)?.run_id).toBe(runId);
  // The launch does not wait for the execution, so one turn of the event loop is given for it to
  // start and reject.
  await new Promise(setImmediate);
  expect(order).toEqual(['run_started', 'execute starting']);
  expect(logger.lines.slice(1)).toEqual(['error: [RunLauncher] execute() rejected after the launch']);
});

test("a workflow of the person's own begins with what they say to it", async () => {
  const { db, launch, workflowRegistry, project } = await launching();
  // The id is changed because the launcher judges by the definition's id, not by the workflow's
  // name. With the id left as `launch`, the prompt would be taken for that reason alone.
  const definition = { ...WORKFLOW_DEFINITIONS.launch, id: 'custom' };
  workflowRegistry.createCustom({
    projectId: project.id,
    name: 'Paint',
    specJson: JSON.stringify(definition),
  });
  const { runId } = await launch('Paint', { seedPrompt: 'The door, in green' });
  expect(selectRun(db, runId)).toMatchObject({ seed_prompt: 'The door, in green' });
});

test('of two launches in one session at the same moment, one is refused', async () => {
  const { db, launch } = await launching();
  // Both calls run up to their first await before either has a row, so both pass the first check.
  // The one that resumes first inserts its run, and the other is stopped by the second check.
  // Sorting the statuses leaves open which of them wins.
  const launches = await Promise.allSettled([launch('planner'), launch('planner')]);
  expect(launches.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected']);
  expect(launches.find(({ status }) => status === 'rejected')).toMatchObject({
    reason: { code: 'session_busy', message: expect.stringContaining('already has a running workflow') },
  });
  expect(db.prepare('SELECT COUNT(*) AS runs FROM workflow_runs').get()).toEqual({ runs: 1 });
});

test('what cannot be is refused before there is a run', async () => {
  const { db, launch } = await launching();
  for (const [name, given, reason] of [
    ['planner', { taskIds: ['t'] }, "seedTaskIds is only valid for the 'sprint' workflow"],
    ['sprint', { ideaIds: ['i'] }, "ideaIds is only valid for the 'planner' workflow"],
    ['planner', { seedPrompt: 'x' }, "seedPrompt is only valid for the 'launch' workflow"],
    ['planner', { sessionId: '' }, 'sessionId is required'],
  ] as const) {
    // The cast hides `taskIds` and `sessionId` from the type only; at run time they still reach
    // the helper.
    await expect(launch(name, given as LaunchOptions)).rejects.toThrow(reason);
  }
  expect(db.prepare('SELECT * FROM workflow_runs').all()).toEqual([]);
});

test('a run that cannot be hosted has failed, and one whose worktree is gone never begins', async () => {
  const { db, launch, addSession, session } = await launching();
  const inPlace = await addSession('here', { inPlace: true });
  // Hosting comes after the insert, so this refusal leaves a row behind, moved from `starting` to
  // `failed` with the message as its reason.
  await expect(launch('planner', { sessionId: inPlace.id })).rejects.toThrow('(in-place)');
  expect(db.prepare('SELECT status, error_message AS reason FROM workflow_runs').all()).toEqual([
    { status: 'failed', reason: expect.stringContaining('(in-place)') },
  ]);
  // The other session is used here, as its worktree is looked for before any row is created.
  rmSync(session.worktreePath, { recursive: true });
  await expect(launch('planner')).rejects.toThrow('The worktree of this session is gone');
});

test('a run that is started again does exactly what the failed one did', async () => {
  const { db, launch } = await launching();
  const ideaIds = ['one', 'two'];
  const { runId } = await launch('planner', { ideaIds, tuningLevel: 'efficient' });
  const first = selectRun(db, runId)!;
  const options = restartOptions(db, first);
  // `baseline` keeps the restart from drawing a variant anew, and both ideas come back in their
  // order along with the tuning level.
  expect(options).toMatchObject({ baseline: true, ideaIds, frozenSpec: { tuningLevel: 'efficient' } });
  // The frozen spec is not the planner definition as it stands, so starting again from the
  // definition would not repeat the first run.
  expect(JSON.parse(options.frozenSpec!.specJson)).not.toEqual(WORKFLOW_DEFINITIONS.planner);
});
