/**
 * The main process. Holds every service, the database and the agents, and shows the one window.
 *
 * Start with bootSteps.ts: the services in the order in which they are built. Each feature has a composition
 * file beside this one that fills its slot there.
 */
import './cleanEnvironment';
import { BOOT_SLOTS, type BootHooks, runBootSlots } from './bootSteps';
import { createAppServices } from './ipc/services';
import { makeLoggerLike } from './orchestrator/loggerLike';
import { runQuitDrain } from './quitDrain';
import { readTelemetryConfigSync } from './services/configManager';
import { initTelemetry } from './services/telemetry';
import { createShell, isPackaged, resourcesPath, runAsScriptEnvironment } from './shell';
import { flushDevDebugLogs } from './utils/devDebugLog';
import { getHalvoranDirectory } from './utils/halvoranDirectory';
import { setHostApplication } from './utils/hostApplication';
import { writeInstanceRecord } from './utils/instanceRecord';
import { formatProcessWarning } from './utils/processWarnings';
import { armRelaunchIfRequested } from './utils/relaunchIntent';
import { mainWindow } from './windowManager';

export { mainWindow };

process.on('warning', (warning) => console.warn(formatProcessWarning(warning, process.pid)));
// A terminal that goes away must not take the program with it.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});

setHostApplication({
  isPackaged: isPackaged(),
  resourcesPath: resourcesPath(),
  runAsScriptEnv: runAsScriptEnvironment(),
});

initTelemetry(readTelemetryConfigSync());

const hasScreen =
  process.platform !== 'linux' || Boolean(process.env.DISPLAY) || Boolean(process.env.WAYLAND_DISPLAY);
let quitting: Promise<void> | undefined;
const services = createAppServices();
const hooks: BootHooks[] = [];
const shell = createShell({
  dataDirectory: getHalvoranDirectory(),
  headless: !hasScreen,
  browserSwitches: process.argv.filter((argument) => argument.startsWith('--remote-debugging-port=')),
});
services.shell = shell;
services.getMainWindow = () => mainWindow;
services.rpcContext = {};

if (shell.app.acquireInstanceLock()) await start();
else {
  console.log('Halvoran runs on this data directory already. Its window comes to the front.');
  process.exit(0);
}

async function start(): Promise<void> {
  if (!hasScreen) console.log('No screen found: Halvoran runs without a visible window. Ctrl-C quits it.');
  hooks.push({ stop: writeInstanceRecord() });
  quitOnSignals();
  shell.app.on('beforeQuit', (event) => {
    event.preventDefault(); // the only thing that holds a quit; nothing waits for this listener
    quitting ??= quit();
  });
  shell.app.on('allWindowsClosed', () => {
    if (process.platform !== 'darwin') shell.app.quit();
  });

  try {
    // The browser starts while the services are built. Should it fail, opening the window says so.
    shell.app.whenReady().catch(() => {});
    await runBootSlots(BOOT_SLOTS, services, hooks, isPackaged() && process.env.NODE_ENV !== 'test');
  } catch (error) {
    console.error('[Main] Halvoran could not start.', error);
    shell.app.exit(1);
  }
}

async function quit(): Promise<void> {
  const logFile = 'logFile' in services ? services.logFile : null; // the start may not have come that far
  const logger = makeLoggerLike(logFile);
  const parts = hooks.flatMap(({ stop }) => stop ?? []);
  await runQuitDrain(parts, logger);
  await runQuitDrain([() => logFile?.flush(), flushDevDebugLogs], logger);
  armRelaunchIfRequested(() => shell.app.relaunch());
  shell.app.exit();
}

/** The first signal quits in order; whoever asks again does not want to wait. */
function quitOnSignals(): void {
  let isAskedAgain = false;
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      if (isAskedAgain) process.exit(1);
      isAskedAgain = true;
      shell.app.quit();
    });
  }
}
