/*
 * Checks a signed Mac or Windows bundle and rejects with one numbered list of its faults.
 * afterSign chooses the checker by platform; the checker gets its paths from the bundle layout,
 * collects the native add-ons once and hands them to the judge functions. These answer with
 * messages, or with null where nothing is wrong, and `found` drops the nulls, so one fault does
 * not hide the next. Where a fault makes another check pointless, that check answers null and the
 * cause is reported once. Other programs are started through `run`, which a caller can replace.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import {
  type Architecture,
  archMatches,
  PE_MACHINE_BY_ARCH,
  readPeMachineType,
  resolveExpectedArch,
} from './architecture';
import { computeDirectorySize, listFiles } from './bundleFiles';
import {
  AGENT_SCRIPT_FOLDERS,
  DATABASE_BINDING,
  DEFAULT_MIN_ARCHIVE_BYTES,
  DEFAULT_MIN_MAC_BUNDLE_BYTES,
  DEFAULT_MIN_WIN_UNPACKED_BYTES,
  formatMegabytes,
  macLayout,
  type PackagingContext,
  windowsLayout,
} from './bundleLayout';
import { scanForJars } from './jarTripwire';
import {
  collectNativeAddons,
  collectNativeHelpers,
  isDatabaseAddon,
  type ProcessRunner,
  probeNativeModule,
} from './nativeModules';
import { readBundleExecutableName } from './propertyList';
import { areBundleChecksSkipped } from './skipSwitch';

/**
 * Proves that a signed bundle is whole, before anything is made from it that people install. Rejects with all that is
 * wrong at once, and changes nothing: the bundle is sealed.
 */
export async function afterSign(context: PackagingContext, run: ProcessRunner = execFileSync): Promise<void> {
  const { platform } = context;
  // The platform is compared first, so on other systems the switch is not even consulted.
  if ((platform !== 'mac' && platform !== 'windows') || areBundleChecksSkipped()) return;
  const failures = platform === 'mac' ? checkMacBundle(context, run) : checkWindowsFolder(context, run);
  if (failures.length === 0) return;
  const list = failures.map((failure, index) => `  ${index + 1}. ${failure}`);
  throw new Error(`The bundle failed ${failures.length} verification check(s):\n${list.join('\n')}`);
}

type Failure = string | null;

function checkMacBundle(context: PackagingContext, run: ProcessRunner): string[] {
  const { folder, archive, unpacked } = macLayout(context);
  // Comes before the return below, so JARs are looked for even without an architecture. They cause
  // warnings and never enter the failures.
  scanForJars(unpacked);
  // A missing architecture ends the check without failures. An unknown one, such as 99, goes on
  // with `arch` null and is reported.
  if (context.arch === undefined) return [];
  const arch = resolveExpectedArch(context.arch);
  const executable = findMacExecutable(folder, run);
  const addons = collectNativeAddons(unpacked, arch, 'darwin');
  // Helpers count for the architecture alone. The judges of add-ons and of the database get
  // `addons`, so a helper cannot pass for an add-on.
  const parts = [...addons, ...collectNativeHelpers(unpacked, arch, 'darwin')];
  return found([
    arch ? null : `the target architecture "${context.arch}" is unknown`,
    executable.failure,
    ...judgeAddons(addons, unpacked),
    arch && judgeSlices(executable.path, parts, arch, run),
    judgeDatabase(executable.path, addons, run),
    judgeSize('the packaged app', computeDirectorySize(folder), DEFAULT_MIN_MAC_BUNDLE_BYTES),
    existsSync(archive)
      ? judgeSize('the application archive', statSync(archive).size, DEFAULT_MIN_ARCHIVE_BYTES)
      : `the application archive ${archive} is missing`,
  ]);
}

function checkWindowsFolder(context: PackagingContext, run: ProcessRunner): string[] {
  const { folder, unpacked } = windowsLayout(context);
  const arch = resolveExpectedArch(context.arch);
  const path = join(folder, `${context.productName}.exe`);
  // Used twice: a missing program is reported as such, and judgeDatabase then gets null and does
  // not try to start it.
  const isThere = existsSync(path);
  const addons = collectNativeAddons(unpacked, arch, 'win32');
  return found([
    isThere ? judgeMachine(path, arch) : `the main executable ${path} is missing`,
    ...judgeAddons(addons, unpacked),
    judgeDatabase(isThere ? path : null, addons, run),
    judgeSize('the packaged app', computeDirectorySize(folder), DEFAULT_MIN_WIN_UNPACKED_BYTES),
  ]);
}

