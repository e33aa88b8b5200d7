// Makes sure that what package-lock.json names is installed. Needs nothing but Node and npm.
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = fileURLToPath(new URL('..', import.meta.url));

/** Runs `npm ci` in `folder` when its lock file is not the one that was installed last. */
export async function ensureInstalled(folder = root, what = 'what Halvoran needs') {
  const lock = createHash('sha256')
    .update(readFileSync(join(folder, 'package-lock.json')))
    .digest('hex');
  const stamp = join(folder, 'node_modules/.installed-lock');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === lock) return;

  console.log(`Installing ${what} (once, a minute or two) …`);
  const npm = spawn('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: folder,
    stdio: ['ignore', 'inherit', 'inherit'],
    shell: process.platform === 'win32',
    env: { ...process.env, ...compiling() },
  });
  const [code] = await once(npm, 'close');
  if (code !== 0) {
    console.error(`npm could not install ${what}. Its own message stands above.`);
    process.exit(1);
  }
  writeFileSync(stamp, lock);
}

/** How native modules compile, SQLite above all, for which everybody waits. */
function compiling() {
  const prefix = dirname(dirname(process.execPath));
  const hasHeaders = existsSync(join(prefix, 'include/node/node.h'));
  return {
    JOBS: 'max',
    CFLAGS: '-O2', // what SQLite's makers advise; more takes a quarter longer
    ...(hasHeaders && { npm_config_nodedir: prefix }), // instead of fetching them
  };
}
