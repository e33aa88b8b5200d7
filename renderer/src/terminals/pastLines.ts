import type { IBuffer, Terminal } from '@xterm/xterm';

/** What xterm holds of a line. It has no public way to free memory, and its version is fixed. */
interface KeptLine {
  readonly length: number;
  /** It goes on with the line above it. */
  readonly isWrapped: boolean;
  getNoBgTrimmedLength(): number;
  resize(columns: number, filling: unknown): boolean;
  cleanupMemory(): number;
}

type KeptBuffer = IBuffer & {
  _buffer: { lines: { get(y: number): KeptLine }; getNullCell(): unknown; ydisp: number };
};

const QUIET_MS = 5000;

/**
 * Lines that have left the screen keep their text but not the empty rest, which takes most of a terminal's memory: it is
 * dropped whenever nothing was printed for a while. Answers the way to stop. Each new size goes through `resizeInPlace`.
 */
export function shortenPastLines(terminal: Terminal): () => void {
  let quiet: ReturnType<typeof setTimeout> | undefined;
  let idle = 0;
  const shortenFrom = (start: number) => {
    idle = requestIdleCallback((time) => {
      const past = terminal.buffer.normal as KeptBuffer;
      let y = start;
      while (y < past.baseY && time.timeRemaining() > 0) shorten(past._buffer.lines.get(y++), terminal.cols);
      if (y < past.baseY) shortenFrom(y);
    });
  };
  const stop = () => {
    clearTimeout(quiet);
    cancelIdleCallback(idle);
  };
  const printing = terminal.onWriteParsed(() => {
    stop();
    quiet = setTimeout(() => shortenFrom(0), QUIET_MS);
  });
  return () => {
    stop();
    printing.dispose();
  };
}

/** Whoever reads past lines goes on reading them, however the lines wrap in the new size. */
export function resizeInPlace(terminal: Terminal, resize: () => void): void {
  const buffer = terminal.buffer.active as KeptBuffer;
  const isReading = buffer.viewportY < buffer.baseY;
  const linesBelow = isReading ? countLinesBelow(buffer) : 0;
  fillPastLines(terminal);
  // Otherwise xterm would scroll on from where the screen stood before the lines wrapped anew.
  const { _viewport } = (terminal as Terminal & { _core: { _viewport?: { _latestYDisp?: number } } })._core;
  if (_viewport) _viewport._latestYDisp = undefined;
  resize();
  if (isReading) buffer._buffer.ydisp = Math.min(buffer.baseY, topAbove(buffer, linesBelow));
}

/** With another size, programs may write in them again. */
function fillPastLines({ buffer, cols }: Terminal): void {
  const past = buffer.normal as KeptBuffer;
  const filling = past._buffer.getNullCell();
  for (let y = 0; y < past.baseY; y++) past._buffer.lines.get(y).resize(cols, filling);
}

/** From the top of the screen to the cursor. */
function countLinesBelow({ viewportY, baseY, cursorY, _buffer }: KeptBuffer): number {
  let count = 0;
  for (let y = baseY + cursorY; y > viewportY; y--) if (!_buffer.lines.get(y).isWrapped) count++;
  return count;
}

function topAbove({ baseY, cursorY, _buffer }: KeptBuffer, linesBelow: number): number {
  let y = baseY + cursorY;
  for (let left = linesBelow; y > 0; y--) {
    if (_buffer.lines.get(y).isWrapped) continue;
    if (left === 0) break;
    left--;
  }
  return y;
}

function shorten(line: KeptLine, columns: number): void {
  if (line.length < columns) return; // it is short already
  const used = line.getNoBgTrimmedLength() + 1; // an empty cell ends the last word
  if (2 * used >= columns) return; // xterm frees no less than half
  line.resize(used, undefined);
  line.cleanupMemory();
}
