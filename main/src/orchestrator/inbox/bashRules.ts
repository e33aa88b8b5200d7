/** What the rules for the tool "Bash" say about one command line, which may hold several commands. */
import { hasCommandSubstitution, splitShellSegments } from '../shellSegments';

/** Every command in it is covered by a rule, and none is hidden. */
export function bashCommandAllowed(command: string, specifiers: readonly string[]): boolean {
  const segments = splitCommands(command);
  return (
    segments.length > 0 &&
    !mayHideCommands(command) &&
    segments.every(
      (segment) =>
        !hasCommandSubstitution(segment) &&
        specifiers.some((specifier) => matchBashSpecifier(specifier, segment)),
    )
  );
}

/** A rule names at least one command in it, however it is spelled and wherever it stands. */
export function bashCommandSuppressed(command: string, specifiers: readonly string[]): boolean {
  // A backslash joins two lines, except in a comment.
  const readings = [command, command.replace(/\\\r?\n/g, '')];
  // What stands between backticks or brackets may run on its own, also within quotes.
  const parts = readings.flatMap((line) => [line, ...line.split(/[`()<>]/)]).flatMap(splitCommands);
  if (mayHideCommands(command)) parts.push(...readings.flatMap((line) => line.split(/[;&|\n]/)));
  return parts
    .map(plainWords)
    .some((part) => specifiers.some((specifier) => matchBashSpecifier(plainWords(specifier), part)));
}

/** "git add:*" covers "git add" with any arguments, other texts only themselves. */
export function matchBashSpecifier(specifier: string, segment: string): boolean {
  if (!specifier.endsWith(':*')) return segment === specifier;
  const prefix = specifier.slice(0, -2).trim();
  return prefix !== '' && (segment === prefix || segment.startsWith(`${prefix} `));
}

/** Unlike the plain segments, also cut where a command goes to the background and the next one follows. */
function splitCommands(command: string): string[] {
  return splitShellSegments(command).flatMap((segment) => {
    const pieces = [''];
    for (const { 0: text, groups } of segment.matchAll(UNQUOTED_BACKGROUND)) {
      if (groups?.background) pieces.push('');
      else pieces[pieces.length - 1] += text;
    }
    return pieces.map((piece) => piece.trim()).filter((piece) => piece !== '');
  });
}

/** An "&" beside ">" or after "<" belongs to a redirection. */
const UNQUOTED_BACKGROUND = /(?<background>(?<![<>])&(?!>))|"[^"]*"?|'[^']*'?|[^]/g;

/**
 * Whether the shell may read the line otherwise than the splitting above, so that a harmless first word brings
 * along a command that no rule has seen: where quotes are escaped or hidden in a comment, where an argument is a
 * command itself, and where `echo () (rm x)` gives the harmless word a new meaning.
 */
function mayHideCommands(command: string): boolean {
  const readable = command.replace(/"[^"]*"?|'[^']*'?/g, (text) => (text.startsWith("'") ? "''" : text));
  if (/\\['"<>]|\$'|[<>]\(|<</.test(readable) || EVALUATION.test(readable)) return true;
  const unquoted = readable.replace(/"[^"]*"?/g, '""');
  if (/\(\s*\)/.test(unquoted)) return true;
  return command.trim().includes('\n') && /(?:^|[\s;&|()])#/.test(unquoted);
}

/**
 * Some expansions run what a variable holds, and the line may have put that together piece by piece: `${!a}`,
 * `${a[b]}`, `${a:b}`, `${a@P}`, `$[a]`. The plain ones only stand for a text.
 */
const EVALUATION = /\$\[|\$\{(?!#?\w+(?:\}|:?[-+]|[#%/^,]|:\d+(?::\d+)?\}))/;

/** The same words for every way to quote and space them. */
function plainWords(text: string): string {
  return text
    .replace(/\$(?=['"])|['"\\]/g, '')
    .replace(/\s+/g, ' ')
    .trim();
}
