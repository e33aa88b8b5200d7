import { HALVORAN_MCP_SERVER_NAME as OWN_SERVER } from '../../../shared/agents/agentToolNames';
import type { ToolCall } from '../../../shared/types/unifiedMessage';
import { isRecord } from '../../../shared/utils/isRecord';
import { capitalised, nameInPath } from '../components/words';
import { linesOf } from '../review/text/parseDiff';
import { changedPart } from './changedPart';
import { filesOfLinePatch } from './linePatch';

/** What an agent did with one tool call, whatever the tool is called. */
export type Deed =
  | { kind: 'look'; files: readonly string[]; searchedFor?: string; page?: string; command?: string }
  | ({ kind: 'change'; files: readonly string[]; isNew: boolean } & LineCounts)
  | { kind: 'run'; command: string }
  | { kind: 'commit'; subject: string }
  | { kind: 'delegate'; helper: string; task: string }
  | { kind: 'ask'; question: string }
  | { kind: 'use'; tool: string; of?: string }
  /** Keeping its list of steps, or looking for tools. Nobody needs to read that. */
  | { kind: 'housekeeping' };

export interface LineCounts {
  added: number;
  removed: number;
}

type ToolInput = Readonly<Record<string, unknown>>;

type Call = Pick<ToolCall, 'name' | 'input'>;

/** Each call is asked about again with every message of its turn, and comparing the lines of an edit takes long. */
const known = new WeakMap<Call, Deed>();

export function deedOf(call: Call): Deed {
  const deed = known.get(call) ?? readDeed(call);
  known.set(call, deed);
  return deed;
}

const readDeed = ({ name, input }: Call): Deed => READERS[name.toLowerCase()]?.(input) ?? useOf(name);

const READERS: Record<string, (input: ToolInput) => Deed> = {
  read: (input) => ({ kind: 'look', files: [fileIn(input)] }),
  notebookread: (input) => ({ kind: 'look', files: [fileIn(input)] }),
  ls: (input) => ({ kind: 'look', files: [], searchedFor: textIn(input, 'path') }),
  glob: (input) => ({
    kind: 'look',
    files: [],
    searchedFor: textIn(input, 'pattern') || textIn(input, 'path'),
  }),
  grep: (input) => ({ kind: 'look', files: [], searchedFor: textIn(input, 'pattern') }),
  websearch: (input) => ({ kind: 'look', files: [], searchedFor: textIn(input, 'query') }),
  web_search: (input) => ({ kind: 'look', files: [], searchedFor: textIn(input, 'query') }),
  webfetch: (input) => ({ kind: 'look', files: [], page: textIn(input, 'url') }),
  bash: (input) => commandDeed(textIn(input, 'command')),
  edit: changeOf,
  multiedit: changeOf,
  notebookedit: changeOf,
  write: (input) => {
    const lines = linesOf(textIn(input, 'content')).length;
    return { kind: 'change', files: [fileIn(input)], isNew: true, added: lines, removed: 0 };
  },
  agent: delegation,
  task: delegation,
  askuserquestion: question,
  ask: question,
  ...Object.fromEntries(
    ['taskcreate', 'taskupdate', 'tasklist', 'taskget', 'todowrite', 'todo', 'toolsearch'].map((name) => [
      name,
      () => ({ kind: 'housekeeping' }) as const,
    ]),
  ),
};

function question({ questions }: ToolInput): Deed {
  const [first] = Array.isArray(questions) ? questions : [];
  return { kind: 'ask', question: isRecord(first) ? textIn(first, 'question') : 'Something' };
}

function changeOf(input: ToolInput): Deed {
  const { edits, changes } = input;
  const patched = filesOfLinePatch(textIn(input, 'input'));
  if (patched.length > 0) {
    const files = patched.map(({ path }) => nameInPath(path));
    return { kind: 'change', files, isNew: false, ...sumOf(patched) };
  }
  // Codex hands over patches, one for each file.
  const patches = Array.isArray(changes) ? changes.filter(isRecord) : [];
  if (patches.length > 0) {
    const counts = patches.map(countPatch);
    const isNew = patches.every(({ kind }) => isRecord(kind) && kind.type === 'add');
    return { kind: 'change', files: patches.map(fileIn), isNew, ...sumOf(counts) };
  }
  const replaced = Array.isArray(edits) ? edits.filter(isRecord) : [input];
  return { kind: 'change', files: [fileIn(input)], isNew: false, ...sumOf(replaced.map(countReplaced)) };
}

