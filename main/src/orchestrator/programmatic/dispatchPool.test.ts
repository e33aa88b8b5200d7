/*
 * Walks small scripted workflows with a fan-out step and checks, from the recorded turns, lane
 * writes, gates, results and log lines, how lanes are scheduled and how they end. A scripted agent
 * returns null to succeed, a text with a leading "!" to fail with those words, or a whole result.
 * Where timing matters, agents are held until the test ends them, and one turn of the event loop
 * lets the pool react before the test looks again.
 */
import { expect, test } from 'vitest';
import {
  agentStep,
  gateStep,
  lanesStep,
  type ScriptedLane,
  scriptedLanes,
  scriptedWalk,
  type Turn,
  type WalkScript,
  workflowOf,
} from '../../../../test/builders/scriptedWalk';
import type { FanOutDriver, StepRunResult } from './controllerTypes';

/**
 * Lanes are given as plain ids, or as a record by id where dependencies, files or an earlier end
 * matter.
 */
interface Sprint extends Pick<WalkScript, 'agents' | 'host' | 'signal'> {
  lanes: Record<string, ScriptedLane> | string[];
  driver?: Partial<FanOutDriver>;
  maxConcurrency?: number;
}

/** A sprint whose lanes have one step, "build", followed by a step that closes it. */
function sprint({ lanes: items, driver, maxConcurrency, host, ...script }: Sprint) {
  const lanes = scriptedLanes(items, driver);
  const step = lanesStep(['build']);
  // Left undefined, the limit is the default, which the test with five lanes relies on.
  step.fanOut!.maxConcurrency = maxConcurrency;
  const definition = workflowOf(step, agentStep('closing'));
  // `host` is spread last, so the hooks of a test add to the lanes' driver, and a `fanOut` among
  // them would replace it.
  return { lanes, walk: scriptedWalk(definition, { ...script, host: { fanOut: lanes.driver, ...host } }) };
}

/** Agents that end only when the test says so, and how many are at work. */
function heldAgents() {
  // A map keeps the order of insertion, so `atWork` names the lanes in the order in which their
  // agents started.
  const atWork = new Map<string, (result?: StepRunResult) => void>();
  return {
    agents: ({ item }: Turn) =>
      item
        ? new Promise<StepRunResult>((resolve) => {
            atWork.set(item.id, (result = { status: 'ok', resultText: null }) => {
              atWork.delete(item.id);
              resolve(result);
            });
          })
        : null,
    atWork: () => [...atWork.keys()].join(' '),
    async end(itemId: string, result?: StepRunResult) {
      // Throws when no agent of that lane is at work, so a lane that did not start fails the test
      // here.
      atWork.get(itemId)!(result);
      // The pool reacts in promise callbacks. These have run by the time `setImmediate` fires, so
      // a lane that takes the free place has already started when `end` returns.
      await new Promise(setImmediate);
    },
  };
}

test('lanes go through their chain, and only the whole step is reported', async () => {
  const lanes = scriptedLanes(['t1']);
  const walk = scriptedWalk(
    workflowOf(lanesStep(['implement', 'verify'], { human: true }), agentStep('closing')),
    {
      host: { fanOut: lanes.driver },
    },
  );
  expect((await walk.run()).outcome).toBe('completed');
  expect(lanes.writes).toEqual(['t1 running implement', 't1 implement', 't1 verify', 't1 integrated']);
  expect(walk.order()).toBe('t1:implement t1:verify closing');
  expect(walk.turns[0]).toMatchObject({ spawnKey: 'run-1:t1', laneSlot: 0, attempt: 1, item: { id: 't1' } });
  expect(walk.results.map(({ stepId }) => stepId)).toEqual(['execute-tasks', 'closing']);
  // One gate for the step as a whole, although the lane went through two inner steps.
  expect(walk.gates).toHaveLength(1);
});