function found(failures: readonly Failure[]): string[] {
  return failures.filter((failure) => failure !== null);
}

/**
 * Either `path` or `failure` is set, never both, so callers can pass `path` on and let null mean
 * that there is nothing to run.
 */
function findMacExecutable(
  folder: string,
  run: ProcessRunner,
): { path: string; failure: null } | { path: null; failure: string } {
  const named = readBundleExecutableName(folder, run);
  if ('error' in named) return { path: null, failure: named.error };
  const path = join(folder, 'Contents/MacOS', named.name);
  if (existsSync(path)) return { path, failure: null };
  return {
    path: null,
    failure: `Info.plist names ${named.name} as CFBundleExecutable but Contents/MacOS has no such file`,
  };
}

/** What is missing among the files that have to lie beside the archive. */
function judgeAddons(addons: readonly string[], unpacked: string): Failure[] {
  const hasDatabase = addons.some(isDatabaseAddon);
  const failures = [hasDatabase ? null : `no ${DATABASE_BINDING} native addon was found in ${unpacked}`];
  // With no add-ons at all, two messages come back, this one and the one for the database. The
  // scripts are not looked for, as nothing seems to have been unpacked.
  if (addons.length === 0) {
    return [
      `no native addons were found: the native modules were not unpacked from the archive`,
      ...failures,
    ];
  }
  const scripts = listFiles(unpacked).filter((file) => file.endsWith('.cjs'));
  // The separators on both sides make it match whole folder names: `/orchestrator/shellHooks/` is
  // not found in `/orchestrator/shellHooksOld/a.cjs`.
  const missing = AGENT_SCRIPT_FOLDERS.filter(
    (folder) => !scripts.some((script) => script.includes(join('/', folder, '/'))),
  );
  return [
    ...failures,
    missing.length > 0 ? `scripts that agents start were not unpacked: ${missing.join(', ')}` : null,
  ];
}

function judgeSlices(
  executable: string | null,
  parts: readonly string[],
  arch: Architecture,
  run: ProcessRunner,
): Failure {
  // `true` lets a part of a universal program be for one processor, since separate files can serve
  // the two.
  const wrong = parts.filter((file) => !archMatches(readSlices(file, run), arch, true));
  // The executable is judged strictly: for a universal target it needs both x64 and arm64, and
  // arm64 alone fails. unshift puts it at the head of the list.
  if (executable && !archMatches(readSlices(executable, run), arch)) wrong.unshift(executable);
  if (wrong.length === 0) return null;
  return `these binaries do not contain the expected ${arch} architecture: ${wrong.join(', ')}`;
}

function readSlices(file: string, run: ProcessRunner): string[] {
  try {
    // `x86_64 arm64` and a line break become two names. Without the trim, the break would leave an
    // empty third one.
    return String(run('lipo', ['-archs', file], {}))
      .trim()
      .split(/\s+/);
  } catch {
    return []; // a file that is no binary is for no processor
  }
}

function judgeMachine(executable: string, arch: Architecture | null): Failure {
  // The table knows x64 and arm64 only, so ia32, universal and an unresolved null all end in the
  // message below.
  const expected = arch && PE_MACHINE_BY_ARCH[arch];
  if (!expected) return `there is no Windows program for the target architecture "${arch}"`;
  // A file that is no Windows program gives null here, which equals no expected type, so it is
  // refused as well.
  if (readPeMachineType(readFileSync(executable)) === expected) return null;
  return `${executable} was not built for ${arch}`;
}

function judgeDatabase(executable: string | null, addons: readonly string[], run: ProcessRunner): Failure {
  const addon = addons.find(isDatabaseAddon);
  if (!executable || !addon) return null; // reported already
  const probe = probeNativeModule(executable, addon, run);
  return probe.ok
    ? null
    : `${executable} cannot load the packaged ${DATABASE_BINDING} addon: ${probe.detail}`;
}

function judgeSize(what: string, bytes: number, floor: number): Failure {
  // A size exactly at the floor passes.
  if (bytes >= floor) return null;
  return `${what} is only ${formatMegabytes(bytes)}, and the floor is ${formatMegabytes(floor)}`;
}
