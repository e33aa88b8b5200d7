/**
 * The main process. Holds every service, the database and the agents, and shows the one window.
 *
 * Start with boot/bootSteps.ts: the services in the order in which they are built.
 */
import { rmSync } from 'node:fs';
import { inspect } from 'node:util';
import { BOOT_SLOTS, type BootHooks, runBootSlots } from './boot';
import { type AppServices, createAppServices } from './ipc/services';
import { guardQuit } from './quit';
import { readTelemetryConfigSync } from './services/configManager';
import { initTelemetry } from './services/telemetry';
import { isPackaged, type Shell } from './shell';
import { installBrotliFetchGuard } from './utils/brotliGuard';
import { collectAtRest } from './utils/collectAtRest';
import { errorMessage } from './utils/errorMessage';
import { getHalvoranSubdirectory } from './utils/halvoranDirectory';
import { endLeftAgents, forgetCrashes, writeInstanceRecord } from './utils/instanceRecord';
import { formatProcessWarning } from './utils/processWarnings';
import { mainWindow } from './windowManager';

export interface ProgramStart {
  shell: Shell;
  hasScreen: boolean;
  dataDirectory: string;
  /** Why nothing can be kept, if so. `dataDirectory` is then a passing one. */
  storageObstacle: string | undefined;
}

/** Ends once the window is open, or the program is about to end. */
export async function runProgram(given: ProgramStart): Promise<void> {
  const { shell, dataDirectory, storageObstacle } = given;
  process.on('warning', (warning) => console.warn(formatProcessWarning(warning, process.pid)));
  await installBrotliFetchGuard(); // ahead of the first request
  initTelemetry(readTelemetryConfigSync());
  collectAtRest();

  const services = createAppServices();
  services.shell = shell;
  services.getMainWindow = () => mainWindow;
  services.rpcContext = {};

  // Agents are at work in this process, and what nobody has caught concerns one of them at most.
  process.on('uncaughtException', (error) =>
    reportFatalError(services, '[Main] Nobody caught this error:', error),
  );

  if (!storageObstacle) return start(services, given);
  shell.app.on('exiting', () => rmSync(dataDirectory, { recursive: true }));
  console.error(storageObstacle);
  await giveUp(given, storageObstacle);
}

async function start(services: AppServices, given: ProgramStart): Promise<void> {
  if (!given.hasScreen)
    console.log('No screen found: Halvoran runs without a visible window. Ctrl-C quits it.');
  const stop = writeInstanceRecord();
  const leftAgentsEnded = endLeftAgents(); // while the services come up
  leftAgentsEnded.catch(() => {}); // the pass reports it
  const recover = { leftAgents: () => leftAgentsEnded };
  const hooks: BootHooks[] = [{ stop, recover, afterFirstPaint: forgetCrashes }];
  const isQuitting = guardQuit(services, hooks);
  try {
    await runBootSlots(BOOT_SLOTS, services, hooks, isPackaged() && process.env.NODE_ENV !== 'test');
  } catch (error) {
    if (isQuitting()) return; // the browser is gone, as it should be
    reportFatalError(services, '[Main] Halvoran could not start.', error);
    const reason = error instanceof Error && error.cause ? error.cause : error;
    await giveUp(
      given,
      `${errorMessage(reason)}\n\nThe log in ${getHalvoranSubdirectory('logs')} says more.`,
    );
  }
}

/** Tells whoever clicked an icon and sees no terminal. Where the browser itself is the fault, the log has to do. */
async function giveUp({ shell, hasScreen }: ProgramStart, detail: string): Promise<void> {
  if (hasScreen) {
    await shell.desktop
      .showMessageBox(null, { message: 'Halvoran could not start.', detail, buttons: ['Quit'], cancelId: 0 })
      .catch(() => {});
  }
  shell.app.exit(1);
}

/** On disk at once, since the process may not live long enough for more. */
function reportFatalError(services: AppServices, message: string, thrown: unknown): void {
  const line = `${message} ${inspect(thrown)}`;
  if ('logFile' in services) services.logFile.fatal(line);
  else console.error(line);
}
