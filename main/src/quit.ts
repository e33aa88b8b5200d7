import type { BootHooks } from './boot/bootStep';
import type { AppServices } from './ipc/services';
import { makeLoggerLike } from './orchestrator/loggerLike';
import { runQuitDrain } from './quitDrain';
import { withoutBackupWish } from './services/backups/backupWish';
import { nextStartArguments } from './services/demo/demoBoot';
import { flushDevDebugLogs } from './utils/devDebugLog';
import { armRelaunchIfRequested, cancelRelaunchOnQuit, requestRelaunchOnQuit } from './utils/relaunchIntent';
import { endOwnProcesses } from './utils/strayProcesses';

/** A terminal that closes tells every process in it, and those pass it on to one another. */
const ONE_REQUEST_MS = 1000;

/** Lets the program end through one drain, whoever asks for it and however often. Answers whether it is under way. */
export function guardQuit(services: AppServices, hooks: readonly BootHooks[]): () => boolean {
  const { app } = services.shell;
  let quittingSince: number | undefined;
  let question: Promise<void> | undefined;
  const quit = () => {
    if (quittingSince !== undefined) return;
    quittingSince = Date.now();
    void drainAndExit(services, hooks);
  };

  app.on('beforeQuit', (event) => {
    event.preventDefault(); // the only thing that holds a quit; nothing waits for this listener
    if (quittingSince !== undefined) return;
    question ??= isFreeToQuit(services).then((isFree) => {
      question = undefined;
      if (isFree) quit();
      else cancelRelaunchOnQuit();
    });
  });
  // Whoever starts the program while it ends is told that it runs already, and wants it to.
  app.on('secondInstance', () => quittingSince !== undefined && requestRelaunchOnQuit());
  app.on('allWindowsClosed', () => {
    if (process.platform !== 'darwin') app.quit();
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      // Whoever asks again does not want to wait.
      if (quittingSince !== undefined && Date.now() - quittingSince > ONE_REQUEST_MS) process.exit(1);
      quit();
    });
  }
  return () => quittingSince !== undefined;
}

async function drainAndExit(services: AppServices, hooks: readonly BootHooks[]): Promise<void> {
  const logFile = 'logFile' in services ? services.logFile : null; // the start may not have come that far
  const logger = makeLoggerLike(logFile);
  await runQuitDrain(hooks, logger);
  const lastSteps = [
    { stop: endOwnProcesses },
    { stop: () => logFile?.flush() },
    { stop: flushDevDebugLogs },
  ];
  await runQuitDrain(lastSteps, logger);
  armRelaunchIfRequested((furtherArguments) => {
    const args = withoutBackupWish(nextStartArguments(process.argv.slice(1)));
    services.shell.app.relaunch([...args, ...furtherArguments]);
  });
  services.shell.app.exit();
}

/** Asks the user when something would be cut off. */
async function isFreeToQuit(services: AppServices): Promise<boolean> {
  const window = services.getMainWindow();
  const underWay = whatIsUnderWay(services);
  if (!window || !underWay) return true;
  const [wait, quit] = [0, 1];
  const answer = services.shell.desktop.showMessageBox(window, {
    ...underWay,
    buttons: ['Wait', 'Quit anyway'],
    defaultId: wait,
    cancelId: wait,
  });
  return answer.then(
    (button) => button === quit,
    () => true, // the window is gone
  );
}

/** The start may not have come as far as these services. */
function whatIsUnderWay(services: AppServices): { message: string; detail: string } | undefined {
  if ('archiveProgressManager' in services && services.archiveProgressManager.isBusy()) {
    const detail = 'If you quit now, their worktrees stay on your disk until the next start.';
    return { message: 'Archived sessions are still being cleaned up.', detail };
  }
  if (!('dispatchFacade' in services)) return undefined;
  const { databaseService, dispatchFacade } = services;
  const atWork = databaseService
    .getAllSessions()
    .filter(({ id }) => dispatchFacade.hasTurnInFlightForSession(id));
  if (atWork.length === 0) return undefined;
  const names = atWork.map(({ name }) => `“${name}”`).join(', ');
  const detail = 'If you quit now, they stop where they are.';
  return { message: `Agents are still at work in ${names}.`, detail };
}
