/*
 * Builds bundles in temporary folders and hands them to afterSign, which has to accept a whole one
 * and reject a damaged one with every expected fault in its message. Hollow files meet the size
 * floors without filling the disk. On the Mac side the executable is a script around the current
 * Node, so the database add-on is really loaded, while `lipo` is answered by the test's own
 * runner; the Windows test starts no program at all. The last test holds the real build against
 * the script folders that afterSign looks for.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { builtProgram } from '../test/build';
import { temporaryFolder } from '../test/builders';
import { afterSign } from './afterSign';
import { AGENT_SCRIPT_FOLDERS, type PackagingContext } from './bundleLayout';
import type { ProcessRunner } from './nativeModules';

const warn = vi.spyOn(console, 'warn');
beforeEach(() => {
  // The spy is made once for the whole file, so calls from the test before would still be counted
  // without the reset. The empty return value keeps warnings out of the output.
  warn.mockReset().mockReturnValue();
  vi.spyOn(console, 'log').mockReturnValue();
});

const MIB = 1024 * 1024;
/**
 * An ES module has no `require` of its own. Resolving the package.json gives the package's folder
 * wherever it is installed.
 */
const packages = createRequire(import.meta.url);
const databaseAddon = join(
  dirname(packages.resolve('better-sqlite3/package.json')),
  'build/Release/better_sqlite3.node',
);

function write(file: string, content: string | Buffer = ''): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
}

/** A file of any size that takes no room on the disk. */
function writeHollow(file: string, bytes: number): void {
  // truncateSync works on a file that exists, so an empty one is written first and then stretched
  // to the wanted size.
  write(file);
  truncateSync(file, bytes);
}

/** What everything of the program that is not packed looks like. */
function unpack(folder: string): void {
  // The folder linux-x64 makes this a foreign prebuild for darwin and win32 alike, so it is never
  // counted among the add-ons.
  write(join(folder, 'node_modules/node-pty/prebuilds/linux-x64/pty.node'), 'of another system');
  cpSync(databaseAddon, join(folder, 'node_modules/better-sqlite3/build/Release/better_sqlite3.node'));
  for (const scripts of AGENT_SCRIPT_FOLDERS) write(join(folder, 'main', scripts, 'script.cjs'));
}

/** A bundle in which nothing is wrong, on a machine whose `lipo` finds Intel binaries. */
function macBundle() {
  const outputFolder = temporaryFolder();
  const contents = join(outputFolder, 'Halvoran Dev.app/Contents');
  const executable = join(contents, 'MacOS/Halvoran');
  const archive = join(contents, 'Resources/app.archive');
  const unpacked = `${archive}.unpacked`;
  write(join(contents, 'Info.plist'), '<key>CFBundleExecutable</key>\n<string>Halvoran</string>');
  // The script passes its arguments on to the Node that runs the tests, so the probe's `-e` call
  // loads the real add-on. The quotes keep a path with spaces in one piece.
  write(executable, `#!/bin/sh\nexec '${process.execPath}' "$@"\n`);
  chmodSync(executable, 0o755);
  writeHollow(archive, 6 * MIB);
  // This file alone reaches the floor of 300 MiB, which passes because the size check is `>=`.
  writeHollow(join(contents, 'Frameworks/runtime'), 300 * MIB);
  // listFiles skips links, so this one adds nothing to the size.
  symlinkSync('runtime', join(contents, 'Frameworks/current'));
  unpack(unpacked);
  // The answer for `lipo` is the same for every file, even for the shell script, so the default
  // target x64 fits. Everything else is really run, and a broken add-on therefore fails when it is
  // loaded, not by its architecture.
  const run: ProcessRunner = (command, args, options) =>
    command === 'lipo' ? 'x86_64\n' : execFileSync(command, args, options);
  // The context is spread last, so a test can replace any value. `arch: undefined` replaces the 1
  // as well, because the key is present.
  const verify = (context: Partial<PackagingContext> = {}) =>
    afterSign({ outputFolder, platform: 'mac', productName: 'Halvoran Dev', arch: 1, ...context }, run);
  return { contents, executable, archive, unpacked, verify };
}

test('a whole bundle passes without a word', async () => {
  await macBundle().verify();
  expect(warn).not.toHaveBeenCalled();
});

type Bundle = ReturnType<typeof macBundle>;
const databaseOf = ({ unpacked }: Bundle) => join(unpacked, 'node_modules/better-sqlite3');