test('a lane that ends makes room at once, and leaves its build folder to the next', async () => {
  const held = heldAgents();
  const { walk } = sprint({ lanes: ['t1', 't2', 't3'], maxConcurrency: 2, agents: held.agents });
  const over = walk.run();
  await new Promise(setImmediate);
  expect(held.atWork()).toBe('t1 t2');
  await held.end('t2');
  expect(held.atWork()).toBe('t1 t3');
  // t1 still holds slot 0 when t2 gives back slot 1, so the lowest free slot for t3 is 1.
  expect(walk.turns.map(({ laneSlot }) => laneSlot)).toEqual([0, 1, 1]);
  await held.end('t1');
  await held.end('t3');
  expect((await over).outcome).toBe('completed');
});

test('five lanes are at work unless the workflow says otherwise', async () => {
  const held = heldAgents();
  const { walk } = sprint({ lanes: [...'abcdefgh'], agents: held.agents });
  const over = walk.run();
  await new Promise(setImmediate);
  expect(held.atWork()).toBe('a b c d e');
  // Each end lets the next lane start: a makes room for f, b for g and c for h. So all of them are
  // at work when their turn to end comes.
  for (const id of 'abcdefgh') await held.end(id);
  await over;
});

test('lanes wait for what they build on and for files that others change', async () => {
  const held = heldAgents();
  const { walk } = sprint({
    lanes: {
      base: { files: ['a.ts', 'b.ts'] },
      top: { after: ['base', 'a task of another sprint'] },
      sameFile: { files: ['b.ts'] },
      free: { files: ['c.ts'] },
    },
    agents: held.agents,
  });
  const over = walk.run();
  await new Promise(setImmediate);
  // `top` waits for `base`, and `sameFile` shares b.ts with it. The task of another sprint has no
  // state in this one, so it holds nothing back.
  expect(held.atWork()).toBe('base free');
  await held.end('base');
  // The end of `base` frees both lanes at once. `free` comes first because it has been at work
  // since the start.
  expect(held.atWork()).toBe('free top sameFile');
  for (const id of ['top', 'sameFile', 'free']) await held.end(id);
  await over;
});

test('what builds on a failed lane is blocked after all others have ended, and nothing closes the sprint', async () => {
  const { walk, lanes } = sprint({
    lanes: {
      t1: {},
      t2: { after: ['t1'] },
      t3: { after: ['t2'] },
      t4: {},
      x: { after: ['y'] },
      y: { after: ['x'] },
    },
    maxConcurrency: 1,
    agents: ({ item }) => (item?.id === 't1' ? '!broken' : null),
  });
  expect((await walk.run()).outcome).toBe('completed');
  // t4 ends before anything is blocked, because the rest is given up only once no lane is at work
  // and none can start.
  expect(lanes.ends()).toEqual([
    't1 failed',
    't4 integrated',
    't2 blocked',
    't3 blocked',
    'x blocked',
    'y blocked',
  ]);
  expect(walk.order()).toBe('t1:build t4:build');
  // A failed lane does not fail the fan-out step, which still counts as done. It is the closing
  // step that is skipped.
  expect(walk.results.map(({ outcome, error }) => [outcome, error])).toEqual([
    ['done', undefined],
    ['skipped', 'sprint has incomplete or blocked tasks — closing stage skipped'],
  ]);
  // t3 waits for t2, but the search goes on through t2 to the lane that really failed, t1. From x
  // and y it finds no failed lane, which leaves a cycle as the reason.
  expect(walk.log.filter((line) => line.includes('blocked'))).toEqual([
    "warn fan-out item 't2' is blocked: it waits for 't1', which failed",
    "warn fan-out item 't3' is blocked: it waits for 't1', which failed",
    "warn fan-out item 'x' is blocked: its dependencies form a cycle",
    "warn fan-out item 'y' is blocked: its dependencies form a cycle",
  ]);
});

