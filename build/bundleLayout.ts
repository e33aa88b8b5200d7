/** What the packager makes of the built program, as far as the checks look at it. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';

/** As the packager calls its hooks. */
export interface PackagingContext {
  outputFolder: string;
  /** "mac", "windows" or another one. */
  platform: string;
  /** Differs by variant. */
  productName: string;
  /** The packager's number for the target architecture, or its name. */
  arch?: number | string;
}

const ARCHIVE = 'app.archive';

export interface BundleLayout {
  /** Everything that ships. */
  folder: string;
  /** The program and its packages. */
  archive: string;
  /** What has to be a file of its own: whatever the system loads, and whatever another process starts. */
  unpacked: string;
}

export function macLayout({ outputFolder, productName }: PackagingContext): BundleLayout {
  const folder = join(outputFolder, `${productName}.app`);
  return layoutOf(folder, join(folder, 'Contents/Resources'));
}

/** Some packagers put the program one folder below the one they name. */
export function windowsLayout({ outputFolder, productName }: PackagingContext): BundleLayout {
  const below = join(outputFolder, 'win-unpacked');
  const isBelow = !existsSync(join(outputFolder, `${productName}.exe`)) && existsSync(below);
  const folder = isBelow ? below : outputFolder;
  return layoutOf(folder, join(folder, 'resources'));
}

function layoutOf(folder: string, resources: string): BundleLayout {
  const archive = join(resources, ARCHIVE);
  return { folder, archive, unpacked: `${archive}.unpacked` };
}

/** The package of the database's native binding, and its add-on where it was compiled. */
export const DATABASE_BINDING = 'better-sqlite3';
export const DATABASE_ADDON = 'better_sqlite3.node';

/** Programs that native bindings start, and without which their add-ons load but do not work. */
export const NATIVE_HELPER_NAMES: ReadonlySet<string> = new Set([
  'spawn-helper',
  'winpty-agent.exe',
  'OpenConsole.exe',
]);

/** Agents start these scripts with a Node of their own, which cannot look into the archive. */
export const AGENT_SCRIPT_FOLDERS = ['orchestrator/mcpServer', 'orchestrator/shellHooks'];

const MIB = 1024 * 1024;

/** A whole program is well above them: its runtime alone has 95 MB. */
export const DEFAULT_MIN_WIN_UNPACKED_BYTES = 300 * MIB;
export const DEFAULT_MIN_MAC_BUNDLE_BYTES = 300 * MIB;
export const DEFAULT_MIN_ARCHIVE_BYTES = 5 * MIB;

export function formatMegabytes(bytes: number): string {
  return `${(bytes / MIB).toFixed(1)} MB`;
}
