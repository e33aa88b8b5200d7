/*
 * Drives the development log through real files and reads them back, with the host application
 * deciding whether lines are kept. Lines may still wait after an append, so a flush comes before
 * each look at the disk. The files outlive the test that wrote them.
 */
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { afterEach, expect, test, vi } from 'vitest';
import { formatConsoleArgs } from './consoleText';
import { appendDevDebugLog, flushDevDebugLogs, getDevDebugLogPath } from './devDebugLog';
import { setHostApplication } from './hostApplication';

// With no host application set, appended lines are dropped.
afterEach(() => setHostApplication(undefined));

test('a run from the sources keeps everything that was printed, a release nothing', async () => {
  setHostApplication({ isPackaged: true });
  appendDevDebugLog('backend', 'log', 'BACKEND', 'release');
  await flushDevDebugLogs();
  // This has to come before the appends below, which create the file.
  expect(existsSync(getDevDebugLogPath('backend'))).toBe(false);

  setHostApplication({ isPackaged: false });
  for (const line of ['one', 'two', 'three']) appendDevDebugLog('backend', 'debug', 'BACKEND', line);
  appendDevDebugLog('frontend', 'warn', 'FRONTEND', 'elsewhere');
  await flushDevDebugLogs();
  // Only a bracket followed by a digit is a timestamp, so "[BACKEND]" survives the replacement.
  expect(readFileSync(getDevDebugLogPath('backend'), 'utf8').replace(/\[\d.*?Z\]/g, '@')).toBe(
    '@ [BACKEND] DEBUG: one\n@ [BACKEND] DEBUG: two\n@ [BACKEND] DEBUG: three\n',
  );
  expect(readFileSync(getDevDebugLogPath('frontend'), 'utf8')).toContain('WARN: elsewhere');
});

test('a log that cannot be opened costs its lines and holds nobody up', async () => {
  setHostApplication({ isPackaged: false });
  const path = getDevDebugLogPath('frontend');
  // A file left by an earlier test would make `mkdirSync` fail; the folder then put in its place
  // cannot be opened for writing.
  rmSync(path, { force: true });
  mkdirSync(path, { recursive: true });
  const reportError = vi.fn();
  appendDevDebugLog('frontend', 'log', 'FRONTEND', 'lost', { reportError });
  await flushDevDebugLogs();
  expect(reportError).toHaveBeenCalledExactlyOnceWith(
    '[devDebugLog] failed to open frontend debug log:',
    expect.any(Error),
  );
  // The same stream is used again once the folder is gone. The pattern spans the whole file, so
  // "lost" must not turn up late.
  rmSync(path, { recursive: true });
  appendDevDebugLog('frontend', 'log', 'FRONTEND', 'kept');
  await flushDevDebugLogs();
  expect(readFileSync(path, 'utf8')).toMatch(/^\S+ \[FRONTEND\] LOG: kept\n$/);
});

test('console arguments become one text', () => {
  const loop: Record<string, unknown> = {};
  // The reference to itself makes `JSON.stringify` throw, which leads to the fallback text.
  loop.self = loop;
  const failure = new Error('no');
  expect(formatConsoleArgs(['count:', 42, { a: 1 }, null, undefined])).toBe(
    'count: 42 {\n  "a": 1\n} null undefined',
  );
  expect(formatConsoleArgs([failure])).toBe(`Error: no\nStack: ${failure.stack}`);
  expect(formatConsoleArgs([loop])).toBe('[Object with circular structure: Object]');
});
