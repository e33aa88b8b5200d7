/**
 * Cuts long answers into pieces that reach the agent whole. The agents' own programs drop the middle of a longer
 * one, see `maxAnswer` of the caller.
 */

/** For everything around the list or the text. */
const RESERVE = 500;

/** The items from the index `from` on that fit into one answer, at least one. `next` is the index of the rest. */
export function pageOf<Item>(
  items: readonly Item[],
  from: number,
  maxAnswer: number,
): { page: Item[]; next?: number } {
  let room = maxAnswer - RESERVE;
  let end = from;
  for (const item of items.slice(from)) {
    room -= lengthInAnswer(item) + 1;
    if (room < 0 && end > from) break;
    end += 1;
  }
  return { page: items.slice(from, end), ...(end < items.length && { next: end }) };
}

/** As much of the text as fits. `next` is the offset at which the rest begins. */
export function sliceOf(text: string, offset: number, maxAnswer: number): { slice: string; next?: number } {
  const room = maxAnswer - RESERVE;
  let end = Math.min(text.length, offset + room);
  // Line feeds and quotes take more room in JSON than in the text.
  while (lengthInAnswer(text.slice(offset, end)) > room) end = offset + Math.floor((end - offset) * 0.9);
  const isInsideCharacter = end < text.length && /[\uDC00-\uDFFF]/.test(text.charAt(end));
  if (isInsideCharacter) end -= 1;
  return { slice: text.slice(offset, end), ...(end < text.length && { next: end }) };
}

function lengthInAnswer(value: unknown): number {
  return JSON.stringify(value).length;
}
