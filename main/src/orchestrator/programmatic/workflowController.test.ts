/*
 * Plays whole workflow walks against a scripted host and compares what the walk left behind. Each
 * test builds a workflow and a script of agent answers and gate answers, runs the walk, and then
 * reads its timeline, results, turns, gates and log. An agent answer that starts with "!" is a
 * failure whose error is the rest of the text, and a lone scripted failure stands for every
 * further try of that step. Host functions given in a script take the place of the builder's own,
 * which is how triage, pauses, waits and errors are brought in.
 */
import { expect, test } from 'vitest';
import {
  agentStep,
  gateStep,
  scriptedWalk,
  type WalkScript,
  workflowOf,
} from '../../../../test/builders/scriptedWalk';
import type { StepRunResult, TriageDecision } from './controllerTypes';
import { MAX_STEP_LOOPBACKS } from './workflowController';

/**
 * The `systemic` flag is what sends this failure to a pause instead of letting it count as a
 * used-up try.
 */
const limit: StepRunResult = { status: 'failed', error: 'usage limit reached', systemic: true };

test('steps run one after another, phase by phase, and each is reported once', async () => {
  const walk = scriptedWalk(workflowOf([agentStep('a'), agentStep('b')], [agentStep('c')]));
  const result = await walk.run();
  expect(result.outcome).toBe('completed');
  // Strict order proves that nothing overlaps: b does not start until a is done, and the second
  // phase waits for the first.
  expect(walk.timeline).toEqual(['a running', 'a done', 'b running', 'b done', 'c running', 'c done']);
  expect(walk.results).toEqual(result.steps);
  // The index starts again at 0 in each phase, so c is `p2/0` and not `p2/2`.
  expect(walk.turns.map(({ phaseId, stepIndex }) => `${phaseId}/${stepIndex}`)).toEqual([
    'p1/0',
    'p1/1',
    'p2/0',
  ]);
});

test('a step that fails is tried again as often as it says, then ends the run or is left out', async () => {
  const script: WalkScript = { agents: { a: ['!first', '!second'] } };
  const required = scriptedWalk(workflowOf(agentStep('a', { retries: 1 }), agentStep('b')), script);
  expect(await required.run()).toMatchObject({ outcome: 'failed', failedStepId: 'a' });
  // One retry makes two attempts, and the result keeps only the error of the last one.
  expect(required.results).toEqual([
    { stepId: 'a', phaseId: 'p1', outcome: 'failed', attempts: 2, error: 'second' },
  ]);

  // Without `retries` the first failure already settles the step, so '!second' is not reached
  // here; being optional, the step is skipped and b still runs.
  const optional = scriptedWalk(workflowOf(agentStep('a', { optional: true }), agentStep('b')), script);
  expect((await optional.run()).outcome).toBe('completed');
  expect(optional.timeline).toEqual(['a running', 'a skipped', 'b running', 'b done']);
});

test('the supervisor may grant more tries, and after them people decide', async () => {
  const consults: boolean[] = [];
  const triageFailure = async (
    _step: unknown,
    _ctx: unknown,
    _error: unknown,
    { retryAvailable }: { retryAvailable: boolean },
  ): Promise<TriageDecision> => {
    // Records whether another try was still on offer at each consultation, so the test can see
    // when the allowance ran out.
    consults.push(retryAvailable);
    return retryAvailable ? 'retry' : 'escalate';
  };
  const walk = scriptedWalk(workflowOf(agentStep('a'), agentStep('b')), {
    agents: { a: ['!no'] },
    host: { triageFailure },
  });
  expect((await walk.run()).outcome).toBe('completed');
  // Each failed attempt brings one consultation. Four attempts therefore give three offers of a
  // retry and a last one without, which is the one that escalates to the gate.
  expect(consults).toEqual([...Array.from({ length: MAX_STEP_LOOPBACKS }, () => true), false]);
  expect(walk.gates).toMatchObject([{ stepId: 'a', failure: { error: 'no', attempts: 4 } }]);
  expect(walk.results[0]).toMatchObject({ outcome: 'skipped', attempts: 4, error: 'no' });

  // Emptied in place, because `triageFailure` keeps writing to this same array.
  consults.length = 0;
  const optional = scriptedWalk(workflowOf(agentStep('a', { optional: true })), {
    agents: { a: ['!no'] },
    host: { triageFailure },
  });
  await optional.run();
  // An optional step gets a single consultation. Its second failure leaves it out without asking
  // the supervisor or a person.
  expect(consults).toEqual([true]);
  expect(optional.timeline).toEqual(['a running', 'a done', 'a running', 'a skipped']);
});

