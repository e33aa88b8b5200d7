import type { IBuffer, Terminal } from '@xterm/xterm';

/** What xterm holds of a line. It has no public way to free memory, and its version is fixed. */
interface KeptLine {
  readonly length: number;
  getNoBgTrimmedLength(): number;
  resize(columns: number, filling: unknown): boolean;
  cleanupMemory(): number;
}

type KeptBuffer = IBuffer & { _buffer: { lines: { get(y: number): KeptLine }; getNullCell(): unknown } };

const QUIET_MS = 5000;

/**
 * Lines that have left the screen keep their text but not the empty rest, which takes most of a terminal's memory: it is
 * dropped whenever nothing was printed for a while. Answers the way to stop. Call `fillPastLines` before each new size.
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

/** With another size, programs may write in them again. */
export function fillPastLines({ buffer, cols }: Terminal): void {
  const past = buffer.normal as KeptBuffer;
  const filling = past._buffer.getNullCell();
  for (let y = 0; y < past.baseY; y++) past._buffer.lines.get(y).resize(cols, filling);
}

function shorten(line: KeptLine, columns: number): void {
  if (line.length < columns) return; // it is short already
  const used = line.getNoBgTrimmedLength() + 1; // an empty cell ends the last word
  if (2 * used >= columns) return; // xterm frees no less than half
  line.resize(used, undefined);
  line.cleanupMemory();
}
