/** What the rules for the tool "Bash" say about one command line, which may hold several commands. */
import { readShellLine, type ShellCommand, type ShellWord } from '../shellLine';
import { mayWriteUnasked, type Workplace } from '../writableFiles';
import { isReadOnlyCommand } from './readOnlyCommands';

/** Every command in it is covered by a rule, and none is hidden. `workplace` is where it may write files. */
export function bashCommandAllowed(
  line: string,
  specifiers: readonly string[],
  workplace?: Workplace,
): boolean {
  const commands = readShellLine(line) ?? [];
  return (
    commands.length > 0 &&
    commands.every(
      ({ isPlain, source }) =>
        isPlain && specifiers.some((specifier) => matchBashSpecifier(specifier, source)),
    ) &&
    redirectionsAllowed(commands, workplace)
  );
}

/** "git add:*" covers "git add" with any arguments, other texts only themselves. */
export function matchBashSpecifier(specifier: string, command: string): boolean {
  if (!specifier.endsWith(':*')) return command === specifier;
  const prefix = specifier.slice(0, -2).trim();
  return prefix !== '' && (command === prefix || command.startsWith(`${prefix} `));
}

function redirectionsAllowed(commands: readonly ShellCommand[], workplace?: Workplace): boolean {
  const files = commands.flatMap((command) =>
    command.redirections
      .filter(({ operator, target }) => !isHarmless(operator, target))
      .map(({ operator, target }) => ({ command, operator, target })),
  );
  return files.every(
    ({ command, operator, target }) =>
      workplace !== undefined &&
      operator !== '<' &&
      target.rest === 'nothing' &&
      /^[\w./]/.test(target.text) && // others mean something to one shell or another
      mayWriteUnasked(target.text, workplace) &&
      // One beside it could leave the folder, or put a link in the file's place.
      commands.every((other) => other === command || isReadOnlyCommand(other)),
  );
}

/** A text, a file to read, or one of the command's own streams. Bash takes "/dev/tcp/…" for an address. */
function isHarmless(operator: string, { text, rest }: ShellWord): boolean {
  if (operator === '<<' || operator === '<<-' || operator === '<<<') return true;
  if (rest !== 'nothing') return false;
  if (text === '/dev/null') return true;
  if (operator === '<') return !text.startsWith('/dev/');
  return (operator === '>&' || operator === '<&') && /^(\d+|-)$/.test(text);
}

/** A rule names a command in it, however that is spelled and wherever it stands, or nobody can tell. */
export function bashCommandSuppressed(line: string, specifiers: readonly string[]): boolean {
  const rules = specifiers.filter((specifier) => !/^\s*:\*$/.test(specifier)).map(readRule);
  return rules.length > 0 && mayRunAny(line, rules);
}

/** The words that a command begins with. Undefined when they cannot be read, and then they may be any. */
type Rule = readonly ShellWord[] | undefined;

function readRule(specifier: string): Rule {
  const commands = readShellLine(specifier.replace(/:\*$/, ' *'));
  return commands?.length === 1 && commands[0]?.words.length ? commands[0].words : undefined;
}

const MOST_SHELLS_IN_SHELLS = 5;

function mayRunAny(line: string, rules: readonly Rule[], depth = 0): boolean {
  const commands = depth > MOST_SHELLS_IN_SHELLS ? undefined : readShellLine(line);
  return !commands || commands.some(({ words }) => words.length > 0 && isNamed(words, rules, depth));
}

/** They run what their arguments say, or a part of it. */
const RUNNERS = new Set([
  ...['builtin', 'command', 'coproc', 'eval', 'exec', 'nocorrect', 'noglob', 'repeat', 'time', 'trap', '-'],
  ...['busybox', 'caffeinate', 'chroot', 'doas', 'env', 'fd', 'find', 'flock', 'ionice', 'nice', 'nohup'],
  ...['parallel', 'script', 'setsid', 'stdbuf', 'strace', 'su', 'sudo', 'timeout', 'watch', 'xargs'],
]);
const SHELLS = new Set(['sh', 'ash', 'bash', 'dash', 'fish', 'ksh', 'zsh']);
/** They can give other commands a new meaning. */
const REDEFINING = new Set('alias bind complete compgen enable fc hash let mapfile readarray'.split(' '));

