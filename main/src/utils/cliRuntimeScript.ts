import { closeSync, existsSync, openSync, readSync, realpathSync } from 'node:fs';
import { dirname, resolve } from 'node:path';

/** Launchers are short; what is longer is the tool itself, or a native program. */
const LAUNCHER_BYTES = 16 * 1024;

/** Package managers write launchers that name the script from the launcher's own folder. */
const SCRIPT_BESIDE_LAUNCHER = /(?:%~?dp0%?|\$basedir)[\\/]([^"\r\n]+\.[cm]?js)"/;

/**
 * The script that a tool's launcher runs, or null when it runs none on Node. With it the tool can be started
 * although its launcher finds no Node on the PATH.
 */
export function findCliRuntimeScript(launcherPath: string): string | null {
  try {
    const launcher = realpathSync(launcherPath);
    const text = beginningOf(launcher);
    if (/^#!.*\bnode\b/.test(text)) return launcher;
    const beside = SCRIPT_BESIDE_LAUNCHER.exec(text)?.[1];
    const script = beside && resolve(dirname(launcher), beside.replaceAll('\\', '/'));
    return script && existsSync(script) ? script : null;
  } catch {
    return null; // nothing to read at that path
  }
}

function beginningOf(path: string): string {
  const file = openSync(path, 'r');
  try {
    const bytes = Buffer.alloc(LAUNCHER_BYTES);
    return bytes.toString('utf8', 0, readSync(file, bytes));
  } finally {
    closeSync(file);
  }
}
