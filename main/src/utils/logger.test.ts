/*
 * Runs a real Logger on a fresh folder, with a console that by default only collects what it is
 * given. A test logs lines, usually waits for `flush`, and then reads the folder back, because a
 * logged line may still wait in memory. Tiny byte limits make files fill up within a few lines.
 */
import { readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../../test/builders';
import { Logger, type LoggerDeps } from './logger';

// Only to let one rename fail, as it does on Windows while somebody holds the file.
vi.mock(import('node:fs'), async (load) => {
  const real = await load();
  return { ...real, renameSync: vi.fn(real.renameSync) };
});

function setUp(deps: Partial<LoggerDeps> = {}) {
  // Not created here: the logger has to make it, and a test can first put a plain file in its
  // place.
  const folder = join(temporaryFolder(), 'logs');
  const printed: string[] = [];
  const reported: string[] = [];
  const logger = new Logger({
    isVerbose: () => false,
    folder,
    console: { print: (line) => printed.push(line), report: (message) => reported.push(message) },
    ...deps,
  });
  // Full files carry their time in the name, so sorting by name puts the oldest first. The
  // infinite age moves the file in use to the end, where the newest lines are.
  const files = () => readdirSync(folder).sort((a, b) => ageOf(a) - ageOf(b) || a.localeCompare(b));
  const ageOf = (name: string) => (name === 'halvoran-current.log' ? Infinity : 0);
  const messages = () => {
    const text = files().map((name) => readFileSync(join(folder, name), 'utf8'));
    return text
      .join('')
      .trimEnd()
      .split('\n')
      .map((line) => line.replace(/^\[.*?Z\] /, ''));
  };
  return { folder, logger, printed, reported, files, messages };
}

test('the console gets every line, the file only what went wrong unless it is told more', async () => {
  let isVerbose = false;
  const { logger, printed, messages } = setUp({ isVerbose: () => isVerbose });
  const failure = new Error('no space');
  logger.info('[Main] quiet');
  logger.warn('[Main] careful', failure);
  isVerbose = true;
  logger.verbose('[Main] details');
  await logger.flush();
  expect(printed[0]).toMatch(/^\[\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z\] INFO: \[Main\] quiet$/);
  expect(printed).toHaveLength(3);
  expect(messages()).toEqual([
    'WARN: [Main] careful Error: no space',
    ...`Stack: ${failure.stack}`.split('\n'),
    'VERBOSE: [Main] details',
  ]);
});

test('what a line quotes gives the terminal no command', async () => {
  const { logger, printed, messages } = setUp();
  logger.warn('Unexpected token "\u001b]0;mine\u009c"');
  await logger.flush();
  // The time in front takes 27 characters: a bracket, 24 of the date, a bracket and a blank.
  expect([printed[0]?.slice(27), ...messages()]).toEqual(
    Array(2).fill('WARN: Unexpected token "\\u001b]0;mine\\u009c"'),
  );
});

test('a full file is put aside before the next line, and only the newest stay', async () => {
  const { folder, logger, files, messages } = setUp({ limits: { maxBytes: 100, maxFiles: 3 } });
  logger.warn('0');
  await logger.flush();
  // The clean-up must pass over a name like this: `rmSync` below would throw if it were gone. It
  // has to go before `files` counts the folder.
  writeFileSync(join(folder, 'notes.txt'), '');
  // 34 bytes each with the time, the level and the line break; "ä" has two of them.
  for (let line = 1; line < 30; line++) logger.warn(`ä${line % 10}`);
  await logger.flush();
  rmSync(join(folder, 'notes.txt'));
  expect(files()).toHaveLength(3);
  for (const name of files().slice(0, -1)) {
    const { size } = statSync(join(folder, name));
    // Two lines stay below 100 bytes and the third passes it, so a full file ends less than one
    // line above the limit.
    expect(size).toBeGreaterThanOrEqual(100);
    expect(size).toBeLessThan(140);
  }
  // Three files of up to three lines give nine at most. The very first line has no "ä" and would
  // break the match, so it must be gone.
  expect(messages().join(' ')).toMatch(/^(WARN: ä\d ?){7,9}$/);
  expect(messages().at(-1)).toBe('WARN: ä9');
});

test('a file that was full at the last end is put aside at once', async () => {
  const first = setUp();
  first.logger.warn('old');
  await first.logger.flush();
  const second = new Logger({
    isVerbose: () => false,
    folder: first.folder,
    limits: { maxBytes: 10, maxFiles: 5 },
    console: { print() {}, report() {} },
  });
  second.warn('new');
  await second.flush();
  expect(first.files()).toHaveLength(2);
  expect(first.messages()).toEqual(['WARN: old', 'WARN: new']);
});

test('no line is lost when a full file cannot be put aside', async () => {
  const { logger, reported, files, messages } = setUp({ limits: { maxBytes: 60, maxFiles: 5 } });
  vi.mocked(renameSync).mockImplementationOnce(() => {
    throw new Error('EBUSY');
  });
  for (let line = 0; line < 6; line++) logger.warn(`${line}`);
  await logger.flush();
  // A line takes 35 bytes here. Two make 70, the rename fails and the next try moves to 70 + 60 =
  // 130. Four make 140, this rename works, and the last two lines start the second file.
  expect(reported).toEqual(['[Logger] Failed to rotate log:']);
  expect(messages()).toEqual([0, 1, 2, 3, 4, 5].map((line) => `WARN: ${line}`));
  expect(files()).toHaveLength(2);
});

test('while the folder cannot be written the newest lines wait, and a note counts the others', async () => {
  const { folder, logger, reported, messages } = setUp();
  writeFileSync(folder, 'not a folder');
  for (const round of [1, 2]) {
    for (let line = 0; line < 6_000; line++) logger.warn(`${round}-${line}`);
    await logger.flush();
  }
  expect(reported).toEqual(['[Logger] Failed to initialize file logging:']);
  rmSync(folder);
  logger.error('back');
  await logger.flush();
  // 12,000 lines met room for 10,000, so 1-0 to 1-1999 went. After `oldest`, 9,999 kept lines and
  // "back" make up `rest`.
  const [note, oldest, ...rest] = messages();
  expect(note).toContain('2000 older lines were dropped');
  expect(oldest).toBe('WARN: 1-2000');
  expect(rest.slice(-2)).toEqual(['WARN: 2-5999', 'ERROR: back']);
  expect(rest).toHaveLength(10_000);
});

test('the last words of a process are on disk at once, after all that came before', () => {
  const { logger, messages } = setUp();
  logger.error('first');
  logger.fatal('last');
  // Nothing was awaited, so "first" is on disk only because `fatal` took the waiting lines along.
  expect(messages()).toEqual(['ERROR: first', 'ERROR: last']);
});

test('a broken console leaves a trace, a closed one does not, and the log goes on', async () => {
  const failures = [new Error('disk gone'), Object.assign(new Error('closed'), { code: 'EPIPE' })];
  const print = () => {
    throw failures.shift();
  };
  const { logger, messages } = setUp({ console: { print, report() {} } });
  logger.warn('one');
  logger.warn('two');
  await logger.flush();
  // A line is printed before it is appended, so the trace of the failure stands ahead of "one".
  expect(messages()).toEqual(['ERROR: Failed to write to console: disk gone', 'WARN: one', 'WARN: two']);
});
