// npm run dev: the page from a development server with hot reload; the main process restarts when it changes.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { watch } from 'node:fs';
import { join } from 'node:path';
import { ensureBrowser } from './browser.mjs';
import { ensureInstalled, root } from './installed.mjs';

await ensureInstalled();
ensureBrowser();
const { buildMain } = await import('./build.mjs');
const { createServer } = await import('vite');

const page = await createServer({ configFile: join(root, 'renderer/vite.config.ts') });
await page.listen();
page.printUrls();

let program;
let isRestarting = false;
let changedMeanwhile = false;
await start();

let settling;
for (const folder of ['main/src', 'shared']) {
  watch(join(root, folder), { recursive: true }, () => {
    clearTimeout(settling);
    settling = setTimeout(restart, 200);
  });
}

async function start() {
  await buildMain(join(root, 'dist'), { isDevelopment: true });
  program = spawn(
    process.execPath,
    [join(root, 'dist/main/index.js'), '--development', ...process.argv.slice(2)],
    { stdio: 'inherit' },
  );
  program.on('exit', (code) => isRestarting || process.exit(code ?? 0)); // the user closed the window
}

async function restart() {
  if (isRestarting) {
    changedMeanwhile = true;
    return;
  }
  isRestarting = true;
  try {
    console.log('The main process changed. Restarting …');
    if (program.exitCode === null) {
      program.kill('SIGTERM');
      await once(program, 'exit');
    }
    await start();
  } catch {
    console.log('It does not build. Waiting for the next change.'); // the builder has said why
  } finally {
    isRestarting = false;
  }
  if (changedMeanwhile) {
    changedMeanwhile = false;
    await restart();
  }
}

process.on('SIGINT', () => {}); // Ctrl-C reaches the program, which ends through its ordinary quit
