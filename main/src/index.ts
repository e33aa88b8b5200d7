/**
 * Where the main process begins. It starts the browser, which needs a moment, and loads the program meanwhile: see
 * program.ts. So nothing is imported here but what the browser needs.
 */
import './cleanEnvironment';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createShell, isPackaged, resourcesPath, runAsScriptEnvironment } from './shell';
import { getHalvoranDirectory, prepareHalvoranDirectory } from './utils/halvoranDirectory';
import { setHostApplication } from './utils/hostApplication';
import { nameSourcesInStacks } from './utils/sourceStacks';

process.exitCode = 1; // for an end that nobody meant
nameSourcesInStacks();

// A terminal that goes away must not take the program with it.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});

setHostApplication({
  isPackaged: isPackaged(),
  resourcesPath: resourcesPath(),
  runAsScriptEnv: runAsScriptEnvironment(),
});

const hasScreen =
  process.platform !== 'linux' || Boolean(process.env.DISPLAY) || Boolean(process.env.WAYLAND_DISPLAY);
const storageObstacle = prepareHalvoranDirectory();
// Without a place for its data the program can still say so in a window.
const dataDirectory = storageObstacle ? mkdtempSync(join(tmpdir(), 'halvoran-')) : getHalvoranDirectory();
const shell = createShell({
  dataDirectory,
  headless: !hasScreen,
  browserSwitches: process.argv.filter((argument) => argument.startsWith('--remote-debugging-port=')),
});

if (!storageObstacle && !shell.app.acquireInstanceLock()) {
  console.log('Halvoran runs on this data directory already. Its window comes to the front.');
  process.exit(0);
}
if (!storageObstacle) shell.app.whenReady().catch(() => {}); // should it fail, opening the window says so
const { runProgram } = await import('./program');
await runProgram({ shell, hasScreen, dataDirectory, storageObstacle });