test('at the gate of a failed step, "revise" tries it again with the note and "reject" ends the run', async () => {
  const walk = scriptedWalk(workflowOf(agentStep('a'), agentStep('b')), {
    agents: { a: ['!no', 'better', 'never'] },
    gates: { a: ['revise'] },
    host: { triageFailure: async () => 'escalate', readGateResolutionNote: () => 'use tabs' },
  });
  expect((await walk.run()).outcome).toBe('completed');
  // The three turns are a, a again and b. Only the repeated try carries the note; it must not leak
  // into the next step.
  expect(walk.turns.map(({ gateRevision }) => gateRevision?.note)).toEqual([
    undefined,
    'use tabs',
    undefined,
  ]);

  const rejected = scriptedWalk(workflowOf(agentStep('a'), agentStep('b')), {
    agents: { a: ['!no'] },
    gates: { a: ['reject'] },
    host: { triageFailure: async () => 'escalate' },
  });
  // Rejecting at the gate of a failed step gives `failed`, whereas rejecting finished work at an
  // ordinary gate gives `rejected`.
  expect(await rejected.run()).toMatchObject({ outcome: 'failed', failedStepId: 'a' });
});

test('a condition of the environment costs no try, until somebody stops waiting', async () => {
  const pauses: string[] = [];
  const verdicts = ['retry', 'retry', 'giveup'] as const;
  const walk = scriptedWalk(workflowOf(agentStep('epics'), agentStep('tasks', { optional: true })), {
    agents: { epics: [limit, limit, 'fine'], tasks: [limit] },
    host: {
      triageFailure: async () => 'fail',
      awaitSystemicPause: async (step, _ctx, _error, info) => {
        pauses.push(`${step.id} ${info?.blockedAgentKeys}`);
        // The push above comes first, so the first pause reads index 0. The third reads 'giveup',
        // after which no further pause is asked for.
        return verdicts[pauses.length - 1]!;
      },
    },
  });
  expect((await walk.run()).outcome).toBe('completed');
  expect(pauses).toEqual(['epics epics', 'epics epics', 'tasks tasks']);
  // epics ran three times but counts one attempt, since both waits ended in 'retry'. For tasks the
  // wait was given up, so the failure counted, triage said 'fail' and the optional step was
  // skipped.
  expect(walk.results).toMatchObject([
    { outcome: 'done', attempts: 1 },
    { outcome: 'skipped', attempts: 1 },
  ]);
});

test('a gate opens after its own agent and its answer decides where the walk goes', async () => {
  const definition = workflowOf(
    agentStep('plan'),
    agentStep('draw', { human: true, loopback: 'plan' }),
    agentStep('build'),
  );
  const forgotten: string[][] = [];
  const revised = scriptedWalk(definition, {
    gates: { draw: ['revise', 'approve'] },
    host: {
      // A fixed clock lets the time in the revision be compared exactly.
      now: () => 1000,
      readGateResolutionNote: () => 'use tabs',
      // `push` returns the new length; `void` drops it so that the host function returns nothing.
      forgetStepResults: (stepIds) => void forgotten.push(stepIds),
    },
  });
  expect((await revised.run()).outcome).toBe('completed');
  expect(revised.order()).toBe('plan draw plan draw build');
  // Going back to plan makes the stored results of every step from there up to the gate stale,
  // draw included.
  expect(forgotten).toEqual([['plan', 'draw']]);
  const revision = { gateStepId: 'draw', note: 'use tabs', reviewReportedSinceMs: 1000 };
  // Both repeated steps receive the revision, since the person's note concerns the whole stretch.
  // Once the gate is approved, build starts without it.
  expect(revised.turns.map(({ gateRevision }) => gateRevision)).toEqual([
    undefined,
    undefined,
    revision,
    revision,
    undefined,
  ]);

  const rejected = scriptedWalk(definition, { gates: { draw: ['reject'] } });
  expect(await rejected.run()).toMatchObject({ outcome: 'rejected', failedStepId: 'draw' });
  // The agent of draw did finish, so its step stays done although the person turned the work down.
  expect(rejected.timeline.at(-1)).toBe('draw done');

  const failed = scriptedWalk(definition, { agents: { draw: ['!no'] } });
  expect((await failed.run()).outcome).toBe('failed');
  // No question is put to people about work that its agent failed to deliver.
  expect(failed.gates).toEqual([]);
});

