/**
 * Which tool calls of an agent only read. What cannot be proven to is refused, and a refusal only means that a
 * person is asked.
 *
 * Bundled into processes of their own, so this file imports nothing but the reader of shell lines.
 */
import { readShellLine, type ShellCommand, type ShellWord } from '../shellLine';

export const ACCEPT_EDITS_SAFE_READONLY_TOOLS: readonly string[] = [
  'Read',
  'Glob',
  'Grep',
  'LS',
  'NotebookRead',
  'TodoWrite',
  // Its own plan as well, since Claude keeps it step by step.
  'TaskCreate',
  'TaskGet',
  'TaskList',
  'TaskUpdate',
];

/** They read and print, whatever they are given, except for the options in `WRITING_ARGUMENTS`. */
const SAFE_READONLY_SHELL_PROGRAMS: readonly string[] = [
  'ls',
  'pwd',
  'cat',
  'head',
  'tail',
  'wc',
  'grep',
  'rg',
  'echo',
  'which',
  'stat',
  'sort',
  'uniq',
  'cut',
  'diff',
];

const ALWAYS_READONLY_GIT_SUBCOMMANDS: readonly string[] = [
  'status',
  'diff',
  'log',
  'show',
  'blame',
  'shortlog',
  'reflog',
  'rev-parse',
  'rev-list',
  'describe',
  'ls-files',
  'ls-tree',
  'cat-file',
  'grep',
  'show-branch',
  'whatchanged',
  'name-rev',
  'merge-base',
  'count-objects',
  'verify-commit',
  'verify-tag',
  'var',
];

export function isSafeReadOnlyToolCall(toolName: string, input: unknown): boolean {
  if (ACCEPT_EDITS_SAFE_READONLY_TOOLS.includes(toolName)) return true;
  if (toolName !== 'Bash' || typeof input !== 'object' || input === null) return false;
  return 'command' in input && typeof input.command === 'string' && isSafeReadOnlyBashCommand(input.command);
}

export function isSafeReadOnlyBashCommand(rawCommand: string): boolean {
  const line = rawCommand.trim();
  if (/[\r\n]/.test(line) || /[<>&]/.test(line.replaceAll('&&', ''))) return false;
  const commands = readShellLine(line) ?? [];
  return commands.length > 0 && commands.every(isReadOnlyCommand);
}

/** Whatever its redirections do. */
export function isReadOnlyCommand({ isPlain, words }: ShellCommand): boolean {
  if (!isPlain || words.some(mayBecomeOtherOption)) return false;
  const [program, ...args] = words;
  if (program?.rest !== 'nothing') return false;
  if (program.text === 'git') return isSafeReadOnlyGitInvocation(args);
  return SAFE_READONLY_SHELL_PROGRAMS.includes(program.text) && !writes(program.text, args);
}

/** A variable can become anything, and a file can be named like an option: `--o*` finds `--output=f`. */
function mayBecomeOtherOption({ text, rest }: ShellWord): boolean {
  return rest === 'anything' || (rest === 'files' && text.startsWith('-'));
}

/** `args` is what follows `git`. A leading option is refused: the subcommand comes first. */
function isSafeReadOnlyGitInvocation([subcommand, ...words]: readonly ShellWord[]): boolean {
  const args = words.map(({ text }) => text);
  const [first] = args;
  const hasPattern = words.some(({ rest }) => rest === 'files');
  if (subcommand?.rest !== 'nothing' || words.some(mayBecomeOption)) return false;
  if (args.some((arg) => isShortFor(arg, '--output'))) return false;
  switch (subcommand.text) {
    case 'branch':
      return args.every((arg) => READING_BRANCH_FLAGS.test(arg));
    case 'tag':
      return args.every((arg) => arg.startsWith('-'));
    case 'remote':
      if (first === undefined || first === '-v' || first === '--verbose') return args.length <= 1;
      // An address in place of a name would be contacted.
      return (
        !hasPattern &&
        (first === 'show' || first === 'get-url') &&
        args.every((arg) => /^[\w./-]+$/.test(arg))
      );
    case 'config':
      return ['--get', '--get-all', '--get-regexp', '--list', '-l'].includes(first ?? '');
    case 'stash':
      return first === 'list' || first === 'show';
    case 'reflog':
      return !hasPattern && !args.some((arg) => ['expire', 'delete', 'drop', 'write'].includes(arg));
    case 'grep':
      return !args.some((arg) => isShortFor(arg, '--open-files-in-pager') || /^-[^-]*O/.test(arg));
    default:
      return ALWAYS_READONLY_GIT_SUBCOMMANDS.includes(subcommand.text);
  }
}

/** Everything else makes, moves, deletes or configures a branch. */
const READING_BRANCH_FLAGS =
  /^(-[arvil]+|--(all|remotes|verbose|list|show-current|ignore-case|omit-empty|(no-)?(merged|contains|color|column|abbrev)|points-at|sort|format)(=.*)?)$/;

/** Some programs that read have an option to write a file or to run another program. */
function writes(program: string, words: readonly ShellWord[]): boolean {
  const args = words.map(({ text }) => text);
  switch (program) {
    case 'sort':
      return (
        words.some(mayBecomeOption) ||
        args.some(
          (arg) =>
            /^-[^-]*o/.test(arg) || isShortFor(arg, '--output') || isShortFor(arg, '--compress-program'),
        )
      );
    case 'uniq': // writes the second file that it is given
      return (
        words.some(({ text, rest }) => text === '--' || rest === 'files') ||
        args.filter((arg) => arg === '-' || !arg.startsWith('-')).length > 1
      );
    case 'rg':
      return words.some(mayBecomeOption) || args.some((arg) => /^--(pre|hostname-bin)(=|$)/.test(arg));
    default:
      return false;
  }
}

/** A pattern that begins with a wildcard finds a file that is named like an option. */
function mayBecomeOption({ text, rest }: ShellWord): boolean {
  return rest === 'files' && text === '';
}

/** Long options may be cut short as long as they stay clear. */
function isShortFor(arg: string, option: string): boolean {
  const name = arg.split('=', 1)[0] ?? '';
  return name.length > 2 && option.startsWith(name);
}
