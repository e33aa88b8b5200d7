/*
 * Checks how a step and its context become the options of one spawn, and how the end of that spawn
 * becomes the result of the step. No agent is started: a fake spawner records what it is given and
 * lets a callback decide how the turn ends. The tests run a step and then look at the recorded
 * spawns, the result, or both; prompts are checked by fragments only. Runners are built inside the
 * tests, as one keeps answers from step to step. The last test needs no runner and asks for the
 * disallowed tools of a workflow directly.
 */
import { expect, test } from 'vitest';
import { agentStep, lanesStep, workflowOf } from '../../../../test/builders/scriptedWalk';
import type { CliSpawnOptions, CliSpawnOutcome } from '../../services/panels/cli/cliContract';
import type { StepContext } from './controllerTypes';
import { createRunDirectives } from './runDirectives';
import { programmaticDisallowedTools, SpawnStepRunner, type SpawnStepRunnerOptions } from './spawnStepRunner';

const ctx: StepContext = { runId: 'run-1', phaseId: 'p1', stepIndex: 0, attempt: 1 };

/**
 * Hands out the live `spawns` array, which fills as steps run, so it can be read after them.
 * Without `spawn` each turn succeeds with 'done'.
 */
function runner(
  options: Partial<SpawnStepRunnerOptions> = {},
  spawn?: () => Promise<CliSpawnOutcome | void>,
) {
  const spawns: CliSpawnOptions[] = [];
  const spawner = {
    spawnCliProcess: async (spawned: CliSpawnOptions) => {
      // Recorded before the outcome is known, so a turn that fails leaves its options behind too.
      spawns.push(spawned);
      return spawn ? spawn() : { resultText: 'done' };
    },
  };
  const identity = { panelId: 'run-1', sessionId: 'run-1', runId: 'run-1', worktreePath: '/work/tree' };
  const steps = new SpawnStepRunner(spawner, {
    ...identity,
    workflowName: 'planner',
    // The overrides are spread after this, so a test can replace any default.
    agentPermissionMode: () => 'auto',
    ...options,
  });
  return { steps, spawns };
}

test('a step is one turn of an agent that knows only its step', async () => {
  const { steps, spawns } = runner();
  expect(await steps.runStep(agentStep('epics'), ctx)).toEqual({ status: 'ok', resultText: 'done' });
  // `toEqual` passes over undefined keys but fails on any other extra one, so a new spawn option
  // that is set for plain steps must be added here.
  expect(spawns).toEqual([
    {
      panelId: 'run-1',
      sessionId: 'run-1',
      runId: 'run-1',
      worktreePath: '/work/tree',
      prompt: expect.stringContaining('(id: `epics`)'),
      hidePromptFromTranscript: true,
      endsWithTurn: true,
      agentPermissionMode: 'auto',
      agentInvocationStepId: 'epics',
      agentProvider: 'claude',
      agentRuntime: 'claude-sdk',
      disallowedTools: [],
      standardServiceTier: true,
      disableUserCodexPlugins: true,
    },
  ]);
});

test('the agent of a lane works under a key and in a build folder of its own', async () => {
  // Echoes the slot into the environment, so SLOT '2' below proves that `laneSlot` 2 was the one
  // resolved.
  const laneBuildSlots = { resolve: async (slot: number) => ({ env: { SLOT: `${slot}` } }) };
  const { steps, spawns } = runner({ laneBuildSlots } as object);
  const lane = { ...ctx, item: { id: 't1' }, spawnKey: 'run-1:t1', laneSlot: 2 };
  await steps.runStep(
    { id: 'implement', agent: 'implement' },
    { ...lane, loopbackFeedback: 'close on Escape' },
  );
  expect(spawns[0]).toMatchObject({ spawnKey: 'run-1:t1', laneEnv: { SLOT: '2' } });
  expect(spawns[0]?.prompt).toContain('close on Escape');
});

