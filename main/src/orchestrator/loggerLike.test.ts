/*
 * Checks what a logger made by makeLoggerLike writes, with an array of lines in place of the log
 * file and a spy on the console for debug.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeLoggerLike } from './loggerLike';

function fileLogger() {
  const lines: string[] = [];
  const write = (message: string) => void lines.push(message);
  return { lines, info: write, warn: write, error: write };
}

test('context reaches the log file behind the message', () => {
  const file = fileLogger();
  const logger = makeLoggerLike(file);
  logger.info('[Runs] started', { path: '/tmp/one' });
  logger.warn('[Runs] slow');
  expect(file.lines).toEqual(['[Runs] started {"path":"/tmp/one"}', '[Runs] slow']);
});

test('no context makes a log call fail', () => {
  const file = fileLogger();
  const loop: Record<string, unknown> = {};
  // The cycle makes JSON.stringify throw for the context as a whole, so each field is then tried
  // by itself and only this one is replaced. The big integer and the error become text on the way.
  loop['self'] = loop;
  makeLoggerLike(file).error('[Runs] broken', { runId: 'r1', rows: 3n, cause: new Error('full'), loop });
  expect(file.lines).toEqual([
    '[Runs] broken {"runId":"r1","rows":"3","cause":"Error: full","loop":"[unwritable]"}',
  ]);
});

test('debug lines stay out of the log file', () => {
  const shown = vi.spyOn(console, 'debug').mockImplementation(() => {});
  onTestFinished(() => shown.mockRestore());
  const file = fileLogger();
  makeLoggerLike(file).debug('[Runs] detail', { step: 1 });
  expect(file.lines).toEqual([]);
  expect(shown).toHaveBeenCalledWith('[Runs] detail {"step":1}');
});
