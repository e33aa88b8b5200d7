// Copied as text into processes that cannot load our modules, so this file imports nothing.

/**
 * The commands of a shell line, each on its own: cut at `&&`, `||`, `;`, `|` and line breaks outside quotes. It
 * knows no escapes and no `$'…'`, so whoever decides by it refuses lines that hold them.
 */
export function splitShellSegments(command: string): string[] {
  const segments = [''];
  let quote = '';
  for (let position = 0; position < command.length; position++) {
    const character = command.charAt(position);
    const pair = command.slice(position, position + 2);
    if (!quote && (pair === '&&' || pair === '||')) {
      segments.push('');
      position += 1;
    } else if (!quote && (character === ';' || character === '|' || character === '\n')) {
      segments.push('');
    } else {
      segments[segments.length - 1] += character;
      if (quote === character) quote = '';
      else if (!quote && (character === '"' || character === "'")) quote = character;
    }
  }
  return segments.map((segment) => segment.trim()).filter((segment) => segment !== '');
}

export function hasCommandSubstitution(segment: string): boolean {
  return segment.includes('$(') || segment.includes('`');
}
