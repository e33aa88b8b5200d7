import type { FileLine, LinedFile, Passage } from './fileLines';

/** One changed file of a diff, not yet coloured. */
export interface ParsedFile extends LinedFile {
  path: string;
  /** What git calls the contents before and after. */
  contents: string;
}

const FILE_START = /^diff --(?:git|cc|combined) /;

/** What git prints about changes, also about conflicts, where a line has one sign for each parent. */
export function parseDiff(diff: string): ParsedFile[] {
  const files: ParsedFile[] = [];
  let reader: PassageReader | undefined;
  for (const line of linesOf(diff)) {
    if (reader?.takes(line)) continue;
    const file = files.at(-1);
    if (FILE_START.test(line)) {
      files.push({ path: pathInTitle(line), contents: '', isBinary: false, passages: [] });
      reader = undefined;
    } else if (file && line.startsWith('@@')) {
      reader = new PassageReader(line, reader);
      file.passages.push(reader.passage);
    } else if (file) {
      readProperty(file, line);
    }
  }
  for (const file of files) if (file.contents === NOT_IN_GIT) dropEmptyLastRow(file);
  return files;
}

/** The name that we give what git has not stored yet. Its last row is what follows the last line break. */
const NOT_IN_GIT = '0000000..0000000';

function dropEmptyLastRow({ passages }: LinedFile): void {
  const lines = passages.at(-1)?.lines ?? [];
  if (lines.length > 1 && lines.at(-1)?.text === '') lines.pop();
}

/** The lines of a text; what follows the last line break is none. */
export function linesOf(text: string): string[] {
  const lines = text.split('\n');
  if (lines.at(-1) === '') lines.pop();
  return lines;
}

/** Reads as many lines as the passage's title promises, since a removed "-- x" looks like a title of its own. */
class PassageReader {
  readonly passage: Passage;
  private readonly signs: number;
  /** How many lines of each old version and of the new one are still to come. */
  private readonly missing: number[];
  private oldNumber: number;
  private newNumber: number;

  constructor(title: string, before: PassageReader | undefined) {
    this.signs = /^@+/.exec(title)![0].length - 1;
    const ranges = [...title.matchAll(/[-+](\d+)(?:,(\d+))?(?= )/g)].slice(0, this.signs + 1);
    this.missing = ranges.map(([, , count]) => Number(count ?? 1));
    this.oldNumber = Number(ranges[0]?.[1]);
    this.newNumber = Number(ranges.at(-1)?.[1]);
    this.passage = {
      heading: title.replace(/^@+ .*? @+ ?/, '').trim(),
      hiddenLines: Math.max(0, this.newNumber - (before?.newNumber ?? 1)),
      lines: [],
    };
  }

  takes(line: string): boolean {
    if (line.startsWith('\\')) {
      // Git says so of the line before.
      this.passage.lines.push({ kind: 'same', text: 'No line break at the end of the file', inks: '' });
      return true;
    }
    if (this.missing.every((count) => count <= 0)) return false;
    this.passage.lines.push(this.read(line.slice(0, this.signs), line.slice(this.signs)));
    return true;
  }

  private read(signs: string, text: string): FileLine {
    const isRemoved = signs.includes('-');
    const isInParent = (parent: number) => (signs[parent] ?? ' ') === (isRemoved ? '-' : ' ');
    for (let parent = 0; parent < this.signs; parent++) if (isInParent(parent)) this.missing[parent]! -= 1;
    if (!isRemoved) this.missing[this.signs]! -= 1;
    return {
      kind: isRemoved ? 'removed' : signs.includes('+') ? 'added' : 'same',
      text,
      inks: '',
      ...(isInParent(0) && { oldNumber: this.oldNumber++ }),
      ...(!isRemoved && { newNumber: this.newNumber++ }),
    };
  }
}

function readProperty(file: ParsedFile, line: string): void {
  const [, property, value = ''] =
    /^(index|rename from|rename to|\+\+\+|---|Binary files|GIT binary patch) ?(.*)$/.exec(line) ?? [];
  switch (property) {
    case 'index':
      file.contents = value;
      break;
    case 'rename from':
      file.earlierPath = unquote(value);
      break;
    case 'rename to':
      file.path = unquote(value);
      break;
    case '---':
    case '+++':
      // A removed file has only its old name, a new one only the new. Git ends names that hold blanks with a tab.
      if (value !== '/dev/null') file.path = unquote(value.replace(/\t$/, '')).slice(2);
      break;
    case 'Binary files':
    case 'GIT binary patch':
      file.isBinary = true;
  }
}

/** For files without lines: both names are the same, unless the file was renamed, which has lines of its own. */
function pathInTitle(title: string): string {
  const names = title.replace(FILE_START, '');
  if (!title.startsWith('diff --git')) return unquote(names);
  return unquote(names.slice(names.length / 2 + 1)).slice(2);
}

const ESCAPES: Record<string, string> = { t: '\t', n: '\n', r: '\r', a: '\x07', b: '\b', f: '\f', v: '\v' };

/** Git quotes names with control characters, quotes or backslashes. */
function unquote(name: string): string {
  if (!name.startsWith('"')) return name;
  return name
    .slice(1, -1)
    .replace(/\\(\d{3}|.)/g, (_, code: string) =>
      code.length === 3 ? String.fromCharCode(Number.parseInt(code, 8)) : (ESCAPES[code] ?? code),
    );
}
