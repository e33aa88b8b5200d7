/*
 * Drives lanes of a fan-out from their first step to their end and checks which agents ran, under
 * which attempt, and how the lanes ended. A test describes its sprint to sprintOf, which joins
 * scripted agents, a lane driver and, where wanted, a supervisor into one walk. An agent's answer
 * that begins with "!" fails its step with the rest as the error. What people ask for goes into
 * walk.directives, before the run or from within an agent's turn. After walk.run() the test reads
 * the turns, the lane writes, the supervisor's consults and the log.
 */
import { expect, test } from 'vitest';
import type { FanOutInnerStep } from '../../../../shared/types/workflows';
import {
  lanesStep,
  scriptedLanes,
  scriptedWalk,
  type WalkScript,
  workflowOf,
} from '../../../../test/builders/scriptedWalk';
import type {
  FanOutDriver,
  LaneEndReading,
  LaneFailure,
  LaneTriageOutcome,
  StepRunResult,
} from './controllerTypes';

/**
 * Gives a step its way back to "implement". A chain may also name a step by a plain string; such a
 * step has no way back, so its first failure already exhausts the lane.
 */
const back = (id: string, more: Partial<FanOutInnerStep> = {}): FanOutInnerStep => ({
  id,
  agent: id,
  loopback: 'implement',
  ...more,
});
/**
 * "implement" points back at itself, which counts as a valid way back because the target may equal
 * the failed step. "code-review" is also judged by its text, while the other two pass or fail by
 * their status alone.
 */
const CHAIN = [back('implement'), back('code-review'), back('check')];

interface Lanes extends Pick<WalkScript, 'agents'> {
  chain?: (string | FanOutInnerStep)[];
  items?: string[];
  driver?: Partial<FanOutDriver>;
  /** What the supervisor answers, one after another; the last one stays. */
  triage?: (LaneTriageOutcome | undefined)[];
  host?: WalkScript['host'];
}

function sprintOf({ chain = CHAIN, items = ['t1'], driver, triage, host, agents }: Lanes) {
  const lanes = scriptedLanes(items, driver);
  const consults: LaneFailure[] = [];
  // Notes the failure before it answers, so consults also shows calls that end in giving up. An
  // undefined answer in the script becomes "give_up".
  const triageLaneFailure = async (failure: LaneFailure) => {
    consults.push(failure);
    return (triage!.length > 1 ? triage!.shift() : triage![0]) ?? ({ kind: 'give_up' } as const);
  };
  // The supervisor's key is set only when a test scripts one. Its mere presence changes how a lane
  // ends: without it, uncommitted changes are let through, because there is nobody to ask about
  // them.
  const walk = scriptedWalk(workflowOf(lanesStep(chain)), {
    agents,
    host: { fanOut: lanes.driver, ...(triage && { triageLaneFailure }), ...host },
  });
  return {
    walk,
    lanes,
    consults,
    // Covers the turns of all lanes in the order they ran, so with several items the lanes are
    // mixed.
    tries: () => walk.turns.map(({ stepId, attempt }) => `${stepId}#${attempt}`).join(' '),
  };
}

const rescue = (targetStepId: string, guidance = 'mend it'): LaneTriageOutcome => ({
  kind: 'rescue',
  targetStepId,
  guidance,
  adjusted: false,
});

test('a step that fails sends its lane back, twice at most', async () => {
  // The failure at attempt 1 raises the attempt to 2 and starts again at "implement"; "check" then
  // answers "fine".
  const once = sprintOf({ agents: { check: ['!red', 'fine'] } });
  await once.walk.run();
  expect(once.tries()).toBe('implement#1 code-review#1 check#1 implement#2 code-review#2 check#2');
  // The first pass makes four writes: the start as "running" and one for each of the three steps.
  // The number is written only from attempt 2 on.
  expect(once.lanes.writes.slice(4)).toEqual([
    't1 implement #2',
    't1 code-review #2',
    't1 check #2',
    't1 integrated #2',
  ]);

  // Attempts 1 and 2 loop back, and attempt 3 meets the cap of three, so the lane is exhausted and
  // fails.
  const always = sprintOf({ chain: [back('implement')], agents: { implement: ['!red'] } });
  await always.walk.run();
  expect(always.tries()).toBe('implement#1 implement#2 implement#3');
  expect(always.lanes.ends()).toEqual(['t1 failed']);
});

