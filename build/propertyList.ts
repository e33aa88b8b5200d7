import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessage } from '../main/src/utils/errorMessage';
import type { ProcessRunner } from './nativeModules';

export type ExecutableName = { name: string } | { error: string };

/** The main executable as the bundle itself names it; the product's name differs by variant. */
export function readBundleExecutableName(appPath: string, run: ProcessRunner = execFileSync): ExecutableName {
  const path = join(appPath, 'Contents/Info.plist');
  if (!existsSync(path)) return { error: `Contents/Info.plist is missing from ${appPath}` };
  let text = readFileSync(path, 'utf8');
  if (text.startsWith('bplist00')) {
    try {
      text = String(run('plutil', ['-convert', 'xml1', '-o', '-', path], {})); // the signed file stays as it is
    } catch (error) {
      return { error: `could not read the binary Info.plist at ${path}: ${errorMessage(error)}` };
    }
  }
  const name = /<key>CFBundleExecutable<\/key>\s*<string>([^<]*)<\/string>/.exec(text)?.[1]?.trim();
  return name ? { name } : { error: `Info.plist at ${path} declares no CFBundleExecutable` };
}
