/*
 * Runs real xterm terminals without a page and compares what their buffers hold. The first test
 * prints the same text to two terminals, of which one has its past lines shortened, and expects
 * equal content after each print and resize. The second checks that the line at the top of the
 * view survives new widths.
 */
import { Terminal } from '@xterm/xterm';
import { expect, test, vi } from 'vitest';
import { resizeInPlace, shortenPastLines } from './pastLines';

test('a terminal whose past lines were shortened shows the same as another one', async () => {
  // Shortening waits for five quiet seconds, so the clock is faked and each print moves it on by a
  // minute.
  vi.useFakeTimers();
  vi.stubGlobal('cancelIdleCallback', () => {});
  // Runs the work at once and always reports time left, so one call gets through all past lines.
  vi.stubGlobal('requestIdleCallback', (work: IdleRequestCallback) => {
    work({ timeRemaining: () => 1, didTimeout: false });
    return 1;
  });
  const terminals = [0, 1].map(
    () => new Terminal({ cols: 40, rows: 4, scrollback: 30, allowProposedApi: true }),
  );
  const [shortened, other] = terminals as [Terminal, Terminal];
  const stop = shortenPastLines(shortened);
  const print = async (text: string) => {
    for (const one of terminals) one.write(text);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(shown(shortened)).toEqual(shown(other));
  };
  // The blue background reaches the end of its row, so that row has no empty rest to drop.
  const lines = 'tea\r\n\r\n\u001b[44mgreen tea\u001b[K\u001b[m\r\n茶\r\n';
  const long = `${'oolong '.repeat(12)}\r\n`;
  await print((lines + long).repeat(4));
  await print(long + lines);
  const { normal } = shortened.buffer;
  // `tea` keeps three cells and an empty one, so 4 instead of 40. Without this check the test
  // would also pass if nothing were ever shortened.
  const lengths = Array.from({ length: normal.baseY }, (_, y) => normal.getLine(y)?.length);
  expect(lengths).toContain('tea'.length + 1);
  for (const columns of [15, 50]) {
    resizeInPlace(shortened, () => shortened.resize(columns, 8));
    other.resize(columns, 8);
    await print(`\u001b[H\u001b[${columns}Gx`); // in a line that has come back into view
  }
  stop();
});

test('who reads past lines still reads them when they wrap in another way', async () => {
  const terminal = new Terminal({ cols: 100, rows: 6, allowProposedApi: true });
  // Cup 90 has 57 characters: one row at 100 columns, two at 30, five at 12.
  const cups = Array.from({ length: 200 }, (_, cup) => `cup ${cup} ${'of oolong '.repeat(5)}`);
  await new Promise<void>((resolve) => terminal.write(cups.join('\r\n'), resolve));
  terminal.scrollToLine(90);
  for (const [columns, rows] of [
    [30, 6],
    [80, 20],
    [12, 3],
    [100, 6],
  ] as const) {
    resizeInPlace(terminal, () => terminal.resize(columns, rows));
    const { active } = terminal.buffer;
    expect(active.getLine(active.viewportY)?.translateToString()).toMatch(/^cup 90 /);
  }
});

function shown({ buffer, cols }: Terminal) {
  return Array.from({ length: buffer.normal.length }, (_, y) => {
    const line = buffer.normal.getLine(y);
    // A cell that a shortened line no longer has counts as -1, which is also what xterm gives for
    // the default background.
    const colours = Array.from({ length: cols }, (_, x) => line?.getCell(x)?.getBgColor() ?? -1);
    return [line?.translateToString(true), line?.isWrapped, colours];
  });
}