test('an optional step may fail, and one without a way back ends the lane', async () => {
  // "look" does have a way back, but an optional step that fails just moves the lane on. "verify"
  // has none and fails the lane at attempt 1.
  const { walk, lanes } = sprintOf({
    chain: ['implement', back('look', { optional: true }), 'verify'],
    agents: { look: ['!no screen'], verify: ['!red'] },
  });
  await walk.run();
  expect(walk.order()).toBe('t1:implement t1:look t1:verify');
  expect(lanes.ends()).toEqual(['t1 failed']);
});

test('a lane that throws fails alone', async () => {
  const { walk, lanes } = sprintOf({
    items: ['t1', 't2'],
    agents: ({ item }) => {
      if (item?.id === 't1') throw new Error('out of memory');
      return null;
    },
  });
  await walk.run();
  expect(lanes.ends()).toEqual(['t2 integrated', 't1 failed']);
});

test('a blocking review goes to the next implementer alone', async () => {
  const review = '## Findings\n\nNone.\n\n## Blocking\n\n- `a.ts:3`: loses data\n\nREVIEW: BLOCKING';
  const { walk } = sprintOf({ agents: { 'code-review': [review, 'REVIEW: CLEAN'] } });
  await walk.run();
  // The feedback holds the blocking section without the findings. It is kept for the step the lane
  // returns to and dropped once that step has run, so the second review gets none.
  expect(walk.turns.map(({ stepId, loopbackFeedback }) => [stepId, loopbackFeedback])).toEqual([
    ['implement', undefined],
    ['code-review', undefined],
    ['implement', '- `a.ts:3`: loses data'],
    ['code-review', undefined],
    ['check', undefined],
  ]);
});

// The number counts the turns of "implement": 2 means that the review sent the lane back. A listed
// defect blocks even without the verdict line, and the verdict line blocks even without a defect.
test.each([
  ['says nothing', null, 1],
  ['lost its last line', '## Blocking\n\n- `a.ts:3`: loses data', 2],
  ['lists nothing', '## Blocking\n\nNone.', 1],
  ['blocks without a reason', 'REVIEW: BLOCKING', 2],
])('a review that %s', async (_, review, passes) => {
  const { walk } = sprintOf({ agents: { 'code-review': [review, null] } });
  await walk.run();
  expect(walk.order().match(/implement/g)).toHaveLength(passes);
});

test('people send a lane back while its agent works, and it loses no attempt', async () => {
  const retired: string[][] = [];
  const { walk, lanes, tries } = sprintOf({
    items: ['t1', 't2'],
    // The current turn is already in walk.turns when its agent is asked, so a count of 1 means the
    // first time. Without this check the lane would be sent back again and again.
    agents: ({ item, stepId }) => {
      const isFirst =
        walk.turns.filter((turn) => turn.stepId === stepId && turn.item?.id === 't1').length === 1;
      if (item?.id !== 't1' || stepId !== 'check' || !isFirst) return null;
      walk.directives.laneRewinds.set('t1', 'implement');
      // This failure must not count: the lane looks for a rewind before it judges the result.
      return '!killed';
    },
    host: { retireLaneRequests: (_runId, taskIds) => void retired.push(taskIds) },
  });
  await walk.run();
  expect(tries()).not.toContain('#2');
  // Three steps before the rewind and the same three after it, all under attempt 1.
  expect(walk.turns.filter(({ item }) => item?.id === 't1')).toHaveLength(6);
  expect(walk.turns.filter(({ item }) => item?.id === 't2')).toHaveLength(3);
  expect(lanes.ends().sort()).toEqual(['t1 integrated', 't2 integrated']);
  expect(walk.directives.laneRewinds.size).toBe(0);
  // Each lane retires its old requests once when it starts; the third entry comes from the rewind
  // of t1.
  expect(retired).toEqual([['t1'], ['t2'], ['t1']]);
});

test.each([
  ['check', "which is AHEAD of the lane's current step"],
  ['gone', "which is not one of this fan-out's inner steps"],
])('a lane cannot be sent to "%s"', async (target, reason) => {
  // The request comes up while the lane stands at index 0. "check" is at index 2 and so ahead,
  // "gone" has no index. Both are refused, logged and forgotten, and the lane goes on as if nobody
  // had asked.
  const { walk } = sprintOf({
    agents: ({ stepId }) => {
      if (stepId === 'implement') walk.directives.laneRewinds.set('t1', target);
      return null;
    },
  });
  await walk.run();
  expect(walk.order()).toBe('t1:implement t1:code-review t1:check');
  expect(walk.log.join()).toContain(reason);
  expect(walk.directives.laneRewinds.size).toBe(0);
});

