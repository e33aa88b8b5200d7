/** Goes on with a list above it, or with nothing yet. */
const GOES_ON = /^(?:\s|$|(?:[-*+]|\d+[.)]?)(?:\s|$))/;
const FENCE = /^\s*(?:(?:[-*+]|\d+[.)])\s+)?(`{3,}(?=[^`]*$)|~{3,})/;

/**
 * Cuts Markdown where one block has surely ended and another begins. Each part then means what it does in the whole
 * text, except that links and notes which are explained elsewhere stay as they are written.
 */
export function splitBlocks(text: string): string[] {
  const blocks: string[] = [];
  let start = 0;
  let fence: string | undefined;
  let isAfterGap = false;
  for (const { 0: line, index } of text.matchAll(/.*\n|.+$/g)) {
    if (fence) {
      const [closing] = /^[`~]+$/.exec(line.trim()) ?? [];
      if (closing?.startsWith(fence)) fence = undefined;
    } else {
      if (isAfterGap && !GOES_ON.test(line)) {
        blocks.push(text.slice(start, index));
        start = index;
      }
      fence = FENCE.exec(line.trimEnd())?.[1];
    }
    isAfterGap = !fence && line.trim() === '';
  }
  return [...blocks, text.slice(start)];
}
