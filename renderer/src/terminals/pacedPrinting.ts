import type { Terminal } from '@xterm/xterm';

/** At least half of it is kept, and that is more than the lines which a terminal keeps usually hold. */
const MOST_WAITING = 4_000_000;

/** Such as which of its two screens a program uses. */
// oxlint-disable-next-line no-control-regex -- every mode is set by one
const MODES = /\u001b\[\?[\d;]+[hl]/g;
/** Ends an escape sequence that was cut off, and the colours that went on. */
const FRESH = '\u0018\u001b[m';

/**
 * Prints as fast as the terminal can draw. When a program is faster for long, its oldest lines are left out, which would
 * scroll out of reach at once: xterm would hold everything and, from 50 MB on, throw away the newest.
 */
export function printPaced(terminal: Pick<Terminal, 'write'>): (text: string) => void {
  const waiting: string[] = [];
  let length = 0;
  let isPrinting = false;

  const take = () => {
    const text = waiting.shift() ?? '';
    length -= text.length;
    return text;
  };
  const goOn = () => {
    isPrinting = waiting.length > 0;
    if (isPrinting) terminal.write(take(), goOn);
  };
  const leaveOutOldest = () => {
    const modes = new Set<string>();
    while (length > MOST_WAITING / 2) {
      for (const mode of take().match(MODES) ?? []) {
        modes.delete(mode); // the last word counts, and some programs hide the cursor for every picture
        modes.add(mode);
      }
    }
    waiting.unshift(FRESH + [...modes].join(''));
    length += waiting[0]!.length;
  };
  return (text) => {
    waiting.push(text);
    length += text.length;
    if (length > MOST_WAITING) leaveOutOldest();
    if (!isPrinting) goOn();
  };
}
