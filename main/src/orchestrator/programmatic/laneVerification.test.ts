/*
 * Runs whole sprints with scripted agents and lanes to check how a lane gets its visual verdict.
 * sprintOf builds the chain implement, task-verify, visual-verify and records requests, cards,
 * lane writes and agent turns, which the tests compare after the run. No visual-verify turn shows
 * up in the expected turns: the lane waits at the gate instead.
 */
import { expect, test } from 'vitest';
import {
  lanesStep,
  scriptedLanes,
  scriptedWalk,
  type WalkScript,
  workflowOf,
} from '../../../../test/builders/scriptedWalk';
import type {
  EnqueueResult,
  LaneFailure,
  LaneTriageOutcome,
  VisualGate,
  VisualGateVerdict,
  VisualVerificationRequest,
} from './controllerTypes';

const task = { version: 1, summary: 'The dialog', behaviors: [] };
/**
 * The description sits as JSON in a fenced block under its own heading; the tests expect the same
 * object back in the request.
 */
const passes = `VERDICT: PASS\n\n## Visual verification task\n\n\`\`\`json\n${JSON.stringify(task)}\n\`\`\``;
/**
 * Just the section on fix guidance may reach the implementer, so the section after it is there to
 * be left out.
 */
const FAILS = 'VERDICT: FAIL\n\n## Fix guidance\n\n- close on Escape\n\n## Other\n\nnothing';

interface Sprint {
  items?: string[];
  /** What the verifier of each task says, one answer for each turn. */
  says: (string | null)[];
  /**
   * Used up one for each wait at the gate; once the list is empty, each further wait gets
   * 'advance'.
   */
  verdicts?: VisualGateVerdict[];
  enqueue?: EnqueueResult;
  gate?: Partial<VisualGate> | undefined;
  /**
   * Spread last over the scripted host, so an entry here replaces the default of the same name as
   * a whole. To change single gate methods, use `gate`.
   */
  host?: WalkScript['host'];
  signal?: AbortSignal;
}

function sprintOf({ items = ['t1'], says, verdicts = [], enqueue, gate, host, signal }: Sprint) {
  const back = (id: string) => ({ id, agent: id, loopback: 'implement' });
  const lanes = scriptedLanes(items);
  const requests: VisualVerificationRequest[] = [];
  const cards: string[] = [];
  const walk = scriptedWalk(
    workflowOf(lanesStep(['implement', back('task-verify'), back('visual-verify')])),
    {
      agents: { 'task-verify': says },
      signal,
      host: {
        fanOut: lanes.driver,
        visualGate: {
          isActive: () => true,
          awaitVerdict: async () => verdicts.shift() ?? { kind: 'advance' },
          ...gate,
        },
        // Requests are recorded before the answer is chosen, so a skipped one is in the list too.
        enqueueVisualVerification: async (request) => {
          requests.push(request);
          return enqueue ?? { outcome: 'enqueued', requestId: 'vr_1' };
        },
        // Cards of a lane begin with its task reference and cards of the whole run with "run",
        // which lets the tests tell them apart in one list.
        reportVerificationSkipped: ({ laneTaskRef, reason }) => void cards.push(`${laneTaskRef}: ${reason}`),
        reportNoVerifiableModality: ({ reason }) => void cards.push(`run: ${reason}`),
        ...host,
      },
    },
  );
  // Gives turns as 'implement#2', the step and its attempt, in the order in which they were made.
  const tries = () => walk.turns.map(({ stepId, attempt }) => `${stepId}#${attempt}`).join(' ');
  return { walk, lanes, requests, cards, tries };
}

test('the verifier says what to look at, and the lane waits for the verdict', async () => {
  const sprint = sprintOf({ says: [passes] });
  await sprint.walk.run();
  expect(sprint.tries()).toBe('implement#1 task-verify#1');
  expect(sprint.requests).toEqual([{ runId: 'run-1', task, laneTaskRef: 't1', attempt: 1 }]);
  expect(sprint.lanes.writes.slice(-2)).toEqual(['t1 awaiting-verify', 't1 integrated']);
  // The way to interrupt a waiting lane must be gone once the wait is over.
  expect(sprint.walk.directives.laneInterrupts.size).toBe(0);
});

