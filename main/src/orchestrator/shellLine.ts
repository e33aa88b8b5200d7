/**
 * Reads a line as bash and zsh do, or not at all. Whoever decides by it about a command must never see another one
 * than the shell runs, so all that is rare or ambiguous counts as unreadable, and a person is asked.
 *
 * Bundled into processes of their own, so this file imports nothing.
 */

/** One word as the command gets it. `text` is what is certain: all of it, or its beginning. */
export interface ShellWord {
  text: string;
  /** What the shell puts behind `text`: nothing, the names of files, or whatever a variable or a command yields. */
  rest: 'nothing' | 'files' | 'anything';
}

export interface ShellRedirection {
  operator: string;
  target: ShellWord;
}

export interface ShellCommand {
  /** As it is written, without variables that are set before it. */
  source: string;
  /** Empty where only variables are set or a block is redirected. */
  words: ShellWord[];
  redirections: ShellRedirection[];
  /** Nothing stands around it or in it: no block, no condition, no other command, no variable that is set for it. */
  isPlain: boolean;
}

/** Every command that the line may run, those inside others too. Undefined when it cannot be read literally. */
export function readShellLine(line: string): ShellCommand[] | undefined {
  const commands: ShellCommand[] = [];
  try {
    new ShellReader(line, commands).readCommands();
  } catch {
    return undefined; // it says so itself, or is nested too deeply
  }
  return commands;
}

class Unreadable extends Error {}

/** A command may follow them. */
const LEADING_KEYWORDS = new Set('! { } always if then elif else fi while until do done'.split(' '));
const UNREADABLE_KEYWORDS = new Set(['case', 'function', 'select', 'foreach']);