test('a step that people leave out is left out in every lane', async () => {
  const { walk, lanes } = sprintOf({ items: ['t1', 't2'] });
  walk.directives.userSkippedStepIds.add('implement').add('check');
  await walk.run();
  expect(walk.order()).toBe('t1:code-review t2:code-review');
  // The opening write already names the first step that will run, not the first of the chain.
  expect(lanes.writes[0]).toBe('t1 running code-review');
  expect(lanes.ends()).toEqual(['t1 integrated', 't2 integrated']);
});

test('the supervisor sends a lost lane back to work and tells all its agents what to do', async () => {
  const { walk, lanes, consults } = sprintOf({
    chain: ['implement', 'check'],
    agents: { check: ['!red', '!still red', 'fine'] },
    triage: [rescue('implement', 'use tabs'), rescue('check', 'run it alone')],
  });
  await walk.run();
  expect(lanes.ends()).toEqual(['t1 integrated']);
  // With no way back the lane is exhausted at once, hence attempt 1. A rescue does not raise that
  // number.
  expect(consults[0]).toEqual({
    itemId: 't1',
    stepId: 'check',
    attempt: 1,
    failureKind: 'inner-step',
    errorExcerpt: 'red',
    innerStepIds: ['implement', 'check'],
    stage: 'exhausted',
  });
  expect(consults[1]?.priorRescues).toEqual([
    { stepId: 'check', failureKind: 'inner-step', errorExcerpt: 'red', guidance: 'use tabs' },
  ]);
  // Guidance belongs to the lane, not to a step: both agents after the first rescue get "use
  // tabs", until the second rescue replaces it.
  expect(walk.turns.map(({ stepId, laneGuidance }) => `${stepId} ${laneGuidance}`)).toEqual([
    'implement undefined',
    'check undefined',
    'implement use tabs',
    'check use tabs',
    'check run it alone',
  ]);
});