test('a revision without a place to go back to asks the same step again', async () => {
  const walk = scriptedWalk(workflowOf(agentStep('draw', { human: true })), {
    gates: { draw: ['revise', 'approve'] },
  });
  await walk.run();
  expect(walk.order()).toBe('draw draw');
  // The gate has to open again after the second try, or the revised work would pass unseen.
  expect(walk.gates).toHaveLength(2);
});

test('the walk waits for blocking items before each step, except the one that settles them', async () => {
  const waits: string[] = [];
  const walk = scriptedWalk(
    workflowOf(
      agentStep('a'),
      agentStep('address-review', { consumesBlockingReviewItems: true }),
      gateStep('g'),
    ),
    {
      host: {
        // Notes the latest timeline entry, which tells before which step the wait took place; the
        // comma expression then answers 'proceed'.
        awaitBlockingReviewItems: async () => (waits.push(walk.timeline.at(-1) ?? 'start'), 'proceed'),
      },
    },
  );
  await walk.run();
  // Three steps but two waits: before a, and before g. Waiting ahead of address-review would block
  // the very step that consumes the items.
  expect(waits).toEqual(['start', 'address-review done']);
});

test('people can leave out a step until the walk comes to it', async () => {
  const walk = scriptedWalk(workflowOf(agentStep('a'), agentStep('b'), gateStep('g'), agentStep('c')), {
    agents: ({ stepId }) => {
      // The ids are added while a is already running. It is too late for a, which finishes, but in
      // time for b and the gate g.
      if (stepId === 'a') for (const id of ['a', 'b', 'g']) walk.directives.userSkippedStepIds.add(id);
      return null;
    },
  });
  await walk.run();
  expect(walk.order()).toBe('a c');
  expect(walk.gates).toEqual([]);
  // Zero attempts and `deliberate` set a step that people left out apart from one that was skipped
  // after failing.
  expect(walk.results[1]).toEqual({
    stepId: 'b',
    phaseId: 'p1',
    outcome: 'skipped',
    attempts: 0,
    error: 'skipped by operator',
    deliberate: true,
  });
});

test('a failed check of the whole sprint shows as failed, and the steps that mend it run', async () => {
  const answer =
    'VERDICT: FAIL\n\n## Checks\n\n- `npm test`: fails\n\n## Failures\n\n- dialog stays open\n- other';
  const walk = scriptedWalk(workflowOf(agentStep('sprint-verify'), agentStep('address-review')), {
    agents: { 'sprint-verify': [answer] },
  });
  expect((await walk.run()).outcome).toBe('completed');
  expect(walk.timeline[1]).toBe('sprint-verify failed');
  // The error is the first entry under "Failures", not the failed command listed under "Checks".
  // The walk still completes, because address-review comes after to mend it.
  expect(walk.results[0]).toMatchObject({ outcome: 'failed', error: 'dialog stays open', deliberate: true });
  expect(walk.order()).toBe('sprint-verify address-review');
});

/**
 * Two phases with a gate in each; only the second gate has a place to go back to. The tests of
 * resuming share it.
 */