// The last column holds a piece of each expected message. Its length is compared with the count in
// the error, so damage that causes an additional fault fails the row.
test.each<[string, (bundle: Bundle) => void, failures: string[]]>([
  [
    'a database add-on that is none',
    (bundle) => write(join(databaseOf(bundle), 'build/Release/better_sqlite3.node'), 'text'),
    ['cannot load the packaged better-sqlite3 addon: '],
  ],
  [
    'no database add-on among others',
    (bundle) => {
      // The add-on written next keeps the list of add-ons from being empty, which would be
      // reported as a second failure.
      rmSync(databaseOf(bundle), { recursive: true });
      write(join(bundle.unpacked, 'node_modules/node-pty/build/Release/pty.node'));
    },
    ['no better-sqlite3 native addon was found'],
  ],
  [
    'scripts that stayed in the archive',
    ({ unpacked }) => rmSync(join(unpacked, 'main/orchestrator/shellHooks'), { recursive: true }),
    ['were not unpacked: orchestrator/shellHooks'],
  ],
  [
    'an executable that is gone',
    ({ executable }) => rmSync(executable),
    ['Info.plist names Halvoran as CFBundleExecutable but'],
  ],
  [
    'stubs instead of a program',
    ({ contents, archive }) => {
      // 4096 bytes are about 0.004 MiB, printed as 0.0 MB. Without the Frameworks folder, the
      // whole app falls below its floor too.
      truncateSync(archive, 4096);
      rmSync(join(contents, 'Frameworks'), { recursive: true });
    },
    ['the packaged app is only', 'the application archive is only 0.0 MB'],
  ],
  [
    'nothing in it',
    ({ contents }) => rmSync(contents, { recursive: true }),
    [
      'Contents/Info.plist is missing from',
      'no native addons were found',
      'no better-sqlite3 native addon was found',
      'the packaged app is only 0.0 MB',
      'app.archive is missing',
    ],
  ],
])('a bundle with %s is refused with everything that is wrong', async (_, damage, failures) => {
  const bundle = macBundle();
  damage(bundle);
  // Kept as a promise, so that one run of the checks can be asserted on several times.
  const verified = bundle.verify();
  await expect(verified).rejects.toThrow(`failed ${failures.length} verification check(s):\n  1. `);
  for (const failure of failures) await expect(verified).rejects.toThrow(failure);
});

test('a bundle for other processors names each binary that does not fit', async () => {
  const { verify, executable } = macBundle();
  // ia32 needs a slice called i386, but the runner answers x86_64 for each file, so the executable
  // and the add-on are both listed.
  const failure = verify({ arch: 'ia32' });
  await expect(failure).rejects.toThrow('do not contain the expected ia32 architecture');
  await expect(failure).rejects.toThrow(executable);
  await expect(failure).rejects.toThrow('better_sqlite3.node');
  // 99 is no known ordinal and resolves to null. The slices are then not judged, and the unknown
  // target is itself the failure.
  await expect(verify({ arch: 99 })).rejects.toThrow('architecture "99" is unknown');
});

test('archives with native code of their own are named and stay where they are', async () => {
  const { verify, unpacked } = macBundle();
  const jars = [join(unpacked, 'foo.jar'), join(unpacked, 'sub/bar.jar')];
  for (const jar of jars) write(jar);
  // Without an architecture the Mac check ends after the scan for JARs, so these files lead to
  // warnings and not to a rejection.
  await verify({ arch: undefined });
  const warnings = warn.mock.calls.flat().join('\n');
  for (const expected of ['2 JAR file(s)', ...jars]) expect(warnings).toContain(expected);
  expect(jars.every((jar) => existsSync(jar))).toBe(true);
});

/** The head of a Windows program. */
function portableExecutable(machine: number): Buffer {
  const image = Buffer.alloc(0x90);
  image.write('MZ');
  // The value at 0x3c tells where the signature begins, here 0x80. The machine type follows its
  // four bytes, at 0x84.
  image.writeUInt32LE(0x80, 0x3c);
  image.write('PE\0\0', 0x80);
  image.writeUInt16LE(machine, 0x84);
  return image;
}

// With win-unpacked there is no Halvoran.exe in the output folder itself, so windowsLayout goes
// one folder down.
test.each(['', 'win-unpacked'])('a Windows program in "%s" is verified, too', async (below) => {
  const outputFolder = temporaryFolder();
  const folder = join(outputFolder, below);
  write(join(folder, 'Halvoran.exe'), portableExecutable(0x8664));
  unpack(join(folder, 'resources/app.archive.unpacked'));
  const probed: string[] = [];
  // push answers the new length, which String turns into output. As nothing is thrown, the probe
  // counts as passed.
  const run: ProcessRunner = (command) => String(probed.push(command));
  const verify = (arch: string) =>
    afterSign({ outputFolder, platform: 'windows', productName: 'Halvoran', arch }, run);
  await expect(verify('x64')).rejects.toThrow('the packaged app is only');
  writeHollow(join(folder, 'runtime.dll'), 310 * MIB);
  await verify('x64');
  // The two calls so far each probed once, so a set is compared. It also shows that no `lipo` is
  // called for Windows.
  expect(new Set(probed)).toEqual(new Set([join(folder, 'Halvoran.exe')]));
  await expect(verify('arm64')).rejects.toThrow('was not built for arm64');
});

test('the checks can be switched off, and say so; other systems have none', async () => {
  const empty = { outputFolder: temporaryFolder(), productName: 'X' };
  await afterSign({ ...empty, platform: 'linux' });
  expect(warn).not.toHaveBeenCalled();
  vi.stubEnv('HALVORAN_SKIP_BUNDLE_CHECKS', '1');
  // Undone even when an expectation fails, or the variable would switch off the checks for later
  // tests.
  onTestFinished(() => void vi.unstubAllEnvs());
  // The folder is empty, so this call would reject if the checks ran.
  await afterSign({ ...empty, platform: 'windows', arch: 1 });
  expect(warn).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('HALVORAN_SKIP_BUNDLE_CHECKS=1'));
});

test('every script that the build makes for agents is among those that have to be unpacked', async () => {
  const main = join(await builtProgram(), 'main');
  const scripts = readdirSync(main, { recursive: true, encoding: 'utf8' }).filter((file) =>
    file.endsWith('.cjs'),
  );
  const isChecked = (script: string) => AGENT_SCRIPT_FOLDERS.some((folder) => script.startsWith(folder));
  // Without this, a build that made no scripts would satisfy the next expectation with an empty
  // list.
  expect(scripts.length).toBeGreaterThan(0);
  expect(scripts.filter((script) => !isChecked(script))).toEqual([]);
});
