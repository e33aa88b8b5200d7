import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, vi } from 'vitest';
import { stripInheritedGitEnv } from '../main/src/utils/inheritedGitEnv';
import { startOrphanWatchdog } from '../main/src/utils/testPool';

// Every test file gets a home of its own, so that no test reads or changes the developer's.
const home = mkdtempSync(join(tmpdir(), 'halvoran-home-'));
Object.assign(process.env, {
  HOME: home,
  USERPROFILE: home,
  HALVORAN_DIR: join(home, '.halvoran_test'),
  XDG_CONFIG_HOME: join(home, '.config'),
  GIT_CONFIG_NOSYSTEM: '1',
  GIT_AUTHOR_NAME: 'Ada',
  GIT_AUTHOR_EMAIL: 'ada@example.com',
  GIT_COMMITTER_NAME: 'Ada',
  GIT_COMMITTER_EMAIL: 'ada@example.com',
});

stripInheritedGitEnv(process.env); // tests run from hooks, too

// Whatever a test has left faked, its own cleaning up and the next test need real time.
afterEach(() => void vi.useRealTimers());

// A run that is killed must leave no worker behind.
const disarm = startOrphanWatchdog();
afterAll(() => disarm?.());
afterAll(() => rmSync(home, { recursive: true, force: true, maxRetries: 3 }));