const planner = workflowOf(
  [agentStep('context'), gateStep('approve-idea')],
  [agentStep('expand-spec'), gateStep('approve-design', { loopback: 'expand-spec' }), agentStep('epics')],
);

// The columns are the title, where to resume, what is finished, which agents run, and how many
// waits there are. In the third row context, approve-idea, approve-design and epics wait, which
// makes 4, while the finished expand-spec neither waits nor runs. An unknown id starts from the
// beginning and passes over only the finished steps.
test.each([
  ['at an agent', 'expand-spec', ['context', 'approve-idea'], 'expand-spec epics', 3],
  ['at a gate, which does not wait for its own question', 'approve-design', ['expand-spec'], 'epics', 1],
  ['past steps that finished later', 'context', ['expand-spec'], 'context epics', 4],
  ['at a step that the workflow no longer has', 'gone', ['context'], 'expand-spec epics', 4],
])('a walk resumes %s', async (_, resumeFromStepId, completedStepIds, order, waits) => {
  let waited = 0;
  const walk = scriptedWalk(planner, {
    resumeFromStepId,
    completedStepIds,
    host: { awaitBlockingReviewItems: async () => ((waited += 1), 'proceed') },
  });
  expect((await walk.run()).outcome).toBe('completed');
  expect(walk.order()).toBe(order);
  expect(waited).toBe(waits);
});

test('a resumed walk does finished steps again when a person asks for it', async () => {
  const walk = scriptedWalk(planner, {
    resumeFromStepId: 'approve-design',
    completedStepIds: ['context', 'approve-idea', 'expand-spec'],
    gates: { 'approve-design': ['revise', 'approve'] },
  });
  await walk.run();
  // expand-spec was finished before the resume, yet "revise" leads back to it. Being in
  // `completedStepIds` must not make the walk pass over it then.
  expect(walk.order()).toBe('expand-spec epics');
});

test('canceling ends the walk where it is', async () => {
  const definition = workflowOf(agentStep('a'), gateStep('g'), agentStep('b'));
  const before = scriptedWalk(definition, { signal: AbortSignal.abort() });
  // No step has a result, yet the one at which the walk stopped is still named.
  expect(await before.run()).toEqual({ outcome: 'canceled', steps: [], failedStepId: 'a' });

  const byAgent = scriptedWalk(definition, { agents: { a: [{ status: 'aborted' }] } });
  expect(await byAgent.run()).toMatchObject({ outcome: 'canceled', failedStepId: 'a' });
  // An aborted agent leaves its step neither done nor failed in the timeline.
  expect(byAgent.timeline).toEqual(['a running']);

  const atGate = scriptedWalk(definition, { gates: { g: ['abort'] } });
  expect(await atGate.run()).toMatchObject({ outcome: 'canceled', failedStepId: 'g' });

  // Nobody whom the walk waits for has to notice.
  const cancel = new AbortController();
  const parked = scriptedWalk(definition, {
    signal: cancel.signal,
    host: {
      requestHumanGate: () => {
        // The abort is put off to a later turn of the event loop, so that it arrives while the
        // walk is already waiting at the gate.
        setImmediate(() => cancel.abort());
        // Never settles, so only the signal can end this wait.
        return new Promise(() => {});
      },
    },
  });
  expect(await parked.run()).toMatchObject({ outcome: 'canceled', failedStepId: 'g' });
});

test('a host that fails in side matters does not end the walk', async () => {
  const fail = () => {
    throw new Error('disk full');
  };
  const walk = scriptedWalk(workflowOf(agentStep('a'), gateStep('g', { optional: true })), {
    host: {
      reportStep: fail,
      recordStepResult: fail,
      shouldSkipHumanGate: fail,
      // Being async, this one rejects, while the others throw at once. Both ways of failing have
      // to be survived.
      awaitBlockingReviewItems: async () => fail(),
    },
  });
  expect((await walk.run()).outcome).toBe('completed');
  // When the question whether to skip the gate fails, the gate is asked all the same, even though
  // it is optional.
  expect(walk.gates).toHaveLength(1);
  expect(walk.log[0]).toContain('disk full');
});
