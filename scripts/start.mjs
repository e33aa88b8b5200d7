// npm start: installs what is missing, builds what is stale, and becomes the application.
// npm run demo: the same on a data directory of its own, with scripted agents.
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { ensureBrowser } from './browser.mjs';
import { ensureInstalled, root } from './installed.mjs';
import { isStale } from './stale.mjs';

await ensureInstalled();
if (isStale()) {
  console.log('Building Halvoran …');
  // Elsewhere, since what builds the program would stay in memory.
  const { status } = spawnSync(process.execPath, [join(root, 'scripts/build.mjs')], { stdio: 'inherit' });
  if (status !== 0) process.exit(status ?? 1);
}
ensureBrowser();

const options = process.argv.slice(2);
if (options.includes('--demo')) options.push('--halvoran-dir', demoDirectory());
const program = join(root, 'dist/main/index.js');
process.argv = [process.execPath, program, ...options]; // as if it had been started by itself
await import(pathToFileURL(program).href);

/** A data directory of its own, whose settings make the program a demonstration. */
function demoDirectory() {
  const folder = join(homedir(), '.halvoran_demo');
  const file = join(folder, 'config.json');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const settings = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {};
  writeFileSync(file, JSON.stringify({ ...settings, demoMode: true }, null, 2));
  return folder;
}
