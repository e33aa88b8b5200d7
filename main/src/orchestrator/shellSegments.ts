// Imports nothing: the gate that runs inside an agent's own process gets a copy of this text.

/**
 * The commands of a command line, cut at "&&", "||", ";", "|" and line feeds that stand outside quotes. A single
 * "&" does not cut: who cares about it refuses or splits there.
 */
export function splitShellSegments(command: string): string[] {
  const segments = [''];
  let quote = '';
  for (let at = 0; at < command.length; at++) {
    const character = command.charAt(at);
    const isDoubled = (character === '&' || character === '|') && command.charAt(at + 1) === character;
    if (!quote && (isDoubled || character === ';' || character === '|' || character === '\n')) {
      segments.push('');
      if (isDoubled) at += 1;
      continue;
    }
    segments[segments.length - 1] += character;
    if (quote) quote = character === quote ? '' : quote;
    else if (character === '"' || character === "'") quote = character;
  }
  return segments.map((segment) => segment.trim()).filter((segment) => segment !== '');
}

/** Whether the shell runs something else first and puts what it prints in here. */
export function hasCommandSubstitution(segment: string): boolean {
  return segment.includes('$(') || segment.includes('`');
}
