/**
 * Command scripts (`.cmd`, `.bat`) run only through Windows' command interpreter, which reads the line by rules
 * of its own, twice for a script, before the program splits it into arguments.
 */
import { windowsSystemFile } from './powerShell';

/** Starts a program directly: pass `windowsVerbatimArguments` on, or the line is quoted once more. */
export interface WindowsInvocation {
  command: string;
  args: string[];
  windowsVerbatimArguments: boolean;
}

/** One line that hands every argument to the program unchanged. The first word is the program. */
export function cmdCommandLine(words: readonly string[]): string {
  return words.map(quoteForCmd).join(' ');
}

export function cmdExeInvocation(commandLine: string): WindowsInvocation {
  return {
    command: windowsSystemFile('cmd.exe'),
    // No start-up commands, "!" stays itself, `%name:~…%` works, and only the outermost quotes are taken off.
    args: ['/d', '/v:off', '/e:on', '/s', '/c', `"${commandLine}"`],
    windowsVerbatimArguments: true,
  };
}

function quoteForCmd(word: string): string {
  if (/[\0\r\n]/.test(word)) {
    throw new Error('An argument with a line break cannot pass through the command interpreter');
  }
  const inside = word
    // Backslashes escape only in front of a quote, also in front of the closing one.
    .replace(/(\\+)(?="|$)/g, '$1$1')
    // A doubled quote is one quote to the program and never leaves the quoted part for the interpreter.
    .replaceAll('"', '""')
    // Variables are replaced inside quotes too. An empty piece of %cd% keeps the sign from opening a name.
    .replaceAll('%', '%%cd:~,%');
  return `"${inside}"`;
}
