/** Codex hands every command to a shell. What people read is the command inside "/bin/bash -lc '…'". */
export function commandInside(command: string): string {
  const words = (command.match(WORD) ?? []).map(unquoted);
  const [flag = '', script] = words.slice(-2);
  return script !== undefined && SHELL.test(words[0] ?? '') && SCRIPT_FOLLOWS.test(flag) ? script : command;
}

const WORD = /(?:'[^']*'|"(?:\\[^]|[^"\\])*"|\\[^]|[^\s'"\\])+/g;
const STRETCH = /'([^']*)'|"((?:\\[^]|[^"\\])*)"|\\([^])/g;
const SHELL = /(?:^|[\\/])(?:\w*sh|powershell)(?:\.exe)?$/i;
const SCRIPT_FOLLOWS = /^(?:-l?c|-Command)$/;

function unquoted(word: string): string {
  return word.replace(
    STRETCH,
    (_, plain?: string, quoted?: string, character?: string) =>
      plain ?? quoted?.replace(/\\([$`"\\\n])/g, '$1') ?? character ?? '',
  );
}
