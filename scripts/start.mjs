// npm start: installs what is missing, builds what is stale, opens the application.
// npm run demo: the same on a data directory of its own, with scripted agents.
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { ensureBrowser } from './browser.mjs';
import { ensureInstalled, root } from './installed.mjs';
import { isStale } from './stale.mjs';

await ensureInstalled();
if (isStale()) {
  console.log('Building Halvoran …');
  const { buildProgram } = await import('./build.mjs');
  await buildProgram();
}
ensureBrowser();

const options = process.argv.slice(2);
if (options.includes('--demo')) options.push('--halvoran-dir', demoDirectory());
const program = spawn(
  process.execPath,
  ['--enable-source-maps', join(root, 'dist/main/index.js'), ...options],
  {
    stdio: 'inherit',
  },
);
// Ctrl-C reaches the program by itself and ends it through its ordinary quit; this process only waits.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => signal === 'SIGINT' || program.kill(signal));
}
program.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)));

/** A data directory of its own, whose settings make the program a demonstration. */
function demoDirectory() {
  const folder = join(homedir(), '.halvoran_demo');
  const file = join(folder, 'config.json');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const settings = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {};
  writeFileSync(file, JSON.stringify({ ...settings, demoMode: true }, null, 2));
  return folder;
}
