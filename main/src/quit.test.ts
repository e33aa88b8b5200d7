/*
 * Drives the quit guard with a fake app and checks when the program drains, asks, relaunches and
 * exits. `program` wires an event emitter, a real archive manager and one hook with a mocked
 * `stop` into `guardQuit`; the tests then emit app events or process signals. The drain is the
 * real one, so exits arrive asynchronously and are awaited with `eventually`. The wish to relaunch
 * is set through functions that take no program, so it outlives a single `program` call.
 */
import { EventEmitter } from 'node:events';
import { expect, onTestFinished, test, vi } from 'vitest';
import { eventually, recordingLogger } from '../../test/builders';
import type { AppServices } from './ipc/services';
import { guardQuit } from './quit';
import { ArchiveProgressManager } from './services/archiveProgressManager';
import { requestRelaunchOnQuit } from './utils/relaunchIntent';

const [WAIT, QUIT_ANYWAY] = [0, 1];

/**
 * `answer` is the index of the button that the message box reports. The services have no log file,
 * database or dispatcher, as in a start that has not come that far.
 */
function program(answer: number) {
  const app = Object.assign(new EventEmitter(), { exit: vi.fn(), relaunch: vi.fn() });
  const archiveProgressManager = new ArchiveProgressManager(recordingLogger());
  const showMessageBox = vi.fn(async () => answer);
  const services = {
    shell: { app, desktop: { showMessageBox } },
    // Any object will do as the window, but there must be one: without it the guard quits without
    // asking.
    getMainWindow: () => ({}),
    archiveProgressManager,
  };
  const stop = vi.fn();
  guardQuit(services as unknown as AppServices, [{ stop }]);
  onTestFinished(() => {
    // `guardQuit` listens on the real process, so a guard left over from one test would answer the
    // signals of the next.
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.removeAllListeners(signal);
  });
  const preventDefault = vi.fn();
  const quit = () => void app.emit('beforeQuit', { preventDefault });
  return { app, services, archiveProgressManager, showMessageBox, stop, preventDefault, quit };
}

test('every quit is held for one drain, however often it is asked for', async () => {
  const { app, stop, preventDefault, quit } = program(WAIT);
  requestRelaunchOnQuit();
  quit();
  // The first question is still pending here, so this quit joins it instead of starting another.
  quit();
  expect(preventDefault).toHaveBeenCalledTimes(2);
  await eventually(() => app.exit.mock.calls).toEqual([[]]);
  // The guard never leaves its quitting state, so a quit after the exit is held but drains
  // nothing.
  quit();
  expect([stop, app.relaunch].map((called) => called.mock.calls.length)).toEqual([1, 1]);
});

test('whoever starts the program while it quits gets it again', async () => {
  const { app, stop, quit } = program(WAIT);
  app.emit('secondInstance'); // shows the window, and wishes nothing for a later quit
  // `stop` runs in the middle of the drain, before the relaunch is armed, so this second start
  // still counts.
  stop.mockImplementation(() => app.emit('secondInstance'));
  quit();
  await eventually(() => app.exit.mock.calls).toEqual([[]]);
  expect(app.relaunch).toHaveBeenCalledOnce();
});

test('nobody quits over agents at work without knowing', async () => {
  const { app, services, showMessageBox, quit } = program(WAIT);
  const getAllSessions = () => ['Tea', 'Cups'].map((name) => ({ id: name, name }));
  const dispatchFacade = { hasTurnInFlightForSession: (id: string) => id === 'Tea' };
  // The guard looks for these services at each quit, so adding them after `guardQuit` has run is
  // enough.
  Object.assign(services, { databaseService: { getAllSessions }, dispatchFacade });
  quit();
  await eventually(() => showMessageBox.mock.calls).toMatchObject([
    [expect.anything(), { message: 'Agents are still at work in “Tea”.' }],
  ]);
  expect(app.exit).not.toHaveBeenCalled();
});

test('a clean-up that runs may finish first, and the quit is forgotten', async () => {
  const { app, archiveProgressManager, showMessageBox, stop, quit } = program(WAIT);
  // The promise never settles, which keeps the manager busy for the whole test.
  void archiveProgressManager.track({ id: 's', name: 'Old' }, () => new Promise(() => {}));
  requestRelaunchOnQuit();
  quit();
  await eventually(() => showMessageBox.mock.calls).toHaveLength(1);
  expect(stop).not.toHaveBeenCalled();

  showMessageBox.mockResolvedValue(QUIT_ANYWAY);
  // A quit is swallowed while the first question is still being settled, so it is repeated until
  // one gets through. The exit still happens once.
  await eventually(() => {
    quit();
    return app.exit.mock.calls;
  }).toHaveLength(1);
  // The answer to wait withdrew the wish to relaunch, and quitting later does not bring it back.
  expect(app.relaunch).not.toHaveBeenCalled();
});

test('a signal that several processes pass on is one request, and a later one ends the program at once', () => {
  // Only the clock is faked, so the test can step over the one-second limit while real timers go
  // on running.
  vi.useFakeTimers({ toFake: ['Date'] });
  program(WAIT);
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never);
  onTestFinished(() => exit.mockRestore());
  process.emit('SIGTERM');
  process.emit('SIGTERM');
  process.emit('SIGHUP');
  expect(exit).not.toHaveBeenCalled();
  // 2000 ms after the first signal is beyond the 1000 ms in which signals count as one request.
  vi.setSystemTime(Date.now() + 2000);
  process.emit('SIGINT');
  expect(exit).toHaveBeenCalledWith(1);
});
