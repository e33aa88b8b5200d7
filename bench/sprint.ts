/** What the walk itself costs a sprint, whose agents take no time here or always the same. */
import { setTimeout as sleep } from 'node:timers/promises';
import { SPRINT_LANE_STEP_IDS } from '../shared/types/sprintBatch';
import { lanesStep, scriptedLanes, scriptedWalk, workflowOf } from '../test/builders/scriptedWalk';
import { median, report, timeAsync } from './tools/measure';

const CHAIN = SPRINT_LANE_STEP_IDS.filter((id) => id !== 'visual-verify');
const TURN_MS = 50;

await measureLanes();
await measureLength();

/** Five lanes at once do 20 tasks in the time of four, one after another. */
async function measureLanes(): Promise<void> {
  const fourChains = async () => {
    for (let turn = 0; turn < 4 * CHAIN.length; turn += 1) await sleep(TURN_MS);
  };
  const tasks = Array.from({ length: 20 }, (_, index) => `t${index}`);
  const sprint = scriptedWalk(workflowOf(lanesStep([...CHAIN])), {
    agents: async () => {
      await sleep(TURN_MS);
      return { status: 'ok', resultText: null };
    },
    host: { fanOut: scriptedLanes(tasks).driver },
  });
  const baseline = await timeAsync(fourChains);
  report(
    '20 tasks in five lanes, against four chains in sequence',
    await timeAsync(sprint.run),
    baseline,
    1.2,
  );
}

/** A long sprint must not slow down. */
async function measureLength(): Promise<void> {
  const first: number[] = [];
  const last: number[] = [];
  for (let round = 0; round < 9; round += 1) {
    const stamps = await stampedSteps();
    const quarter = stamps.length / 4;
    first.push(stamps[quarter - 1]! - stamps[0]!);
    last.push(stamps.at(-1)! - stamps.at(-quarter)!);
  }
  report('the last quarter of 2,000 instant steps, against the first', median(last), median(first), 1.5);
}

/** In processor time, since nothing waits here. */
async function stampedSteps(): Promise<number[]> {
  const tasks = Array.from({ length: 500 }, (_, index) => `t${index}`);
  const stamps: number[] = [];
  const sprint = scriptedWalk(workflowOf(lanesStep([...CHAIN])), {
    agents: () => {
      stamps.push(process.cpuUsage().user / 1000);
      return null;
    },
    host: { fanOut: scriptedLanes(tasks).driver },
  });
  await sprint.run();
  return stamps;
}
