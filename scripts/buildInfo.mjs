import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

/** The settings of a build, and under which names the program reads them. The sources hold none of the addresses. */
const ADDRESSES = {
  HALVORAN_SENTRY_DSN: 'sentryDsn',
  HALVORAN_APTABASE_APP_KEY: 'aptabaseAppKey',
  HALVORAN_UPDATE_FEED_URL: 'updateFeedUrl',
};

/** What the built program knows of itself. */
export function buildInfo(root, environment = process.env) {
  const { HALVORAN_BUILD_VARIANT: wanted, HALVORAN_BUILD_ENV: stamp } = environment;
  const variant = wanted === 'dev' ? 'dev' : 'stable';
  const addresses = Object.entries(ADDRESSES).map(([setting, name]) => [name, environment[setting]]);
  const now = new Date();
  return {
    version: JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')).version,
    buildDate: now.toISOString(),
    buildTimestamp: now.getTime(),
    gitCommit: commitOf(root),
    nodeVersion: process.versions.node,
    platform: process.platform,
    arch: process.arch,
    variant,
    environment: stamp || variant,
    ...Object.fromEntries(addresses.filter(([, address]) => address)),
  };
}

/** Undefined for sources that came without their history. */
function commitOf(root) {
  try {
    const question = ['-C', root, 'rev-parse', '--short', 'HEAD'];
    return execFileSync('git', question, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] }).trim();
  } catch {
    return undefined;
  }
}
