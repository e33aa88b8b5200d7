/*
 * Turns the name and input of a tool call into a question, a subject and, where there is one, a
 * reason. A call that `codexRequestInWords` can word keeps that wording. Any other goes through
 * steps that build on each other: fields of known tools are renamed, the path is shortened, and
 * then a reading is chosen from `READINGS`. What the reading does not tell is listed field by
 * field, so a tool without a reading can still be judged.
 */
import { isRecord } from '../../../../shared/utils/isRecord';
import { changedPart } from '../../chat/changedPart';
import { filesOfLinePatch } from '../../chat/linePatch';
import { withShownDirections } from '../../components/shownDirections';
import { nameInPath } from '../../components/words';
import { linesOf } from '../../review/text/parseDiff';
import { marked, patchesInWords, pathWithin, textOf } from './callText';
import { codexRequestInWords } from './codexRequest';

/** A tool call as a person judges it. */
export interface ToolCallInWords {
  question: string;
  /** Why, in the agent's own words. */
  about?: string;
  /** Everything that the agent hands to the tool. */
  subject: string;
}

type ToolInput = Readonly<Record<string, unknown>>;

/**
 * Both functions get the input after its fields were renamed and its path was shortened. A field
 * that `subject` uses but `told` lacks would appear twice, once more in the list of remaining
 * fields.
 */
interface Reading {
  question: (input: ToolInput) => string;
  subject: (input: ToolInput) => string;
  /** What question, subject and `about` already say. */
  told: readonly string[];
}

/** The tools whose input reads better than as a list of its fields. */
const READINGS: Record<string, Reading> = {
  Bash: {
    question: () => 'Run a command?',
    subject: ({ command }) => textOf(command),
    told: ['command'],
  },
  Edit: {
    question: (input) => `Change ${fileName(input)}?`,
    // `changes` goes first. Without it, what is left of the input is itself one edit, with its old
    // and new string.
    subject: ({ file_path, changes, ...input }) =>
      changes ? patchesInWords(changes) : `${textOf(file_path)}\n${changedLines(input)}`,
    told: ['file_path', 'old_string', 'new_string', 'changes'],
  },
  LinePatch: {
    question: ({ input }) => {
      // The paths come out of the patch text, since one patch may touch several files. If none is
      // found, the question speaks of "a file".
      const files = filesOfLinePatch(textOf(input)).map(({ path }) => nameInPath(path));
      return `Change ${files.join(' and ') || 'a file'}?`;
    },
    subject: ({ input }) => textOf(input),
    told: ['input'],
  },
  MultiEdit: {
    question: (input) => `Change ${fileName(input)}?`,
    subject: ({ file_path, edits }) =>
      [textOf(file_path), ...(Array.isArray(edits) ? edits.map(changedLines) : [])].join('\n'),
    told: ['file_path', 'edits'],
  },
  Write: {
    question: (input) => `Write ${fileName(input)}?`,
    subject: ({ file_path, content }) => `${textOf(file_path)}\n${marked('+', content)}`,
    told: ['file_path', 'content'],
  },
  Read: {
    question: (input) => `Read ${fileName(input)}?`,
    subject: ({ file_path }) => textOf(file_path),
    told: ['file_path'],
  },
  WebFetch: {
    question: () => 'Open a web page?',
    subject: ({ url }) => textOf(url),
    told: ['url'],
  },
  WebSearch: {
    question: () => 'Search the web?',
    subject: ({ query }) => textOf(query),
    told: ['query'],
  },
  ExitPlanMode: {
    question: () => 'Is the plan right?',
    subject: ({ plan }) => textOf(plan),
    told: ['plan'],
  },
};

