import { paints } from './paintSchedule';

/** After a letter, the next one mostly comes within this time. */
const WRITING_MS = 500;

/**
 * Whoever writes sees each letter with the next frame, and right after it what agents have written meanwhile. Drawn at
 * its usual pace, their text would stand in the way of most letters.
 */
export function putKeysFirst(): void {
  let end: ReturnType<typeof setTimeout> | undefined;
  const noteDeed = () => {
    paints.isWriting = false; // what other keys and the mouse do shows at once
    requestAnimationFrame(() => requestIdleCallback(() => paints.catchUp()));
  };
  addEventListener('keydown', noteDeed, true);
  addEventListener('pointerdown', noteDeed, true);
  const noteLetter = () => {
    paints.isWriting = true;
    clearTimeout(end);
    end = setTimeout(() => {
      paints.isWriting = false;
    }, WRITING_MS);
  };
  addEventListener('input', noteLetter, true);
}
