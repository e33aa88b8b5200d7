/*
 * Pins down the order in which work on a run may happen. Tasks go in through `withRunGuard` or
 * `redrive`, and a shared `order` array or the identity of a queue then shows what ran when. Tasks
 * of one run must line up while another run goes ahead, and a drain that gives up must leave the
 * running task in its queue.
 */
import { expect, test } from 'vitest';
import { recordingLogger } from '../../../test/builders';
import { RunQueueRegistry } from './runQueueRegistry';
import { redrive, withRunGuard } from './runs/runQueueDiscipline';

test('the changes of one run wait for each other, and a failed one stops nobody', async () => {
  const runQueues = new RunQueueRegistry();
  const order: string[] = [];
  const first = withRunGuard(runQueues, 'one', async () => {
    // Yields to the event loop, which lets the other run overtake; `second` still waits, as it
    // shares the queue.
    await new Promise(setImmediate);
    order.push('first');
    throw new Error('no');
  });
  const second = withRunGuard(runQueues, 'one', () => order.push('second'));
  const other = withRunGuard(runQueues, 'other', () => order.push('other run'));
  await expect(first).rejects.toThrow('no');
  await Promise.all([second, other]);
  expect(order).toEqual(['other run', 'first', 'second']);
  expect(runQueues.stats()).toEqual({ runs: 2 });
});

test.each([
  ['at once when nobody wants to wait', { shouldWait: () => false }],
  ['when its time is up', { capMs: 10 }],
])('a drain leaves a long execution alone, %s', async (_, options) => {
  const runQueues = new RunQueueRegistry();
  let end = () => {};
  const execution = withRunGuard(runQueues, 'run', () => new Promise<void>((resolve) => (end = resolve)));
  const queue = runQueues.getOrCreate('run');
  await runQueues.drainAll(options);
  // The same queue must still be there: with a new one, a later change would run beside the
  // execution.
  expect(runQueues.getOrCreate('run')).toBe(queue);
  end();
  await execution;
  await runQueues.drainAll();
});

test('what a turn is about is staged after the turn before it has ended, and a failure is told', async () => {
  const runQueues = new RunQueueRegistry();
  const logger = recordingLogger();
  const order: string[] = [];
  const runExecutor = {
    execute: async (runId: string) => {
      order.push(`turn of ${runId}`);
      await new Promise(setImmediate);
      order.push('end');
      // The first turn ends with three entries and the second with six, so only the second fails.
      if (order.length > 4) throw new Error('no credit');
    },
  };
  const deps = { runQueues, runExecutor, logger, failureText: '[reopenRun] failed' };
  const outcomes = [1, 2].map((turn) => redrive('run', () => order.push(`stage ${turn}`), deps));
  expect(await Promise.all(outcomes)).toEqual([true, false]);
  expect(order).toEqual(['stage 1', 'turn of run', 'end', 'stage 2', 'turn of run', 'end']);
  expect(logger.lines).toEqual(['error: [reopenRun] failed']);
});
