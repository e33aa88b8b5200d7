/*
 * Checks which data folder a start of the program settles on, given an override, the command line,
 * the environment and the build variant, and which permissions that folder gets. Each test loads
 * fresh modules through `startedAs`, often with a packaged program made up in a temporary folder.
 * Environment, command line and spies are put back after each test.
 */
import { chmodSync, mkdirSync, statSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../../test/builders';

const commandLine = process.argv;

/** The variant is read once in the life of a process, so each case gets modules of its own. */
async function startedAs(application?: { isPackaged: boolean; resourcesPath?: string }) {
  // The reset comes first, and all three modules are then imported from the same new registry. A
  // `setHostApplication` imported at the top of the file would set the application on another
  // copy, which the modules under test never read.
  vi.resetModules();
  const { setHostApplication } = await import('./hostApplication');
  setHostApplication(application);
  return { ...(await import('./halvoranDirectory')), ...(await import('./buildVariant')) };
}

/** A packaged program whose build information is each text in turn, in the order the places are read. */
function packaged(...buildInfo: (string | null)[]): { isPackaged: true; resourcesPath: string } {
  const resourcesPath = temporaryFolder();
  const places = [join(resourcesPath, 'buildInfo.json'), join(resourcesPath, 'app/main/dist/buildInfo.json')];
  places.forEach((place, index) => {
    const text = buildInfo[index];
    // Null or a missing text leaves that place without a file, so `packaged()` writes none at all.
    if (typeof text !== 'string') return;
    mkdirSync(dirname(place), { recursive: true });
    writeFileSync(place, text);
  });
  return { isPackaged: true, resourcesPath };
}

beforeEach(() => {
  // Keeps a folder set in the developer's own shell from deciding the cases.
  vi.stubEnv('HALVORAN_DIR', '');
  vi.spyOn(console, 'log').mockImplementation(() => {});
});

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  process.argv = commandLine;
});

test('the override wins over the command line, which wins over the environment', async () => {
  const { getHalvoranDirectory, getHalvoranSubdirectory, setHalvoranDirectory } = await startedAs(packaged());
  expect(getHalvoranDirectory()).toBe(join(homedir(), '.halvoran'));
  vi.stubEnv('HALVORAN_DIR', '/from/environment');
  expect(getHalvoranDirectory()).toBe('/from/environment');
  // A new array leaves `commandLine` untouched for the cleanup. "--other" shows that the value
  // ends with the next argument.
  process.argv = [...commandLine, '--halvoran-dir', '/from/flag', '--other'];
  expect(getHalvoranDirectory()).toBe('/from/flag');
  // Only the first "=" separates the flag from its value, so the folder is "/from/flag=too".
  process.argv = [...commandLine, '--halvoran-dir=/from/flag=too'];
  expect(getHalvoranSubdirectory('artifacts', 'runs')).toBe('/from/flag=too/artifacts/runs');
  setHalvoranDirectory('/from/override');
  expect(getHalvoranDirectory()).toBe('/from/override');
});

test('nobody else may look into the folder, unless the user has chosen it', async () => {
  const { prepareHalvoranDirectory } = await startedAs(packaged());
  const [own, chosen] = [join(homedir(), '.halvoran'), temporaryFolder()];
  for (const folder of [own, chosen]) {
    mkdirSync(folder, { recursive: true });
    // Set explicitly, because the mode given to `mkdirSync` is cut by the umask and does nothing
    // for a folder that already exists.
    chmodSync(folder, 0o755);
  }
  prepareHalvoranDirectory();
  vi.stubEnv('HALVORAN_DIR', chosen);
  prepareHalvoranDirectory();
  // The mask drops the file type bits, which leaves 0o700 for the program's own folder and the
  // untouched 0o755 for the chosen one.
  expect([own, chosen].map((folder) => statSync(folder).mode & 0o777)).toEqual([0o700, 0o755]);
});

test('a relative folder means the one the program was started in, wherever it works later', async () => {
  const startFolder = process.cwd();
  const { getHalvoranDirectory } = await startedAs();
  process.argv = [...commandLine, '--halvoran-dir', 'data'];
  // The working directory changes only after the modules have loaded, so the expected path rests
  // on the folder from before.
  vi.spyOn(process, 'cwd').mockReturnValue('/elsewhere');
  expect(getHalvoranDirectory()).toBe(join(startFolder, 'data'));
});

// The applications are functions, so a case writes its files only when it runs. A whole stamp
// without a variant ends the search, and the "dev" in the second place is not used; a damaged one
// lets the second place decide.
test.each([
  ['a stable build', () => packaged('{"variant":"stable"}'), '.halvoran', false],
  ['a development build', () => packaged('{"variant":"dev"}'), '.halvoran_dev_dmg', true],
  ['an unstamped build', () => packaged('{"version":"1.0.0"}', '{"variant":"dev"}'), '.halvoran', false],
  ['a build without information', () => packaged(), '.halvoran', false],
  [
    'a damaged stamp beside a whole one',
    () => packaged('{"vari', '{"variant":"dev"}'),
    '.halvoran_dev_dmg',
    true,
  ],
  ['a build that does not know its folder', () => ({ isPackaged: true }), '.halvoran', false],
  ['a run from the sources', () => ({ isPackaged: false }), '.halvoran_dev', true],
  ['a process without a desktop', () => undefined, '.halvoran_dev', false],
])('%s has its own folder and features', async (_, application, folder, isDev) => {
  const { getHalvoranDirectory, isDevBuild } = await startedAs(application());
  expect(getHalvoranDirectory()).toBe(join(homedir(), folder));
  expect(isDevBuild()).toBe(isDev);
});
