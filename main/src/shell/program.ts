/** Facts about the running program that hold before the shell is ready and without a browser. */

import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

/** The folder that holds the built program: `main/`, `renderer/` and `buildInfo.json`. */
export function resourcesPath(): string {
  return dirname(dirname(fileURLToPath(import.meta.url)));
}

/** True for the built program, false for a development run, whose page comes from the development server. */
export function isPackaged(): boolean {
  return !process.argv.includes('--development') && existsSync(join(resourcesPath(), 'renderer/index.html'));
}

/** Runs one of the program's own scripts: start it with `process.execPath` and these variables. */
export function runAsScriptEnvironment(): Record<string, string> {
  return {};
}