/** Lines that stand in both texts, in the same order, have not changed. */
function countReplaced(edit: ToolInput): LineCounts {
  const before = linesOf(textIn(edit, 'old_string') || textIn(edit, 'oldText'));
  const after = linesOf(textIn(edit, 'new_string') || textIn(edit, 'new_source') || textIn(edit, 'newText'));
  const { old, now } = changedPart(before, after);
  const kept = old.length * now.length > LONGEST_COMPARISON ? 0 : countKept(old, now);
  return { added: now.length - kept, removed: old.length - kept };
}

/** Of what was rewritten at such a length, hardly a line is left. */
const LONGEST_COMPARISON = 40_000;

function countKept(before: readonly string[], after: readonly string[]): number {
  // For each beginning of `after`, how much of it stands in what was read of `before` so far.
  let kept = [0, ...after.map(() => 0)];
  for (const line of before) {
    const next = [0];
    for (const [at, other] of after.entries()) {
      next.push(line === other ? kept[at]! + 1 : Math.max(kept[at + 1]!, next[at]!));
    }
    kept = next;
  }
  return kept.at(-1)!;
}

function countPatch(patch: ToolInput): LineCounts {
  const lines = linesOf(textIn(patch, 'diff'));
  const type = isRecord(patch.kind) ? patch.kind.type : undefined;
  // Of whole files it is the bare text.
  if (type === 'add') return { added: lines.length, removed: 0 };
  if (type === 'delete') return { added: 0, removed: lines.length };
  return {
    added: lines.filter((line) => /^\+(?!\+\+ )/.test(line)).length,
    removed: lines.filter((line) => /^-(?!-- )/.test(line)).length,
  };
}

export function sumOf(counts: readonly LineCounts[]): LineCounts {
  return {
    added: counts.reduce((sum, { added }) => sum + added, 0),
    removed: counts.reduce((sum, { removed }) => sum + removed, 0),
  };
}

function delegation(input: ToolInput): Deed {
  // OMP sends several off at once, and describes none of them shortly.
  const [first] = Array.isArray(input.tasks) ? input.tasks.filter(isRecord) : [];
  const [task = ''] = textIn(first ?? {}, 'task').split('\n', 1);
  return {
    kind: 'delegate',
    helper: helperName(textIn(input, 'subagent_type') || textIn(first ?? {}, 'agent')),
    task: textIn(input, 'description') || task.replace(/^#+ /, ''),
  };
}

/** "halvoran-test-writer" is the "Test writer". */
function helperName(type: string): string {
  const words = type.replace(/^halvoran-/, '').replaceAll('-', ' ');
  if (!words || words === 'general purpose') return 'A helper';
  return capitalised(words);
}

const COMMIT = /\bgit\b[^&|;]*\bcommit\b/;
const MESSAGE = /(?:-[a-z]*m|--message)[= ]*(?:"\$\(cat <<'?EOF'?\n\s*([^\n]+)|"([^"\n]+)|'([^'\n]+))/;

function commandDeed(whole: string): Deed {
  const command = whole.trim().replace(/^cd [^&;\n]+(?:&&|;|\n)\s*/, '');
  if (COMMIT.test(command)) {
    const [, heredoc, double, single] = MESSAGE.exec(command) ?? [];
    return { kind: 'commit', subject: (heredoc ?? double ?? single ?? '').trim() };
  }
  return isLooking(command) ? { kind: 'look', files: [], command } : { kind: 'run', command };
}

const LOOKING =
  /^\s*(?:ls|cat|head|tail|grep|rg|find|fd|tree|pwd|wc|stat|file|which|echo|sed -n|sort|uniq|cut|git (?:-C \S+ )?(?:status|log|diff|show|blame|branch|grep|ls-files|rev-parse))\b/;

/** Good enough to say what it was; nothing is decided by it. */
function isLooking(command: string): boolean {
  return (
    !/>\s*[^&\s]/.test(command.replaceAll('/dev/null', '&')) &&
    command.split(/&&|\|\||[;|\n]/).every((part) => LOOKING.test(part))
  );
}

/** Tools of other servers are called "mcp__server__tool". */
function useOf(name: string): Deed {
  const [, of, tool] = /^mcp__(.+?)__?(.+)$/.exec(name) ?? [];
  // Some agents call our own tools by their bare names.
  const isOwn = of === OWN_SERVER || name.startsWith(`${OWN_SERVER}_`);
  if (!tool && !isOwn) return { kind: 'use', tool: name };
  const words = (tool ?? name).replace(`${OWN_SERVER}_`, '').replace(/[_-]+/g, ' ');
  return { kind: 'use', tool: words, of: isOwn ? undefined : of };
}

function fileIn(input: ToolInput): string {
  const path = textIn(input, 'file_path') || textIn(input, 'path') || textIn(input, 'notebook_path');
  return nameInPath(path) || 'a file';
}

function textIn(input: ToolInput, field: string): string {
  const value = input[field];
  return typeof value === 'string' ? value : '';
}
