/**
 * The main process. Holds every service, the database and the agents, and shows the one window.
 *
 * Start with boot/bootSteps.ts: the services in the order in which they are built.
 */
import './cleanEnvironment';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { inspect } from 'node:util';
import { BOOT_SLOTS, type BootHooks, runBootSlots } from './boot';
import { createAppServices } from './ipc/services';
import { guardQuit } from './quit';
import { readTelemetryConfigSync } from './services/configManager';
import { initTelemetry } from './services/telemetry';
import { createShell, isPackaged, resourcesPath, runAsScriptEnvironment } from './shell';
import { installBrotliFetchGuard } from './utils/brotliGuard';
import { errorMessage } from './utils/errorMessage';
import {
  getHalvoranDirectory,
  getHalvoranSubdirectory,
  prepareHalvoranDirectory,
} from './utils/halvoranDirectory';
import { setHostApplication } from './utils/hostApplication';
import { forgetCrashes, writeInstanceRecord } from './utils/instanceRecord';
import { formatProcessWarning } from './utils/processWarnings';
import { mainWindow } from './windowManager';

export { mainWindow };

process.exitCode = 1; // for an end that nobody meant

process.on('warning', (warning) => console.warn(formatProcessWarning(warning, process.pid)));
// A terminal that goes away must not take the program with it.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});

setHostApplication({
  isPackaged: isPackaged(),
  resourcesPath: resourcesPath(),
  runAsScriptEnv: runAsScriptEnvironment(),
});

const storageObstacle = prepareHalvoranDirectory();
await installBrotliFetchGuard(); // ahead of the first request
initTelemetry(readTelemetryConfigSync());

const hasScreen =
  process.platform !== 'linux' || Boolean(process.env.DISPLAY) || Boolean(process.env.WAYLAND_DISPLAY);
const services = createAppServices();
const hooks: BootHooks[] = [];
// Without a place for its data the program can still say so in a window.
const dataDirectory = storageObstacle ? mkdtempSync(join(tmpdir(), 'halvoran-')) : getHalvoranDirectory();
const shell = createShell({
  dataDirectory,
  headless: !hasScreen,
  browserSwitches: process.argv.filter((argument) => argument.startsWith('--remote-debugging-port=')),
});
services.shell = shell;
services.getMainWindow = () => mainWindow;
services.rpcContext = {};

// Agents are at work in this process, and what nobody has caught concerns one of them at most.
process.on('uncaughtException', (error) => reportFatalError('[Main] Nobody caught this error:', error));

if (storageObstacle) {
  shell.app.on('exiting', () => rmSync(dataDirectory, { recursive: true }));
  console.error(storageObstacle);
  await giveUp(storageObstacle);
} else if (shell.app.acquireInstanceLock()) await start();
else {
  console.log('Halvoran runs on this data directory already. Its window comes to the front.');
  process.exit(0);
}

async function start(): Promise<void> {
  if (!hasScreen) console.log('No screen found: Halvoran runs without a visible window. Ctrl-C quits it.');
  hooks.push({ stop: writeInstanceRecord(), afterFirstPaint: forgetCrashes });
  guardQuit(services, hooks);
  try {
    // The browser starts while the services are built. Should it fail, opening the window says so.
    shell.app.whenReady().catch(() => {});
    await runBootSlots(BOOT_SLOTS, services, hooks, isPackaged() && process.env.NODE_ENV !== 'test');
  } catch (error) {
    reportFatalError('[Main] Halvoran could not start.', error);
    const reason = error instanceof Error && error.cause ? error.cause : error;
    await giveUp(`${errorMessage(reason)}\n\nThe log in ${getHalvoranSubdirectory('logs')} says more.`);
  }
}

/** Tells whoever clicked an icon and sees no terminal. Where the browser itself is the fault, the log has to do. */
async function giveUp(detail: string): Promise<void> {
  if (hasScreen) {
    await shell.desktop
      .showMessageBox(null, { message: 'Halvoran could not start.', detail, buttons: ['Quit'], cancelId: 0 })
      .catch(() => {});
  }
  shell.app.exit(1);
}

/** On disk at once, since the process may not live long enough for more. */
function reportFatalError(message: string, thrown: unknown): void {
  const line = `${message} ${inspect(thrown)}`;
  if ('logFile' in services) services.logFile.fatal(line);
  else console.error(line);
}
