/** Puts text of somebody else's into markdown so that it cannot end its place there and speak for us. */

/** A block that no line of the text closes. */
export function fencedMarkdown(text: string): string {
  const longestRun = Math.max(0, ...(text.match(/`+/g) ?? []).map((run) => run.length));
  const fence = '`'.repeat(Math.max(3, longestRun + 1));
  return `${fence}markdown\n${text}\n${fence}`;
}

/** For headings, list items and whatever else ends with its line. */
export function oneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}
