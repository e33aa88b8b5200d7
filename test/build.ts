import { spawnSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));
const folderOf = (testRun: number) => join(root, 'dist', `test-${testRun}`);

/**
 * The folder of the built program. The first test file that asks builds it, the others wait; the sources
 * a test run began with are the ones it tests.
 */
export async function builtProgram(): Promise<string> {
  const folder = folderOf(process.ppid);
  const finished = join(folder, 'finished');
  const failed = join(folder, 'failed');
  mkdirSync(join(root, 'dist'), { recursive: true });
  try {
    mkdirSync(folder);
  } catch {
    while (!existsSync(finished)) {
      if (existsSync(failed)) throw new Error('The program does not build; see the first failure.');
      await wait(50);
    }
    return folder;
  }
  const build = spawnSync(process.execPath, ['scripts/build.mjs', '--out', folder], {
    cwd: root,
    encoding: 'utf8',
    env: {
      ...process.env,
      NODE_ENV: 'production', // the page that ships, not React's development build
      HALVORAN_SENTRY_DSN: '', // whatever the tests break is nobody's problem
      HALVORAN_APTABASE_APP_KEY: '',
      HALVORAN_UPDATE_FEED_URL: '',
    },
  });
  if (build.status === 0) copyWith({ variant: 'dev', version: '0.1.0' }, folder, DEVELOPMENT);
  mkdirSync(build.status === 0 ? finished : failed);
  if (build.status !== 0) throw new Error(`The program does not build:\n${build.stdout}${build.stderr}`);
  return folder;
}

/** The same program, packaged for those who develop it: with the features that are not released yet. */
export async function builtDevelopmentProgram(): Promise<string> {
  return join(await builtProgram(), DEVELOPMENT);
}

const DEVELOPMENT = 'development';

/** The same program once more, as if it had been built with other settings. */
export async function builtProgramWith(buildInfo: object, name: string): Promise<string> {
  return copyWith(buildInfo, await builtProgram(), name);
}

function copyWith(buildInfo: object, built: string, name: string): string {
  const folder = join(built, name);
  for (const part of ['main', 'renderer']) cpSync(join(built, part), join(folder, part), { recursive: true });
  writeFileSync(join(folder, 'buildInfo.json'), JSON.stringify(buildInfo));
  return folder;
}

export function removeTestBuild(testRun: number): void {
  rmSync(folderOf(testRun), { recursive: true, force: true });
}
