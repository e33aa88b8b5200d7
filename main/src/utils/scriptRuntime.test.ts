/*
 * Covers the search for a Node that can run scripts, the environment such a child needs, and the
 * way from a launcher to the script behind it. The candidates are handed in, so the result does
 * not depend on what is installed, and the launchers are real files in temporary folders.
 */
import { chmodSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/builders';
import { findCliRuntimeScript } from './cliRuntimeScript';
import { setHostApplication } from './hostApplication';
import {
  clearScriptRuntimeExecutableCache,
  findScriptRuntimeExecutable,
  runAsScriptRuntimeGuardEnv,
} from './scriptRuntime';

// The runtime found is module state; without this, a later test would get the one an earlier test
// kept.
beforeEach(clearScriptRuntimeExecutableCache);
afterEach(() => setHostApplication(undefined));

test('the first runtime that works is kept, a failed search is not', async () => {
  const broken = join(temporaryFolder(), 'node');
  writeFileSync(broken, '#!/bin/sh\nexit 1\n');
  chmodSync(broken, 0o755);
  // Null is skipped and the broken one fails its `--version` run, which leaves the bare name. That
  // answer is not kept, so the next call searches again.
  expect(await findScriptRuntimeExecutable(() => [null, broken])).toBe('node');
  // The program's own executable is accepted without a trial run. It is then kept, which is why
  // the next call finds it with no candidates at all.
  expect(await findScriptRuntimeExecutable(() => [broken, process.execPath])).toBe(process.execPath);
  expect(await findScriptRuntimeExecutable(() => [])).toBe(process.execPath);
});

test('a packaged program runs scripts itself when there is no other runtime, and never starts anew', async () => {
  const runAsScriptEnv = { RUN_AS_SCRIPT: '1' };
  setHostApplication({ isPackaged: true, runAsScriptEnv });
  const runtime = await findScriptRuntimeExecutable(() => []);
  expect(runtime).toBe(process.execPath);
  // Only the program's own executable gets the extra environment; any other path gets an empty
  // object.
  expect(runAsScriptRuntimeGuardEnv(runtime)).toEqual(runAsScriptEnv);
  expect(runAsScriptRuntimeGuardEnv('/usr/local/bin/node')).toEqual({});
});

test('the script behind a launcher is found', () => {
  const folder = temporaryFolder();
  const script = join(folder, 'node_modules/agent/cli.js');
  mkdirSync(join(folder, 'node_modules/agent'), { recursive: true });
  // Writes a launcher with the given text beside `node_modules` and answers what is found behind
  // it.
  const launcher = (name: string, text: string) => {
    writeFileSync(join(folder, name), text);
    return findCliRuntimeScript(join(folder, name));
  };
  writeFileSync(script, '#!/usr/bin/env node\n');
  symlinkSync(script, join(folder, 'agent'));
  expect(findCliRuntimeScript(join(folder, 'agent'))).toBe(script);
  // The batch launcher names its folder as `%dp0%` and uses backslashes, the shell one uses
  // `$basedir`; both must lead to the same path.
  expect(launcher('agent.cmd', '"%_prog%"  "%dp0%\\node_modules\\agent\\cli.js" %*\r\n')).toBe(script);
  expect(launcher('agent.sh', 'exec node  "$basedir/node_modules/agent/cli.js" "$@"\n')).toBe(script);
  expect(launcher('native', '\x7fELF')).toBeNull();
  expect(findCliRuntimeScript(join(folder, 'gone'))).toBeNull();
});