test('what people say reaches every later agent of a step, what the supervisor says only the next', async () => {
  const { stepGuidance, retryGuidance } = createRunDirectives();
  const { steps, spawns } = runner({
    stepGuidance: (stepId) => stepGuidance.get(stepId),
    retryGuidance: (stepId) => {
      // The runner only asks; taking the entry out is up to the function it is given.
      const text = retryGuidance.get(stepId);
      retryGuidance.delete(stepId);
      return text;
    },
  });
  stepGuidance.set('tasks', 'use tabs');
  retryGuidance.set('tasks', 'read the log');
  // 'epics' goes first to show that another step neither hears the guidance for 'tasks' nor uses
  // it up.
  for (const id of ['epics', 'tasks', 'tasks']) await steps.runStep(agentStep(id), ctx);
  const told = spawns.map(({ prompt }) =>
    ['use tabs', 'read the log'].filter((text) => prompt.includes(text)),
  );
  expect(told).toEqual([[], ['use tabs', 'read the log'], ['use tabs']]);
});

test('an agent may work at another provider than its run', async () => {
  const { steps, spawns } = runner({
    model: 'opus',
    // Undefined for 'tasks' leaves that step on the provider and model of the run, here 'opus'.
    resolveStepAgent: (agentKey) =>
      agentKey === 'epics' ? { runtime: 'codex-sdk', providerModel: 'gpt-x', effort: 'max' } : undefined,
  });
  await steps.runStep(agentStep('epics'), ctx);
  await steps.runStep(agentStep('tasks'), ctx);
  expect(spawns).toMatchObject([
    { agentProvider: 'codex', agentRuntime: 'codex-sdk', model: 'gpt-x' },
    { agentProvider: 'claude', agentRuntime: 'claude-sdk', model: 'opus' },
  ]);
  expect(spawns[0]).not.toHaveProperty('reasoningEffort'); // no such effort there
  expect(spawns.map(({ prompt }) => prompt.includes('# Runtime adapter: Codex'))).toEqual([true, false]);
});

test.each([
  ['a failure', 'boom', { status: 'failed', error: 'boom' }],
  ['a limit', 'Claude AI usage limit reached|1', { status: 'failed', systemic: true, provider: 'claude' }],
])('%s is an answer', async (_, message, expected) => {
  const { steps } = runner({}, () => Promise.reject(new Error(message)));
  const result = await steps.runStep(agentStep('epics'), ctx);
  expect(result).toMatchObject(expected);
  // `toMatchObject` tolerates extra keys, so a plain 'boom' wrongly marked systemic would slip
  // through without this line.
  expect('systemic' in result).toBe('systemic' in expected);
});

test('an agent that a canceled run has stopped did neither fail nor finish', async () => {
  // A stopped agent may end without a result or with an error; the first passes the check after
  // the spawn, the second the one in the catch.
  for (const end of [() => Promise.resolve(), () => Promise.reject(new Error('killed'))]) {
    const cancel = new AbortController();
    const { steps } = runner({}, () => {
      // Canceling only once the spawn is under way gets past the check before it, which would
      // otherwise answer first.
      cancel.abort();
      return end();
    });
    const canceled = { ...ctx, signal: cancel.signal };
    expect(await steps.runStep(agentStep('epics'), canceled)).toEqual({ status: 'aborted' });
  }
});

// The last column lists the arguments of each look at the stored review: `[]` means nobody looked,
// `[undefined]` one look without a time bound. A review of blanks counts as none.
test.each([
  ['the review that the walk means', { reviewMarkdown: 'AR-1 is meant' }, 'AR-1 is meant', []],
  [
    'the stored one that people saw',
    { reviewReportedSinceMs: 2000 },
    'AR-2 is stored',
    [{ reportedSinceMs: 2000 }],
  ],
  ['the stored one', { reviewMarkdown: ' ' }, 'AR-2 is stored', [undefined]],
])('a revision quotes %s', async (_, revision, quoted, reads) => {
  const asked: unknown[] = [];
  const { steps, spawns } = runner({
    adversarialReviewMarkdown: (options) => {
      asked.push(options);
      return 'AR-2 is stored';
    },
  });
  await steps.runStep(agentStep('epics'), {
    ...ctx,
    gateRevision: { gateStepId: 'approve-design', ...revision },
  });
  expect(spawns[0]?.prompt).toContain(quoted);
  expect(asked).toEqual(reads);
});

test('only where the walk has results looked at itself, agents must not ask for it', () => {
  const tool = 'mcp__halvoran__halvoran_request_verification';
  // Both workflows have lanes with 'implement', so the inner step 'visual-verify' alone makes the
  // difference.
  expect(programmaticDisallowedTools(workflowOf(lanesStep(['implement', 'visual-verify'])))).toEqual([tool]);
  expect(programmaticDisallowedTools(workflowOf(lanesStep(['implement'])))).toEqual([]);
});
