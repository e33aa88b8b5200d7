/** The native parts of a bundle, and whether its own executable can load them. */
import { type ExecFileSyncOptions, execFileSync } from 'node:child_process';
import { closeSync, openSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { runAsScriptEnvironment } from '../main/src/shell/program';
import { errorMessage } from '../main/src/utils/errorMessage';
import type { Architecture } from './architecture';
import { listFiles } from './bundleFiles';
import { DATABASE_ADDON, DATABASE_BINDING, NATIVE_HELPER_NAMES } from './bundleLayout';

/** Answers the standard output, and throws when the program fails. */
export type ProcessRunner = (
  command: string,
  args: readonly string[],
  options: ExecFileSyncOptions,
) => string | Buffer;

const ADDON_ENDING = '.node';

export interface PrebuildTarget {
  platform: string;
  arch?: string;
}

/** For which machine a file below a `prebuilds` folder was built; null for files elsewhere. */
export function parsePrebuildTarget(file: string): PrebuildTarget | null {
  const segments = file.split(/[\\/]/);
  const place = segments.lastIndexOf('prebuilds');
  const segment = place < 0 ? undefined : segments[place + 1];
  if (!segment) return null;
  const label = segment.endsWith(ADDON_ENDING) ? segment.slice(0, -ADDON_ENDING.length) : segment;
  const [platform = '', ...arch] = label.split('-');
  return arch.length > 0 ? { platform, arch: arch.join('-') } : { platform };
}

/** Packages ship add-ons for machines that this bundle never meets. */
function isForeignPrebuild(file: string, expectedArch: Architecture | null, platform: string): boolean {
  const target = parsePrebuildTarget(file);
  if (!target) return false;
  if (target.platform !== platform) return true;
  const isAnyArch = !target.arch || !expectedArch || expectedArch === 'universal';
  return !isAnyArch && !target.arch?.split('+').includes(expectedArch);
}

export function collectNativeAddons(
  folder: string,
  expectedArch: Architecture | null,
  platform: string = process.platform,
): string[] {
  return listFiles(folder).filter(
    (file) => file.endsWith(ADDON_ENDING) && !isForeignPrebuild(file, expectedArch, platform),
  );
}

export function collectNativeHelpers(
  folder: string,
  expectedArch: Architecture | null,
  platform: string = process.platform,
): string[] {
  return listFiles(folder).filter(
    (file) => NATIVE_HELPER_NAMES.has(basename(file)) && !isForeignPrebuild(file, expectedArch, platform),
  );
}

/** Its package holds a second compiled add-on, for the binding's own tests. */
export function isDatabaseAddon(file: string): boolean {
  const isPrebuilt = file.split(/[\\/]/).includes(DATABASE_BINDING) && parsePrebuildTarget(file) !== null;
  return isPrebuilt || basename(file) === DATABASE_ADDON;
}

export type Probe = { ok: true } | { ok: false; detail: string };

/**
 * Loads an add-on under the executable that ships. Neither names nor build facts tell whether the two fit. A
 * program for another processor runs translated, and measures the same.
 */
export function probeNativeModule(
  executable: string,
  modulePath: string,
  run: ProcessRunner = execFileSync,
): Probe {
  // A pipe would be cut after 8 KB, and what the runtime prints when it crashes begins with a line of 20 KB.
  const log = join(tmpdir(), `halvoran-abi-probe-${process.pid}-${Date.now()}.log`);
  const file = tryTo(() => openSync(log, 'w'));
  try {
    run(executable, ['-e', 'require(process.argv[1])', modulePath], {
      env: { ...process.env, ...runAsScriptEnvironment() },
      stdio: ['ignore', 'ignore', file ?? 'pipe'],
    });
    return { ok: true };
  } catch (error) {
    const { stderr } = Object(error) as { stderr?: unknown };
    const said = (file !== undefined && tryTo(() => readFileSync(log, 'utf8'))) || String(stderr ?? '');
    return { ok: false, detail: summarizeProbeStderr(said) || errorMessage(error) || 'unknown failure' };
  } finally {
    if (file !== undefined) tryTo(() => closeSync(file));
    rmSync(log, { force: true });
  }
}

/** The probe's own files are a convenience; the verdict stands without them. */
function tryTo<Value>(work: () => Value): Value | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}

const LONGEST_READABLE_LINE = 2000;
const LONGEST_SUMMARY = 4000;

/** What a person can read of a crash, which stands at its end. */
export function summarizeProbeStderr(text: string): string {
  const lines = text.split('\n').filter((line) => line.length <= LONGEST_READABLE_LINE);
  return lines.join('\n').trim().slice(-LONGEST_SUMMARY);
}
