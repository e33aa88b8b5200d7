/**
 * Which tool calls of an agent only read. What cannot be proven to is refused, and a refusal only means that a
 * person is asked.
 *
 * Copied as text into processes that cannot load our modules, so this file imports the splitter alone.
 */
import { hasCommandSubstitution, splitShellSegments } from '../shellSegments';

export const ACCEPT_EDITS_SAFE_READONLY_TOOLS: readonly string[] = [
  'Read',
  'Glob',
  'Grep',
  'LS',
  'NotebookRead',
  'TodoWrite',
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

/** An escaped quote would hide a command from the splitter, and a variable or a list can become anything. */
const MISLEADING = /\\['"]|[${]/;
/** Line breaks, and blanks that a shell takes for letters. */
const ODD_BLANK = /[^\S \t]/;

export function isSafeReadOnlyBashCommand(rawCommand: string): boolean {
  const command = rawCommand.trim();
  if (MISLEADING.test(command) || ODD_BLANK.test(command)) return false;
  const segments = splitShellSegments(command);
  return segments.length > 0 && segments.every(isSafeReadOnlySegment);
}

function isSafeReadOnlySegment(segment: string): boolean {
  if (hasCommandSubstitution(segment) || /[<>&]/.test(segment)) return false;
  // `ls () (rm x)` gives `ls` a new meaning.
  if (/[()]/.test(segment.replace(/'[^']*'|"[^"]*"/g, ''))) return false;
  const [program = '', ...args] = segment.split(/[ \t]+/);
  if (program === 'git') return isSafeReadOnlyGitInvocation(args);
  return SAFE_READONLY_SHELL_PROGRAMS.includes(program) && !writes(program, args);
}

/** `args` is what follows `git`. A leading option is refused: the subcommand comes first. */
function isSafeReadOnlyGitInvocation([subcommand = '', ...rawArgs]: readonly string[]): boolean {
  const args = rawArgs.map(unquoted);
  const [first] = args;
  if (rawArgs.some(mayBecomeOption) || args.some((arg) => isShortFor(arg, '--output'))) return false;
  switch (subcommand) {
    case 'branch':
      return args.every((arg) => READING_BRANCH_FLAGS.test(arg));
    case 'tag':
      return args.every((arg) => arg.startsWith('-'));
    case 'remote':
      if (first === undefined || first === '-v' || first === '--verbose') return args.length <= 1;
      // An address in place of a name would be contacted.
      return (first === 'show' || first === 'get-url') && args.every((arg) => /^[\w./-]+$/.test(arg));
    case 'config':
      return ['--get', '--get-all', '--get-regexp', '--list', '-l'].includes(first ?? '');
    case 'stash':
      return first === 'list' || first === 'show';
    case 'reflog':
      return !args.some((arg) => ['expire', 'delete', 'drop', 'write'].includes(arg));
    case 'grep':
      return !args.some((arg) => isShortFor(arg, '--open-files-in-pager') || /^-[^-]*O/.test(arg));
    default:
      return ALWAYS_READONLY_GIT_SUBCOMMANDS.includes(subcommand);
  }
}

/** Everything else makes, moves, deletes or configures a branch. */
const READING_BRANCH_FLAGS =
  /^(-[arvil]+|--(all|remotes|verbose|list|show-current|ignore-case|omit-empty|(no-)?(merged|contains|color|column|abbrev)|points-at|sort|format)(=.*)?)$/;

/** Some programs that read have an option to write a file or to run another program. */
function writes(program: string, rawArgs: readonly string[]): boolean {
  const args = rawArgs.map(unquoted);
  switch (program) {
    case 'sort':
      return (
        rawArgs.some(mayBecomeOption) ||
        args.some(
          (arg) =>
            /^-[^-]*o/.test(arg) || isShortFor(arg, '--output') || isShortFor(arg, '--compress-program'),
        )
      );
    case 'uniq': // writes the second file that it is given
      return (
        args.some((arg) => arg === '--' || /[*?[]/.test(arg)) ||
        args.filter((arg) => arg === '-' || !arg.startsWith('-')).length > 1
      );
    case 'rg':
      return rawArgs.some(mayBecomeOption) || args.some((arg) => /^--(pre|hostname-bin)(=|$)/.test(arg));
    default:
      return false;
  }
}

/** A file can be named like an option, and a pattern that begins with a wildcard finds it. */
function mayBecomeOption(rawArg: string): boolean {
  return /^(''|"")*[*?[]/.test(rawArg);
}

/** Long options may be cut short as long as they stay clear. */
function isShortFor(arg: string, option: string): boolean {
  const name = arg.split('=', 1)[0] ?? '';
  return name.length > 2 && option.startsWith(name);
}

function unquoted(token: string): string {
  return token.replace(/["'\\]/g, '');
}
