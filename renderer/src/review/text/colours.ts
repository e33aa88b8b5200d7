import type { FileLine } from './fileLines';
import { languageOf } from './languages';

/**
 * The inks of a text, one letter for each of its characters: `k` keyword, `q` quoted, `f` function, `c` comment, and a
 * blank for the rest. Capitals, and `X` for a blank, stand where words of the line were changed.
 */
type Inks = string;

export function inksOf(text: string, path: string): Inks {
  const language = languageOf(path);
  if (!language) return '';
  let inks = '';
  for (const { 0: found, index, groups = {} } of text.matchAll(language.tokens)) {
    const end = index + found.length;
    const wordInk = () => {
      if (text[index - 1] !== '.' && language.isKeyword(found)) return 'k';
      return text[end] === '(' ? 'f' : undefined;
    };
    const ink = groups.comment ? 'c' : groups.quoted ? 'q' : wordInk();
    if (ink) inks = inks.padEnd(index) + ink.repeat(found.length);
  }
  return inks;
}

/** Colours lines as the one text that they are, since comments and quotes may be longer than a line. */
export function colourLines(lines: readonly FileLine[], path: string): void {
  const inks = inksOf(lines.map(({ text }) => text).join('\n'), path);
  let start = 0;
  for (const line of lines) {
    line.inks = inks.slice(start, start + line.text.length);
    start += line.text.length + 1;
  }
}

/** Shows which characters of a coloured line are new or gone. */
export function markChanged(line: FileLine, start: number, end: number): void {
  const inks = line.inks.padEnd(end);
  const changed = inks.slice(start, end).replace(/ /g, 'x').toUpperCase();
  line.inks = inks.slice(0, start) + changed + inks.slice(end);
}
