/*
 * Checks that paced printing copes with more output than can be drawn. One test floods a real
 * terminal and looks at its final state, the other counts what reaches a writer that is slow to
 * answer.
 */
import { Terminal } from '@xterm/xterm';
import { expect, test } from 'vitest';
import { printPaced } from './pacedPrinting';

test('however much a program prints at once, its last lines are there, and how it wants to be typed to', async () => {
  const terminal = new Terminal({ cols: 80, rows: 4, allowProposedApi: true });
  const print = printPaced(terminal);
  print('first\r\n');
  print('\u001b[?2004h\u001b[31mred');
  // 78 letters and a line break are 80 characters, and 12,500 such lines make 1,000,000, printed
  // 60 times.
  const lines = `${'x'.repeat(78)}\r\n`.repeat(12_500);
  for (let megabyte = 0; megabyte < 60; megabyte++) print(lines);
  print('the end');
  const { active } = terminal.buffer;
  const lastLine = () => active.getLine(active.baseY + active.cursorY);
  await expect.poll(() => lastLine()?.translateToString(true), { timeout: 20_000 }).toBe('the end');
  // The red from before the flood must not colour the last line, while the paste mode set beside
  // it must still hold.
  expect(lastLine()?.getCell(0)?.isFgDefault()).toBe(true);
  expect(terminal.modes.bracketedPasteMode).toBe(true);
});

test('a program that hides the cursor again and again while nothing can be drawn fills no memory', () => {
  let printed = 0;
  let goOn: (() => void) | undefined;
  const write = (text: string | Uint8Array, done?: () => void) => {
    printed += text.length;
    // Held back and not called, as if nothing could be drawn yet.
    goOn = done;
  };
  const print = printPaced({ write });
  // 17 characters, 3000 times, are 51,000. Printed 200 times they make 10,200,000, over twice what
  // may get through.
  const progress = '\u001b[?25l42 %\r\u001b[?25h'.repeat(3000);
  for (let picture = 0; picture < 200; picture++) print(progress);
  while (goOn) {
    const next = goOn;
    // Emptied before the call, since that may write again and set the next one.
    goOn = undefined;
    next();
  }
  expect(printed).toBeLessThan(5_000_000);
});
