#!/usr/bin/env node
/**
 * Takes the place of the browser for an agent in a terminal. A browser that the agent itself started would inherit the
 * secret of its run, and would be taken for one of its processes and ended with it.
 */
import { openWebAddress } from '../../utils/openOutside';
import { SPAWN_MARKER_WORKTREE_ENV, stripInheritedRunEnv } from '../../utils/spawnMarker';
import { USER_BROWSER_ENV } from './environment';

const { env } = process;
stripInheritedRunEnv(env);
delete env[SPAWN_MARKER_WORKTREE_ENV];
// The system's opener asks for the same variable, and would come back here.
const browser = env[USER_BROWSER_ENV];
if (browser) env.BROWSER = browser;
else delete env.BROWSER;

openWebAddress(process.argv[2] ?? '').catch((error: unknown) => {
  console.error(String(error));
  process.exitCode = 1;
});
