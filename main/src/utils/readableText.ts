import { stripVTControlCharacters } from 'node:util';

const COMMAND_START = '\x1b[';
/** Programs that draw a screen move the cursor to the right in place of writing blanks. */
const STEP = /^\d*[CG]/;

/** What is left of a terminal's output for people who see it somewhere else. */
export function readableText(output: string): string {
  const [first = '', ...commands] = output.split(COMMAND_START);
  const spaced = commands.map((text) =>
    STEP.test(text) ? text.replace(STEP, ' ') : `${COMMAND_START}${text}`,
  );
  const lines = stripVTControlCharacters([first, ...spaced].join('')).split(/[\r\n]+/);
  return lines.filter((line) => line.trim() !== '').join('\n');
}