test('what was found wrong goes to the next implementer, whoever found it', async () => {
  const sprint = sprintOf({
    says: [FAILS, passes],
    verdicts: [{ kind: 'loopback', attempt: 3, feedback: 'the button is hidden' }],
  });
  await sprint.walk.run();
  // The verifier sends the lane back after attempt 1 and the visual verdict after attempt 2, so
  // both loops count on the same attempts.
  expect(sprint.tries()).toBe(
    'implement#1 task-verify#1 implement#2 task-verify#2 implement#3 task-verify#3',
  );
  expect(sprint.walk.turns.flatMap(({ loopbackFeedback }) => loopbackFeedback ?? [])).toEqual([
    '- close on Escape',
    'the button is hidden',
  ]);
  // The failed first attempt asks for no visual check. Two scripted answers serve three verifier
  // turns here, so the last one is given again.
  expect(sprint.requests.map(({ attempt }) => attempt)).toEqual([2, 3]);
});

test('a verifier who forgets the description is asked once more', async () => {
  const mended = sprintOf({ says: ['VERDICT: PASS', passes] });
  await mended.walk.run();
  // Asking again is no new attempt: task-verify#1 appears twice and the implementer is not sent
  // back.
  expect(mended.tries()).toBe('implement#1 task-verify#1 task-verify#1');
  expect(mended.walk.turns.map(({ contractError }) => contractError?.includes('Not applicable'))).toEqual([
    undefined,
    undefined,
    true,
  ]);
  expect(mended.lanes.ends()).toEqual(['t1 integrated']);

  // An empty object is valid JSON but no description. After the second such answer the lane fails,
  // while the run itself still completes.
  const never = sprintOf({ says: ['VERDICT: PASS\n\n## Visual verification task\n\n```json\n{}\n```'] });
  expect((await never.walk.run()).outcome).toBe('completed');
  expect(never.tries()).toBe('implement#1 task-verify#1 task-verify#1');
  expect(never.lanes.ends()).toEqual(['t1 failed']);
});

test('a request that the verifier made by itself is waited for', async () => {
  // The answer has no description, yet a live request for the lane is enough: nothing is enqueued
  // and the verifier is not asked again.
  const sprint = sprintOf({ says: ['VERDICT: PASS'], gate: { hasLiveRequestForLane: () => true } });
  await sprint.walk.run();
  expect(sprint.requests).toEqual([]);
  expect(sprint.lanes.writes).toContain('t1 awaiting-verify');
});

test.each([
  ['nothing can be seen', { says: ['VERDICT: PASS\n\nVisual verification: not applicable'] }, []],
  [
    'nobody wants it',
    { says: [passes], enqueue: { outcome: 'skipped', reason: 'verification-disabled' } },
    [],
  ],
  ['the run does without it', { says: ['VERDICT: PASS'], gate: { isActive: () => false } }, []],
  [
    'it cannot be had at the moment',
    { says: [passes], enqueue: { outcome: 'skipped', reason: 'scheduler-unavailable' } },
    ['t1: scheduler-unavailable', 't2: scheduler-unavailable'],
  ],
  [
    'no lane can have it',
    { says: [passes], enqueue: { outcome: 'skipped', reason: 'needs a verification runbook' } },
    ['run: needs a verification runbook'],
  ],
  [
    'the run is known to do without it',
    {
      says: ['VERDICT: PASS'],
      host: { resolveVerificationPosture: async () => ({ kind: 'unavailable', reason: 'no screen' }) },
    },
    ['run: no screen'],
  ],
] satisfies [string, Sprint, string[]][])('no lane waits for a verdict when %s', async (_, sprint, cards) => {
  // Two lanes show how cards are counted: an outage of the scheduler gives one card for each lane,
  // a missing runbook one for the run.
  const { walk, lanes, cards: filed } = sprintOf({ items: ['t1', 't2'], ...sprint });
  await walk.run();
  // Sorted because the order in which the two lanes finish is not what is tested.
  expect(lanes.ends().sort()).toEqual(['t1 integrated', 't2 integrated']);
  expect(lanes.writes.join()).not.toContain('awaiting-verify');
  expect(filed).toEqual(cards);
});