test.each([
  ['there is no sprint', undefined],
  ['it has no tasks', scriptedLanes([]).driver],
  [
    'they cannot be read',
    scriptedLanes(['t1'], {
      // The throw ends as "no items", and `runFanOut` then returns null, just as it does without a
      // driver or without lanes.
      resolveItems: () => {
        throw new Error('database is locked');
      },
      settledItems: () => new Map(),
    }).driver,
  ],
])('one agent does the whole step when %s', async (_, fanOut) => {
  const walk = scriptedWalk(workflowOf(lanesStep(['build']), agentStep('closing')), { host: { fanOut } });
  await walk.run();
  expect(walk.order()).toBe('execute-tasks closing');
});

test('after a restart, lanes that failed before still count', async () => {
  const lanes: Record<string, ScriptedLane> = {
    t1: { settled: 'failed' },
    t2: { settled: 'integrated' },
    t3: { after: ['t1'] },
    t4: { after: ['t2'] },
  };
  const resumed = sprint({ lanes });
  await resumed.walk.run();
  // The settled lanes get no second end. The old failure of t1 still blocks t3, and the old
  // integration of t2 lets t4 go.
  expect(resumed.lanes.ends()).toEqual(['t4 integrated', 't3 blocked']);

  const { driver } = scriptedLanes({ t1: { settled: 'failed' } });
  const definition = workflowOf(lanesStep(['build']), agentStep('closing'), gateStep('review'));
  // Once with the fan-out step still to do and once with it already completed. The failed lane
  // must count in both cases, so no agent runs, while the gate still opens.
  for (const completedStepIds of [[], ['execute-tasks']]) {
    const walk = scriptedWalk(definition, { completedStepIds, host: { fanOut: driver } });
    await walk.run();
    expect(walk.order()).toBe('');
    expect(walk.gates).toHaveLength(1);
  }
});

test('tasks that come into the sprint meanwhile are done, those that leave it are not', async () => {
  const { walk, lanes } = sprint({
    lanes: ['t1', 't2', 't3'],
    maxConcurrency: 1,
    agents: ({ item }) => {
      // Changes the sprint while t1 is at work. The pool reads the items again before it starts
      // another lane: t2 is still waiting then and is dropped, and t4 is taken on.
      if (item?.id === 't1') {
        lanes.items.delete('t2');
        lanes.items.set('t4', { after: ['t3'] });
      }
      return null;
    },
  });
  await walk.run();
  expect(lanes.ends()).toEqual(['t1 integrated', 't3 integrated', 't4 integrated']);
});

test('canceling waits for the agents at work and leaves the other lanes as they are', async () => {
  const cancel = new AbortController();
  const { walk, lanes } = sprint({
    lanes: ['t1', 't2', 't3'],
    maxConcurrency: 2,
    signal: cancel.signal,
    agents: async ({ item }) => {
      if (item?.id === 't1') return { status: 'failed', error: 'broken' };
      await new Promise(setImmediate);
      // The failure returned next comes after the abort, so it counts as canceled and the lane
      // gets no "failed".
      cancel.abort();
      return { status: 'failed', error: 'killed' };
    },
  });
  expect(await walk.run()).toMatchObject({ outcome: 'canceled', failedStepId: 'execute-tasks' });
  // The first had failed by itself before, and nobody is left to show that it was not its fault.
  expect(lanes.ends()).toEqual(['t1 failed']);
});

/**
 * `systemic` blames the surroundings and not the lane, so a lane that ends like this is parked
 * instead of failed at once.
 */
const limit: StepRunResult = {
  status: 'failed',
  error: 'usage limit reached',
  systemic: true,
  provider: 'claude',
};