/** Files in `folder`, where the agent works, go by their path within it. */
export function toolCallInWords(toolName: string, given: ToolInput, folder?: string): ToolCallInWords {
  // Comes before everything else, because its result already has its question and subject. Only
  // the directions in the text still have to be made visible.
  const asked = codexRequestInWords(given, folder);
  if (asked) return { ...asked, subject: withShownDirections(asked.subject) };
  // Fields are renamed only for tools that have a reading. In another tool `path` or `i` may mean
  // something else, so they are listed under their own names.
  const familiar = Object.hasOwn(READINGS, toolName) ? inFamiliarFields(given) : given;
  // Has to follow the renaming, since `fromWithin` looks at `file_path` alone.
  const input = folder ? fromWithin(folder, familiar) : familiar;
  const reading = READINGS[readingOf(toolName, input)];
  // With a reading, `description` becomes `about` and need not be listed again. Without one
  // nothing counts as told, and it stays in the list.
  const told = reading ? [...reading.told, 'description'] : [];
  // Only false and null are left out. Of `{ limit: 0, all: false }` the line for `limit` remains.
  const rest = Object.entries(input)
    .filter(([name, value]) => !told.includes(name) && value !== false && value !== null)
    .map(([name, value]) => `${name}: ${textOf(value)}`);
  const { description } = input;
  return {
    question: reading?.question(input) ?? questionAbout(toolName),
    ...(reading && typeof description === 'string' && { about: description }),
    subject: withShownDirections([reading?.subject(input), ...rest].filter(Boolean).join('\n')),
  };
}

/**
 * An edit comes in three shapes. A list of `edits` is looked for first, then patch text in
 * `input`; what remains is read as a single edit.
 */
const readingOf = (toolName: string, input: ToolInput): string => {
  if (toolName !== 'Edit') return toolName;
  if (Array.isArray(input.edits)) return 'MultiEdit';
  return typeof input.input === 'string' ? 'LinePatch' : toolName;
};

/** OMP and Pi have names of their own for the same things. OMP says in `i` what it is up to. */
function inFamiliarFields({ i, path, oldText, newText, edits, ...input }: ToolInput): ToolInput {
  // A field is renamed only where it is present, because an undefined one would overwrite a
  // `file_path` that the input already has. Each edit in a list goes through the same renaming.
  return {
    ...input,
    ...(path !== undefined && { file_path: path }),
    ...(oldText !== undefined && { old_string: oldText }),
    ...(newText !== undefined && { new_string: newText }),
    ...(i !== undefined && { description: i }),
    ...(edits !== undefined && {
      edits: Array.isArray(edits)
        ? edits.map((edit) => (isRecord(edit) ? inFamiliarFields(edit) : edit))
        : edits,
    }),
  };
}

function fromWithin(folder: string, input: ToolInput): ToolInput {
  const { file_path: path } = input;
  return typeof path === 'string' ? { ...input, file_path: pathWithin(folder, path) } : input;
}

/** Tools of other servers are called "mcp__server__tool". */
function questionAbout(toolName: string): string {
  // The first group is lazy, so the server ends at the next double underscore:
  // "mcp__git__list__all" gives the server "git" and the tool "list__all". Without a match both
  // are undefined, and the full name is used.
  const [, server, tool] = /^mcp__(.+?)__(.+)$/.exec(toolName) ?? [];
  return server ? `Use “${tool}” of ${server}?` : `Use “${toolName}”?`;
}

const fileName = ({ file_path }: ToolInput): string => nameInPath(textOf(file_path)) || 'a file';

function changedLines(edit: unknown): string {
  if (!isRecord(edit)) return textOf(edit);
  const before = textOf(edit.old_string);
  const after = textOf(edit.new_string);
  // Each side is split with an eye on the other, so that a change in nothing but the last line
  // break still shows as a difference.
  const { begin, old, now, end } = changedPart(linesBeside(after, before), linesBeside(before, after));
  const part = (sign: string, lines: string[]) => lines.map((line) => `${sign} ${line}`);
  return [...part(' ', begin), ...part('−', old), ...part('+', now), ...part(' ', end)].join('\n');
}

/** Without its last line break, a text joins the line that follows it in the file. */
function linesBeside(other: string, text: string): string[] {
  // "a" beside "b\n" gets the extra line, but "a" beside "b" does not, as neither ends in a break.
  // An empty text has no last line to speak of.
  const joins = text !== '' && !text.endsWith('\n') && other.endsWith('\n');
  return joins ? [...linesOf(text), '\\ No line break at the end'] : linesOf(text);
}