test('before its last attempt a lane is judged once', async () => {
  // The first failure loops back without a consult; the one at attempt 2 asks early. This rescue
  // does use up an attempt, so "check" runs again as number 3, without "implement" before it.
  const steered = sprintOf({
    agents: { check: ['!red', '!red', 'fine'] },
    triage: [rescue('check', 'run it alone')],
  });
  await steered.walk.run();
  expect(steered.consults.map(({ stage, attempt }) => `${stage} ${attempt}`)).toEqual(['early 2']);
  expect(steered.tries()).toMatch(/ check#2 check#3$/);

  const accepted = sprintOf({ agents: { check: ['!red'] }, triage: [{ kind: 'accept', reason: 'flaky' }] });
  await accepted.walk.run();
  expect(accepted.tries()).toMatch(/ check#2$/);
  expect(accepted.lanes.ends()).toEqual(['t1 integrated']);

  // Giving up early does not end the lane. It takes its last attempt by the usual way back and is
  // asked about once more when that fails too.
  const left = sprintOf({ agents: { check: ['!red'] }, triage: [{ kind: 'give_up' }] });
  await left.walk.run();
  expect(left.consults.map(({ stage, attempt }) => `${stage} ${attempt}`)).toEqual([
    'early 2',
    'exhausted 3',
  ]);
  expect(left.lanes.ends()).toEqual(['t1 failed']);
});

test('only so many lanes of a sprint are rescued', async () => {
  const { walk, lanes, consults } = sprintOf({
    chain: ['build'],
    items: [...'abcdefghij'],
    // A lane passes as soon as it has guidance, so each rescue mends one lane. Of ten lanes eight
    // are rescued, and the last two fail without a consult.
    agents: ({ laneGuidance, item }) => (laneGuidance ? null : `!${item?.id} is red`),
    triage: [rescue('build')],
  });
  await walk.run();
  expect(consults).toHaveLength(8);
  expect(lanes.ends().filter((end) => end.endsWith('failed'))).toEqual(['i failed', 'j failed']);
});

test('lanes that wait for a lost one may be let go', async () => {
  const { walk, lanes, consults } = sprintOf({
    chain: ['build'],
    items: ['t1', 't2'],
    driver: { dependencies: () => new Map([['t2', ['t1']]]) },
    // t2 waits for t1, which never integrates; only the release lets t2 run.
    agents: ({ item }) => (item?.id === 't1' ? '!red' : null),
    triage: [{ kind: 'give_up', releaseDependents: true }],
  });
  await walk.run();
  expect(consults[0]?.dependents).toEqual(['t2']);
  expect(lanes.ends()).toEqual(['t1 failed', 't2 integrated']);
});

test('a supervisor that runs into a limit is asked once, and its lanes wait for the end of it', async () => {
  const paused: unknown[] = [];
  const { walk, lanes, consults } = sprintOf({
    chain: ['build'],
    items: ['t1', 't2', 't3'],
    // Agents fail until the pause has been recorded and pass afterwards, so all three lanes are
    // lost to begin with and can integrate after the retry.
    agents: ({ item }): string | StepRunResult | null => (paused.length === 0 ? `!${item?.id} is red` : null),
    triage: [{ kind: 'systemic', error: 'usage limit reached' }],
    host: {
      awaitSystemicPause: async (_step, _ctx, error, info) => {
        paused.push([error, info?.origin]);
        return 'retry';
      },
    },
  });
  await walk.run();
  expect(consults).toHaveLength(1);
  expect(paused).toEqual([['usage limit reached', 'triage']]);
  expect(lanes.ends()).toEqual(['t1 integrated', 't2 integrated', 't3 integrated']);
});

const nothing: LaneEndReading = {
  commit: { headAdvanced: true, dirty: false, dirtyPaths: [] },
  buildSlots: { kind: 'clean' },
};
const leftChanges: LaneEndReading = {
  ...nothing,
  commit: { headAdvanced: false, dirty: true, dirtyPaths: ['a.ts'] },
};
const leak: LaneEndReading = {
  ...nothing,
  buildSlots: { kind: 'leak', paths: ['.halvoran/build-slots/slot-0/a.o'] },
};

const probes = (...readings: LaneEndReading[]): Partial<FanOutDriver> => ({
  // The reading at the start is needed: without one the lane's end is not read at all, and nothing
  // could be objected to.
  readLaneStart: async () => ({ head: 'abc', dirtyPaths: [] }),
  readLaneEnd: async () => (readings.length > 1 ? readings.shift()! : readings[0]!),
});

test('changes that nobody committed stay when the supervisor says so', async () => {
  const { walk, lanes, consults } = sprintOf({
    chain: ['build'],
    driver: probes(leftChanges),
    triage: [{ kind: 'accept', reason: 'a sibling is at it' }],
  });
  await walk.run();
  // An objection at the end is put down to the last step of the chain. After the accept the lane
  // reads its end again, gets the same reading and passes, as it now may leave changes.
  expect(consults).toMatchObject([{ failureKind: 'commit-integrity', stepId: 'build' }]);
  expect(consults[0]?.errorExcerpt).toContain('- a.ts');
  expect(lanes.ends()).toEqual(['t1 integrated']);
});

test('build output in a commit never passes', async () => {
  const accepted = sprintOf({
    chain: ['build'],
    driver: probes(leak),
    triage: [{ kind: 'accept', reason: 'harmless' }],
  });
  await accepted.walk.run();
  expect(accepted.consults).toMatchObject([{ failureKind: 'commit-integrity', acceptUnavailable: true }]);
  expect(accepted.lanes.ends()).toEqual(['t1 failed']);
  expect(accepted.walk.log.at(-1)).toContain('1 path(s), e.g. .halvoran/build-slots/slot-0/a.o');

  // The rescue runs "build" again, and the second reading at the end is clean.
  const mended = sprintOf({ chain: ['build'], driver: probes(leak, nothing), triage: [rescue('build')] });
  await mended.walk.run();
  expect(mended.lanes.ends()).toEqual(['t1 integrated']);

  // No supervisor here: uncommitted changes would pass, but build output that cannot be ruled out
  // still fails the lane.
  const alone = sprintOf({
    chain: ['build'],
    driver: probes({ ...nothing, buildSlots: { kind: 'unknown' } }),
  });
  await alone.walk.run();
  expect(alone.lanes.ends()).toEqual(['t1 failed']);
});

test.each([
  ['implement', 'implement code-review task-verify'],
  ['code-review', 'code-review task-verify'],
  ['awaiting-verify', 'task-verify'], // whose word on how to look at the task is gone
  ['a step of earlier times', 'implement code-review task-verify'],
])('a lane that was cut off at "%s" goes on with %s', async (stepId, steps) => {
  // "awaiting-verify" stands for the last step, index 3, and falls back to "task-verify" at index
  // 2. An unknown step starts at index 0. "visual-verify" runs no agent, so it is missing from the
  // expected turns.
  const chain = ['implement', 'code-review', 'task-verify', 'visual-verify'];
  const cutOffItems = () => new Map([['t1', { stepId, attempt: 2 }]]);
  const { walk, tries, lanes } = sprintOf({ chain, driver: { cutOffItems } });
  await walk.run();
  // Only "#2" is stripped, so a turn under another attempt would leave its number behind and fail
  // the comparison: the lane keeps the attempt it was cut off in.
  expect(tries().replaceAll('#2', '')).toBe(steps);
  expect(lanes.ends()).toEqual(['t1 integrated']);
});