test('a limit that several lanes run into is one pause, and then they all begin anew', async () => {
  const pauses: unknown[] = [];
  const { walk, lanes } = sprint({
    lanes: ['t1', 't2', 't3', 't4'],
    maxConcurrency: 3,
    // The limit lasts until the first pause. After that, agents succeed.
    agents: ({ item }) => (item && pauses.length === 0 ? limit : null),
    host: {
      awaitSystemicPause: async (step, ctx, error, info) => {
        pauses.push([step.id, ctx.attempt, error, info]);
        return 'retry';
      },
    },
  });
  await walk.run();
  const info = { blockedAgentKeys: [], blockedProvider: 'claude', origin: 'step', fanOut: true };
  // Three lanes ran into the limit, but the host is asked once, on behalf of the whole step and
  // with the step's own attempt.
  expect(pauses).toEqual([['execute-tasks', 1, 'usage limit reached', info]]);
  expect(lanes.ends()).toEqual(['t1', 't2', 't3', 't4'].map((id) => `${id} integrated`));
  // t4 has no turn before the pause although places came free, because nothing new starts while
  // lanes are parked. So it builds once and the others twice.
  expect(walk.order()).toBe('t1:build t2:build t3:build t1:build t2:build t3:build t4:build closing');
});

test('lanes fail of a limit only when nobody waits for its end', async () => {
  // One host gives up on the pause and the other has no such hook. Both must lead to the same end.
  for (const awaitSystemicPause of [async () => 'giveup' as const, undefined]) {
    const { walk, lanes } = sprint({
      lanes: { t1: {}, t2: { after: ['t1'] } },
      agents: () => limit,
      host: { awaitSystemicPause },
    });
    await walk.run();
    expect(lanes.ends()).toEqual(['t1 failed', 't2 blocked']);
  }
});

// The columns are the number of lanes at once, what each lane fails with, and the pauses expected.
// Without a known limit it takes three lanes side by side with the same words; beside or after a
// known limit, one lane with its words is enough.
test.each([
  ['three at once', 3, { t1: 'same', t2: 'same', t3: 'same' }, 1],
  ['two at once', 3, { t1: 'same', t2: 'same', t3: 'other' }, 0],
  ['three after each other', 1, { t1: 'same', t2: 'same', t3: 'same' }, 0],
  ['one beside a known limit', 3, { t1: 'usage limit reached', t2: limit, t3: 'other' }, 1],
  ['one after a known limit', 3, { t1: limit, t2: 'usage limit reached', t3: 'other' }, 1],
])(
  'the same words from %s',
  async (_, maxConcurrency, failures: Record<string, string | StepRunResult>, expected) => {
    let pauses = 0;
    const { walk, lanes } = sprint({
      lanes: ['t1', 't2', 't3'],
      maxConcurrency,
      agents: ({ item }) => {
        // After the pause nothing fails any more, so the lanes that it put back integrate.
        const failure = item && pauses === 0 ? failures[item.id]! : null;
        return typeof failure === 'string' ? `!${failure}` : failure;
      },
      host: { awaitSystemicPause: async () => ((pauses += 1), 'retry') },
    });
    await walk.run();
    expect(pauses).toBe(expected);
    const failed = lanes.ends().filter((end) => end.endsWith('failed'));
    const innocent = Object.values(failures).filter((failure) => failure !== 'other').length;
    // With a pause, only lanes that failed with "other" stay failed: in the fourth row two of
    // three are innocent, which leaves 3 - 2 = 1. Without a pause all three fail.
    expect(failed).toHaveLength(expected ? 3 - innocent : 3);
  },
);

test('a broken build that several lanes report is announced once', async () => {
  const cards: string[] = [];
  const group = { normalized: 'no type Entry', count: 2, sampleTitle: 'Build break: no type Entry' };
  const { walk } = sprint({
    lanes: ['t1', 't2'],
    // t1 is parked once, which sends the pool round a second time. The card is added before the
    // pause, so t1 succeeds when it begins anew.
    agents: ({ item, attempt }) => (item?.id === 't1' && attempt === 1 && cards.length === 0 ? limit : null),
    host: {
      awaitSystemicPause: async () => 'retry',
      sweepBuildBreaks: () => [group],
      reportBuildBreakGroup: ({ group: { normalized } }) => void cards.push(normalized),
    },
  });
  await walk.run();
  // Build breaks are announced after each round, so twice here, but the group found again gives no
  // second card.
  expect(cards).toEqual(['no type Entry']);
});
