import { expect, test } from 'vitest';
import { TypedCommands } from './typedCommands';

/** Keys and prints in turn, beginning with keys. */
function commandsOf(...turns: string[]): string[] {
  const commands: string[] = [];
  const typed = new TypedCommands((command) => commands.push(command));
  turns.forEach((turn, position) => (position % 2 === 0 ? typed.type(turn) : typed.print(turn)));
  return commands;
}

test.each<[string, turns: string[], commands: string[]]>([
  ['a line', ['ls', 'ls', '\r', '\r\n'], ['ls']],
  ['a line that is pasted with its end', ['git status\r', 'git status\r\nclean\r\n'], ['git status']],
  ['a correction', ['lx\u007fs\r', 'lx\b\u001b[Ks\r\n'], ['ls']],
  ['arrows and colours', ['l\u001b[Cs\r', '\u001b[32ml\u001b[0ms\r\n'], ['ls']],
  [
    'marked paste',
    ['\u001b[200~make all\u001b[201~', '\u001b[7mmake all\u001b[27m', '\r', '\r\n'],
    ['make all'],
  ],
  ['a line that the shell breaks', ['echo aaabbb\r', 'echo aaa \rbbb\r\n'], ['echo aaabbb']],
  ['a line typed ahead', ['sl', 'built 1\r\nsl', 'eep 1\r', 'eep 1\r\n'], ['sleep 1']],
  ['two lines', ['a1\rb2\r', 'a1\r\nb2\r\n'], ['a1', 'b2']],
  ['a line that is given up', ['rm -rf /\u0003', 'rm -rf /^C\r\n', '\r', '\r\n'], []],
  ['a password', ['hunter2\r', '\r\nWelcome back, hunter2\r\n'], []],
  ['a password shown as stars', ['hunter2\r', '*******\r\n'], []],
])('what becomes of %s', (_, turns, commands) => {
  expect(commandsOf(...turns)).toEqual(commands);
});