const ASSIGNMENT = /^[A-Za-z_]\w*(\[[^]*?\])?\+?=/;
const REDIRECTION = /\d*(&>>?|<<<|<<-?|<&|<>|>>|>\||>&|[<>](?!\())/y;
/** Sums of mere numbers. A name may hold an index, and an index may hold a command. */
const ARITHMETIC = /\$\(\([\d\s+*/%-]*\)\)/y;
/** `${name}` and the forms that only choose or cut its text. Others run what a variable holds, such as `${a@P}`. */
const PARAMETER =
  /\$\{#?(?:\w+|[@*?#])(?:\[[@*\d]\])?(?:(?::?[-+?]|##?|%%?|\/[/#%]?|\^\^?|,,?)[^'"\\`${}()<>&;|\n]*|:\d+(?::\d+)?)?\}/y;
const VARIABLE = /\$(?:\w+|[@*#?$!-])/y;
/** Without `\'`, where the simplest shells see the end. */
const ESCAPED_TEXT = /\$'((?:[^'\\]|\\[\\"nt])*)'/y;
/** `{}` and `HEAD@{1}` stay as they are. Zsh takes `{rm}` for a block. */
const LITERAL_BRACES = /\{[\w-]*\}/y;
/** Blanks that some shells take for letters, and control characters. */
const ODD_CHARACTER = /(?![ \t\n])[\s\p{Cc}]/u;

interface HereDocument {
  end: string;
  isLiteral: boolean;
  mayBeIndented: boolean;
}

/** A word that is being read. `written` is all of its own text, whatever the shell puts in between. */
interface WordDraft extends ShellWord {
  written: string;
}

class ShellReader {
  private at = 0;
  private insideCount = 0;
  private hereDocuments: HereDocument[] = [];

  constructor(
    private readonly line: string,
    private readonly commands: ShellCommand[],
  ) {}

  /** Up to the bracket that closes them, when they stand inside of another command. */
  readCommands(isInside = false, hasBracket = false): void {
    let depth = 0;
    for (;;) {
      this.skipBlanks();
      const next = this.line[this.at];
      if (next === undefined) {
        if (hasBracket || depth > 0 || this.hereDocuments.length > 0) throw new Unreadable();
        return;
      }
      if (next === '#') this.skipComment();
      else if (next === '\n') this.endLine();
      else if (next === ';' || next === '|' || (next === '&' && this.line[this.at + 1] !== '>')) this.at++;
      else if (next === '(') {
        if (this.line[this.at + 1] === '(') throw new Unreadable(); // a sum, or a block in a block
        depth++;
        this.at++;
      } else if (next === ')') {
        this.at++;
        if (depth > 0) depth--;
        else if (hasBracket && this.hereDocuments.length === 0) return;
        else throw new Unreadable();
      } else this.readCommand(isInside || depth > 0);
    }
  }

  private readCommand(isInside: boolean): void {
    const command: ShellCommand = { source: '', words: [], redirections: [], isPlain: !isInside };
    const { words, redirections } = command;
    const insideBefore = this.insideCount;
    let start = this.at;
    for (;;) {
      this.skipBlanks();
      if (this.isAtEndOfCommand()) break;
      const operator = this.take(REDIRECTION)?.[1];
      if (operator) {
        redirections.push(this.readRedirection(operator));
        this.skipBlanks();
        // The simplest shells see the end of a command in the "&", and another one behind the file.
        if (operator.startsWith('&') && !this.isAtEndOfCommand()) throw new Unreadable();
        continue;
      }
      if (this.line[this.at] === '(' && words.length === 0 && !command.isPlain) break;
      const wordStart = this.at;
      const word = this.readWord();
      const written = this.line.slice(wordStart, this.at).replaceAll('\\\n', '');
      if (words.length === 0) {
        const isAssignment = ASSIGNMENT.test(written);
        if (UNREADABLE_KEYWORDS.has(written)) throw new Unreadable();
        if (isAssignment && this.line[this.at] === '(') throw new Unreadable(); // a list
        // `PS4='$(rm x)'; set -x` runs it, and so do others.
        if (isAssignment && holdsCommand(word.written)) throw new Unreadable();
        if (isAssignment || LEADING_KEYWORDS.has(written)) {
          command.isPlain = false;
          start = this.at;
          continue;
        }
      }
      words.push({ text: word.text, rest: word.rest });
      // Zsh needs nothing between these and the next command.
      if (written === '}' || (written === ']]' && words[0]?.text === '[[')) {
        command.isPlain = false;
        break;
      }
    }
    if (words[0]?.text === 'for') {
      // `for x do rm y; done` has its command in the same line.
      if (words[2]?.text !== 'in') throw new Unreadable();
      command.isPlain = false;
    }
    if (this.insideCount > insideBefore) command.isPlain = false;
    command.source = this.line.slice(start, this.at).trim();
    this.commands.push(command);
  }

  private isAtEndOfCommand(): boolean {
    const next = this.line[this.at];
    if (next === '&') return this.line[this.at + 1] !== '>';
    return next === undefined || '\n;|)#'.includes(next);
  }

  private readRedirection(operator: string): ShellRedirection {
    this.skipBlanks();
    const start = this.at;
    const { text, rest } = this.readWord();
    const target = { text, rest };
    // `>&-rm x` closes the stream and runs `rm`.
    if (operator.endsWith('&') && /^-./.test(target.text)) throw new Unreadable();
    if (operator === '<<' || operator === '<<-') {
      if (target.rest !== 'nothing') throw new Unreadable();
      const isLiteral = /['"\\]/.test(this.line.slice(start, this.at));
      this.hereDocuments.push({ end: target.text, isLiteral, mayBeIndented: operator === '<<-' });
    }
    return { operator, target };
  }

  private readWord(): WordDraft {
    const start = this.at;
    const word = emptyWord();
    for (;;) {
      const next = this.line[this.at];
      if ((next === '<' || next === '>') && this.line[this.at + 1] === '(') {
        this.at += 2;
        this.readInside(word);
      } else if (next === undefined || ' \t\n;&|()<>'.includes(next)) break;
      else if (next === "'") {
        const end = this.line.indexOf("'", this.at + 1);
        if (end < 0) throw new Unreadable();
        append(word, this.line.slice(this.at + 1, end));
        this.at = end + 1;
      } else if (next === '"') {
        this.at++;
        this.readQuoted(word, '"');
      } else if (next === '\\') {
        const escaped = this.line[this.at + 1];
        if (escaped === undefined) throw new Unreadable();
        if (escaped !== '\n') append(word, escaped);
        this.at += 2;
      } else if (next === '$') this.readDollar(word, false);
      else if (next === '`') this.readBackticks(word);
      else if (next === '*' || next === '?' || next === '[') {
        if (word.rest === 'nothing') word.rest = 'files';
        word.written += next;
        this.at++;
      } else if (next === '{') {
        const mayBeBlock = this.at === start && !this.line.startsWith('{}', this.at);
        const literal = mayBeBlock ? undefined : this.take(LITERAL_BRACES)?.[0];
        if (literal) append(word, literal);
        else {
          word.rest = 'anything';
          this.at++;
        }
      } else {
        if (ODD_CHARACTER.test(next)) throw new Unreadable();
        append(word, next);
        this.at++;
      }
    }
    if (this.at === start) throw new Unreadable();
    if (hasCommandInIndex(word.written)) throw new Unreadable();
    const written = this.line.slice(start, this.at);
    return ['[', '[[', '{'].includes(written) ? { text: written, rest: 'nothing', written } : word;
  }

  /** Where quotes of the other kind mean nothing: up to `end`, or to the end of a here-document. */
  private readQuoted(word: WordDraft, end: '"' | undefined): void {
    for (;;) {
      const next = this.line[this.at];
      if (next === end) {
        this.at++;
        return;
      }
      if (next === undefined) throw new Unreadable();
      if (next === '$') this.readDollar(word, true);
      else if (next === '`') this.readBackticks(word);
      else if (next === '\\' && /[$`"\\\n]/.test(this.line[this.at + 1] ?? '')) {
        if (this.line[this.at + 1] !== '\n') append(word, this.line.charAt(this.at + 1));
        this.at += 2;
      } else {
        append(word, next);
        this.at++;
      }
    }
  }

  private readDollar(word: WordDraft, isQuoted: boolean): void {
    const next = this.line[this.at + 1] ?? '';
    if (next === '(') {
      if (this.take(ARITHMETIC)) word.rest = 'anything';
      else if (this.line[this.at + 2] === '(') throw new Unreadable();
      else {
        this.at += 2;
        this.readInside(word);
      }
    } else if (this.take(PARAMETER) ?? this.take(VARIABLE)) word.rest = 'anything';
    else if (next === "'" && !isQuoted) {
      const text = this.take(ESCAPED_TEXT)?.[1];
      if (text === undefined) throw new Unreadable();
      append(
        word,
        text.replace(/\\(.)/g, (_, letter: string) => ({ n: '\n', t: '\t' })[letter] ?? letter),
      );
    } else if (next === '' || /[\s'")/|.,:;%]/.test(next)) {
      if (next === '"' && !isQuoted) throw new Unreadable();
      append(word, '$');
      this.at++;
    } else throw new Unreadable();
  }

  /** The commands of a substitution. Its brackets or backticks are open. */
  private readInside(word: WordDraft): void {
    if (this.hereDocuments.length > 0) throw new Unreadable(); // whose text would begin inside
    this.insideCount++;
    this.readCommands(true, true);
    word.rest = 'anything';
  }

  private readBackticks(word: WordDraft): void {
    const end = this.line.indexOf('`', this.at + 1);
    const content = this.line.slice(this.at + 1, end);
    if (end < 0 || content.includes('\\')) throw new Unreadable();
    this.insideCount++;
    new ShellReader(content, this.commands).readCommands(true);
    this.at = end + 1;
    word.rest = 'anything';
  }

  private endLine(): void {
    this.at++;
    for (const document of this.hereDocuments.splice(0)) this.skipHereDocument(document);
  }

  private skipHereDocument({ end, isLiteral, mayBeIndented }: HereDocument): void {
    const start = this.at;
    for (;;) {
      const lineEnd = this.line.indexOf('\n', this.at);
      const written = this.line.slice(this.at, lineEnd < 0 ? undefined : lineEnd);
      const text = mayBeIndented ? written.replace(/^\t+/, '') : written;
      if (text === end) {
        const content = this.line.slice(start, this.at);
        this.at += written.length;
        if (!isLiteral) this.readExpansions(content);
        return;
      }
      // Some shells end it where a line only begins like that.
      if (lineEnd < 0 || text.startsWith(end)) throw new Unreadable();
      this.at = lineEnd + 1;
    }
  }

  private readExpansions(content: string): void {
    if (content.includes('\\\n')) throw new Unreadable(); // it may join the line that ends it
    new ShellReader(content, this.commands).readQuoted(emptyWord(), undefined);
  }

  private skipBlanks(): void {
    for (;;) {
      if (this.line.startsWith('\\\n', this.at)) this.at += 2;
      else if (this.line[this.at] === ' ' || this.line[this.at] === '\t') this.at++;
      else return;
    }
  }

  private skipComment(): void {
    const end = this.line.indexOf('\n', this.at);
    this.at = end < 0 ? this.line.length : end;
  }

  private take(pattern: RegExp): RegExpExecArray | undefined {
    pattern.lastIndex = this.at;
    const found = pattern.exec(this.line) ?? undefined;
    if (found) this.at = pattern.lastIndex;
    return found;
  }
}

function emptyWord(): WordDraft {
  return { text: '', rest: 'nothing', written: '' };
}

function append(word: WordDraft, text: string): void {
  word.written += text;
  if (word.rest === 'nothing') word.text += text;
}

/** Many commands evaluate the index of a list, also when it was quoted: `test -v 'a[$(rm x)]'`. */
function hasCommandInIndex(text: string): boolean {
  const index = text.search(/\w\[/);
  return index >= 0 && holdsCommand(text.slice(index));
}

/** As a text, which some commands would evaluate. */
function holdsCommand(text: string): boolean {
  return /\$\(|`/.test(text);
}
