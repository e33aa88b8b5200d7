/*
 * Checks the life of the program from its start to its end: boot slots, the service record,
 * recovery passes and the quit drain. The parts are small fakes that succeed, reject or hang. What
 * counts is the order in which they ran and the lines that the logger recorded.
 */
import { expect, test, vi } from 'vitest';
import { eventually, recordingLogger } from '../../../test/builders';
import { createAppServices } from '../ipc/services';
import { runQuitDrain } from '../quitDrain';
import { runBootRecovery } from './bootRecovery';
import type { BootHooks, BootSlot } from './bootStep';
import { runBootSlots } from './bootSteps';

/**
 * Does not wait for the start, so that a test can await either its success or its failure. The
 * hooks are collected in the array passed in.
 */
function start(slots: BootSlot[], isForgiving: boolean) {
  const services = createAppServices();
  services.logger = recordingLogger();
  const hooks: BootHooks[] = [];
  return { hooks, logger: services.logger, done: runBootSlots(slots, services, hooks, isForgiving) };
}

/**
 * The name of this function matters: the messages expected below quote it in brackets.
 */
const broken = () => Promise.reject(new Error('no such tool'));

test('a feature that fails is left out where users depend on the rest', async () => {
  const stop = () => {};
  // The second step shares the slot with the failing one and still runs, so its hooks are the only
  // ones collected. A slot without steps is no failure, even an essential one.
  const { done, hooks, logger } = start(
    [
      { name: 'features', steps: [broken, () => ({ stop })], isEssential: false },
      { name: 'not built yet', steps: [], isEssential: true },
    ],
    true,
  );
  await done;
  expect(hooks).toEqual([{ stop }]);
  expect(logger).toMatchObject({ lines: ['error: [Main] "features" (broken) is unavailable in this run'] });
});

// Either reason is enough: the first row is forgiving but essential, the second not essential but
// unforgiving. In both, the next slot must not run.
test.each([
  ['an essential part', true, true],
  ['any part, while it is developed', false, false],
])('%s that fails ends the start', async (_, isEssential, isForgiving) => {
  const later = vi.fn();
  const slots = [
    { name: 'database', steps: [broken], isEssential },
    { name: 'later', steps: [later], isEssential },
  ];
  await expect(start(slots, isForgiving).done).rejects.toThrow('The start failed at "database" (broken).');
  expect(later).not.toHaveBeenCalled();
});

test('a service that is read too early says so', () => {
  expect(() => createAppServices().databaseService).toThrow(
    '"databaseService" is read before it was created',
  );
});

test('quitting waits for every part that ends, and for none that hangs', async () => {
  const logger = recordingLogger();
  const order: string[] = [];
  // One part rejects in its pause and then never settles; both its own stop and the other part
  // must still get their turn. The limits of 20 milliseconds cut the hanging promise short.
  const parts = [
    { pause: broken, settle: () => new Promise(() => {}), stop: () => order.push('agents end') },
    { pause: () => order.push('nobody listens'), settle: () => order.push('a run is stored') },
  ];
  await runQuitDrain(parts, logger, { pause: 20, settle: 20, stop: 20 });
  // The phases run across all parts: each pause comes before any settling, and the stop comes last
  // although its part is listed first.
  expect(order).toEqual(['nobody listens', 'a run is stored', 'agents end']);
  expect(logger.lines).toEqual(['warn: [Main] A part of the program did not pause well']);
});

test('a start settles what the last run left behind, pass by pass', async () => {
  const logger = recordingLogger();
  const order: string[] = [];
  const pass = (name: string) => async () => {
    // Yields before recording, so that the pass finishes asynchronously.
    await null;
    order.push(name);
  };
  await runBootRecovery(
    [{ designHandoffs: pass('hand-offs') }, { approvals: broken, runs: pass('runs') }, { usage: broken }],
    logger,
  );
  expect(order).toEqual(['runs', 'hand-offs']);
  // The usage pass runs in the background and may fail after the recovery has returned, so the
  // lines are polled for. Its failure is a warning, that of an awaited pass an error.
  await eventually(() => logger.lines).toEqual([
    'error: [Main] Boot recovery failed at "approvals"',
    'warn: [Main] boot recovery (usage) failed',
  ]);
});
