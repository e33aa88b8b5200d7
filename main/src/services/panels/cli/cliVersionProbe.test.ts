/*
 * Runs small shell and node scripts as real child processes through the version probe, with no
 * mocks. Each test writes its own tool file, passes it to the probe with a chosen environment, and
 * checks either the answer or the text of the rejection.
 */
import { chmodSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../../../test/builders';
import { describeMissingInterpreter, probeCliVersion, runCommandWithin } from './cliVersionProbe';
import { ownToolUnavailable } from './failureTexts';

function tool(text: string): string {
  const path = join(temporaryFolder(), 'tool.cmd'); // an ending like any other off Windows
  writeFileSync(path, text);
  // A newly written file has no execute bit, and the probe starts it directly.
  chmodSync(path, 0o755);
  return path;
}

test('a tool tells its version', async () => {
  // Echoing $1 and $MARK shows that the argument and the environment both reach the tool.
  const path = tool('#!/bin/sh\necho "tool 1.2 $1 $MARK"');
  expect(await probeCliVersion(path, { MARK: 'x' })).toEqual({
    version: 'tool 1.2 --version x\n',
    usedScriptRuntimeFallback: false,
  });
});

test('a script whose interpreter is not on the PATH runs on the script runtime', async () => {
  const path = tool('#!/usr/bin/env node\nconsole.log("3.4.5")');
  // /usr/bin/env starts by its absolute path but finds no node in /nowhere, which leads to the
  // second attempt.
  expect(await probeCliVersion(path, { PATH: '/nowhere' })).toEqual({
    version: '3.4.5\n',
    usedScriptRuntimeFallback: true,
  });
});

test('a missing interpreter is named, another failure keeps its own words', async () => {
  // String turns the rejection into text, since describeMissingInterpreter answers null for
  // anything else.
  const missing = await probeCliVersion(tool('#!/usr/bin/env some-script-engine'), {}).catch(String);
  expect(describeMissingInterpreter(missing)).toBe('some-script-engine');
  const broken = await probeCliVersion(tool('#!/bin/sh\necho not logged in >&2; exit 3'), {}).catch(String);
  expect(broken).toContain('not logged in');
  expect(describeMissingInterpreter(broken)).toBeNull();
  expect(
    describeMissingInterpreter('Command failed: x --version\nenv: node: No such file or directory\n'),
  ).toBe('node');
  expect(describeMissingInterpreter(undefined)).toBeNull();
});

test('a tool that takes too long counts as slow, and not as missing', async () => {
  // With exec, sleep takes over the shell's process, so the kill after 200 ms, reported as 0.2
  // seconds, ends sleep itself.
  const probe = probeCliVersion(tool('#!/bin/sh\nexec sleep 30'), process.env, runCommandWithin(200));
  const failure = await probe.catch(String);
  expect(failure).toContain('did not answer within 0.2 seconds');
  const names = { tool: 'OMP', name: 'OMP', command: 'omp', install: 'npm install omp', update: [] };
  expect(ownToolUnavailable(String(failure), names)).not.toContain('npm install');
});