function isNamed(words: readonly ShellWord[], rules: readonly Rule[], depth: number): boolean {
  const first = programOf(words[0]!);
  const isRunner = RUNNERS.has(first.text) || SHELLS.has(first.text);
  // At any of these words a command may begin.
  const programs = isRunner ? words.map(programOf) : [first];
  const isAmong = (...names: string[]) => programs.some(({ text }) => names.includes(text));
  if (programs.some(({ text }) => REDEFINING.has(text))) return true;
  // What it reads becomes arguments as well.
  const given = isAmong('xargs', 'parallel') ? [...words, ANYTHING] : words;
  if (rules.some((rule) => names(rule, programs, given))) return true;

  const shell = programs.findIndex(({ text }) => SHELLS.has(text));
  if (shell >= 0 && runsUnknownScript(words.slice(shell + 1))) return true;
  if (first.text === 'source' || first.text === '.') return runsUnknownScript(words.slice(1));
  return isRunner && textsOf(words).some((text) => text === undefined || mayRunAny(text, rules, depth + 1));
}

const ANYTHING: ShellWord = { text: '', rest: 'anything' };

/** The arguments that may be command lines themselves. Undefined for one that is not known in full. */
function textsOf(words: readonly ShellWord[]): (string | undefined)[] {
  const texts = words
    .filter(({ text }) => /\w/.test(text) && /[\s;&|<>()$`{]/.test(text))
    .map(({ text, rest }) => (rest === 'nothing' ? text : undefined));
  const evaluation = words.findIndex(({ text }) => text === 'eval');
  if (evaluation < 0) return texts;
  const evaluated = words.slice(evaluation + 1).map(({ text }) => text);
  return [...texts, evaluated.join(' ')];
}

function names(rule: Rule, programs: readonly ShellWord[], words: readonly ShellWord[]): boolean {
  if (!rule) return true;
  const program = programOf(rule[0]!);
  const args = rule.slice(1);
  const lastArgs = words.findLastIndex((_, at) => covers(args, words, at));
  return programs.some(
    (candidate, at) =>
      isSame(program, candidate) &&
      (program.rest !== 'nothing' ||
        candidate.rest !== 'nothing' ||
        covers(args, words, at + 1) ||
        // Options may stand before what the rule is about, as in `git -C folder push`.
        (lastArgs > at + 1 && words[at + 1]?.text.startsWith('-'))),
  );
}

function covers(rule: readonly ShellWord[], words: readonly ShellWord[], from: number): boolean {
  for (const [position, expected] of rule.entries()) {
    const word = words[from + position];
    if (!word) return expected.rest !== 'nothing' && expected.text === '';
    if (!isSame(expected, word)) return false;
    if (expected.rest !== 'nothing' || word.rest !== 'nothing') return true; // any number of words may follow
  }
  return words.length === from + rule.length;
}

/** Whether both may stand for the same text. */
function isSame(one: ShellWord, other: ShellWord): boolean {
  return (
    (one.text.startsWith(other.text) && (other.rest !== 'nothing' || one.text === other.text)) ||
    (other.text.startsWith(one.text) && one.rest !== 'nothing')
  );
}

/** `/bin/rm`, `=rm` and, where the disk does not tell them apart, `RM` are all `rm`. */
function programOf({ text, rest }: ShellWord): ShellWord {
  return { text: text.replace(/^=|^[^]*\//, '').toLowerCase(), rest };
}

/** A shell whose commands come from its input, or from something that only it will see. */
function runsUnknownScript(args: readonly ShellWord[]): boolean {
  if (args.some(({ text }) => /^-\w*c/.test(text))) return args.some(({ rest }) => rest !== 'nothing');
  const script = args.find(({ text }) => !text.startsWith('-'));
  return !script || script.rest !== 'nothing' || script.text.startsWith('/dev/');
}