test('a verifier without a last word leaves a gap that people see', async () => {
  const { walk, cards } = sprintOf({ says: [null] });
  await walk.run();
  expect(cards).toEqual([expect.stringContaining('no result text')]);
});

test('a lane that its verdict has failed may be rescued, but never waits for a limit', async () => {
  const consults: LaneFailure[] = [];
  const revived: string[] = [];
  const run = async (outcome: LaneTriageOutcome) => {
    const sprint = sprintOf({
      says: [passes],
      verdicts: [{ kind: 'failed' }],
      host: {
        // The comma expression notes the failure and then returns the outcome given to this run.
        triageLaneFailure: async (failure) => (consults.push(failure), outcome),
        awaitSystemicPause: async () => 'retry',
      },
    });
    sprint.lanes.driver.reviveLane = ({ itemId }) => void revived.push(itemId);
    await sprint.walk.run();
    return sprint;
  };
  const rescued = await run({ kind: 'rescue', targetStepId: 'implement', guidance: 'g', adjusted: false });
  // The step named is 'awaiting-verify', the state in which the lane failed, and not a step of its
  // chain.
  expect(consults).toMatchObject([{ failureKind: 'merge-gate', stepId: 'awaiting-verify' }]);
  expect(revived).toEqual(['t1']);
  // The one 'failed' verdict is used up by then, so the second wait advances and the lane is
  // integrated.
  expect(rescued.lanes.ends()).toEqual(['t1 integrated']);

  const limited = await run({ kind: 'systemic', error: 'usage limit reached' });
  // The host would answer a pause with 'retry', so a single pass through the chain shows that the
  // lane did not go that way.
  expect(limited.tries()).toBe('implement#1 task-verify#1');
});

/** Answers only when nobody waits any more. */
const untilAborted: VisualGate['awaitVerdict'] = ({ signal }) =>
  new Promise((resolve) => signal.addEventListener('abort', () => resolve({ kind: 'aborted' })));

test('a lane that waits can be sent back, and ends with its run', async () => {
  let waits = 0;
  const rewound = sprintOf({
    says: [passes],
    gate: {
      awaitVerdict: (wait) => {
        waits += 1;
        if (waits > 1) return Promise.resolve({ kind: 'advance' });
        // Put off until the wait has been returned, so that the lane's interrupt is in place when
        // it is called. The rewind target is set first, because the interrupted lane looks for it.
        setImmediate(() => {
          rewound.walk.directives.laneRewinds.set('t1', 'implement');
          rewound.walk.directives.laneInterrupts.get('t1')?.();
        });
        return untilAborted(wait);
      },
    },
  });
  await rewound.walk.run();
  // After a rewind the attempts count from 1 again, unlike after a loopback.
  expect(rewound.tries()).toBe('implement#1 task-verify#1 implement#1 task-verify#1');

  const cancel = new AbortController();
  const canceled = sprintOf({
    says: [passes],
    signal: cancel.signal,
    gate: {
      awaitVerdict: (wait) => {
        setImmediate(() => cancel.abort());
        return untilAborted(wait);
      },
    },
  });
  expect((await canceled.walk.run()).outcome).toBe('canceled');
  expect(canceled.walk.directives.laneInterrupts.size).toBe(0);
  // A canceled lane is given no end, neither integrated nor failed.
  expect(canceled.lanes.ends()).toEqual([]);
});
