/** How to find comments, quoted text and known words in a file. */
interface Language {
  /** Finds a `comment`, a `quoted` text or a `word` at a time. */
  tokens: RegExp;
  /**
   * Asked by inksOf for words that are neither comment nor quoted; a word after a dot is not asked
   * about.
   */
  isKeyword: (word: string) => boolean;
}

const SLASHES = String.raw`\/\/.*`;
/** The end of the text; "$" is that of a line. */
const END = '(?![^])';
/**
 * Without its closing sign a comment runs to the end of the text, so the rest is not read as code.
 */
const SLASH_STAR = String.raw`\/\*[^]*?(?:\*\/|${END})`;
/**
 * Must stand at the start or after white space, so that "$#" in a shell script starts no comment.
 */
const HASH = String.raw`(?<!\S)#.*`;
/**
 * Cannot cross a line break: a quote that is left open matches nothing instead of swallowing the
 * lines below. A backslash takes the next character with it, so \" does not close.
 */
const DOUBLE_QUOTED = String.raw`"(?:\\.|[^"\\\n])*"`;
const SINGLE_QUOTED = String.raw`'(?:\\.|[^'\\\n])*'`;
const QUOTED = `${DOUBLE_QUOTED}|${SINGLE_QUOTED}`;
/**
 * One character or one escape, so the 'a in Rust's "&'a str" is not taken for the start of a
 * quote.
 */
const CHARACTER = String.raw`'(?:\\[^'\n]+|[^'\\\n])'`;
/**
 * May span lines. What stands in ${} is part of the match and gets the quoted ink too.
 */
const BACKTICKS = '`(?:\\\\[^]|[^`\\\\])*`';
const LONG_QUOTED = `"""[^]*?"""|'''[^]*?'''`;
/** An apostrophe within a word, as in the text between two tags, quotes nothing. */
const OWN_QUOTED = `${DOUBLE_QUOTED}|(?<!\\w)${SINGLE_QUOTED}`;
/** A slash divides where a value stands before it. */
const PATTERN = String.raw`(?<=(?:^|[=(,:;!&|?{}[]|\breturn)\s*)\/(?![*/])(?:\\.|\[(?:\\.|[^\]\\\n])*\]|[^/\\\n[])+\/[a-z]*`;
/**
 * The lookbehind keeps a match from starting inside a longer word or a number: the "xff" of 0xff
 * is no word.
 */
const WORD = String.raw`(?<![\w$])[A-Za-z_$][\w$]*`;

interface Grammar {
  comment: string;
  quoted: string;
  word?: string;
  /** Without them, every word that is found counts. */
  keywords?: string;
}

/**
 * The order of the alternatives matters: at the same position a comment wins over a quote, and a
 * quote over a word. What one match takes is not searched again, so keywords within comments stay
 * comments. inksOf reads the group names. With the flag "m", "^" in a grammar is the start of a
 * line.
 */
function language({ comment, quoted, word = WORD, keywords }: Grammar): Language {
  const known = keywords && new Set(keywords.split(/\s+/));
  return {
    tokens: new RegExp(`(?<comment>${comment})|(?<quoted>${quoted})|(?<word>${word})`, 'gm'),
    isKeyword: (found) => !known || known.has(found),
  };
}

const script = language({
  comment: `${SLASHES}|${SLASH_STAR}`,
  quoted: `${OWN_QUOTED}|${BACKTICKS}|${PATTERN}`,
  keywords: `abstract as async await break case catch class const continue declare default delete do else enum export
    extends false finally for from function if implements import in instanceof interface keyof let new null of private
    protected public readonly return satisfies static super switch this throw true try type typeof undefined var void
    while yield`,
});

const compiled = language({
  comment: `${SLASHES}|${SLASH_STAR}`,
  quoted: `${DOUBLE_QUOTED}|${CHARACTER}|${BACKTICKS}`,
  keywords: `abstract as async auto await bool boolean break byte case catch char class const constexpr continue crate
    default defer delete do double else enum explicit extends extern false final finally float fn for foreach fun func
    go goto guard if impl implements import in inline int interface internal is let long loop match mod move mut
    namespace new nil null nullptr object operator override package private protected protocol pub public readonly ref
    return sealed select self short signed sizeof static string struct super switch template this throw throws trait
    true try type typedef typename union unsafe unsigned use using val var virtual void volatile when where while yield`,
});

/**
 * The long quotes come first, or """ would be read as an empty "" and the start of another quote.
 */
const python = language({
  comment: HASH,
  quoted: `${LONG_QUOTED}|${QUOTED}`,
  keywords: `and as assert async await break case class continue def del elif else except False finally for from global
    if import in is lambda match None nonlocal not or pass raise return self True try while with yield`,
});

const shell = language({
  comment: HASH,
  quoted: QUOTED,
  keywords: `alias begin break case class continue def do done elif else elsif end ensure esac exit export false fi for
    function if in include local module nil require rescue return self set source super then true unless until when
    while yield`,
});

/**
 * Joined to its own capitals below, so "select" and "SELECT" are known, but "Select" is not.
 */
const QUERY_WORDS = `add all alter and as asc begin between by case check column commit constraint create default delete
  desc distinct drop else end exists foreign from group having if in index inner insert into is join key left like limit
  not null on or order outer primary references returning select set table then union unique update values view when
  where with`;

const query = language({
  comment: `--.*|${SLASH_STAR}`,
  quoted: QUOTED,
  keywords: `${QUERY_WORDS} ${QUERY_WORDS.toUpperCase()}`,
});

/**
 * Has no keywords, so each at-rule and each name at the start of a line before a colon and white
 * space is coloured: "color: red" is, "a:hover" is not.
 */
const style = language({
  comment: SLASH_STAR,
  quoted: QUOTED,
  word: String.raw`@[\w-]+|(?<=^\s*)[\w-]+(?=:\s)`,
});

/**
 * Quotes count right after "=", as attribute values do, so apostrophes in the prose between tags
 * colour nothing. The words are tag names, after "<" or "</".
 */
const markup = language({
  comment: `<!--[^]*?(?:-->|${END})`,
  quoted: `(?<==)(?:${QUOTED})`,
  word: String.raw`(?<=<\/?)[\w:.-]+`,
});

/**
 * A quote that opens a line, after blanks or dashes, is left to the word pattern, which takes it
 * when ":" or "=" follows. In {"name": "x"} spread over lines, "name" is thus a key and "x"
 * quoted.
 */
const data = language({
  comment: HASH,
  quoted: String.raw`(?<!^[\s-]*)(?:${QUOTED})`,
  word: String.raw`(?<=^[\s-]*)[\w"][\w."/-]*(?=\s*[:=])`,
});

const NAME_ENDINGS: readonly [Language, string][] = [
  [script, 'js jsx mjs cjs ts tsx mts cts javascript typescript'],
  [
    compiled,
    'c cc cpp cs dart go gradle h hpp java kt kts m mm php proto rs scala swift zig csharp kotlin rust',
  ],
  [python, 'py pyi python'],
  [shell, 'bash dockerfile gemfile makefile rakefile rb ruby sh shell zsh'],
  [query, 'sql'],
  [style, 'css less scss'],
  [markup, 'astro html htm plist svelte svg vue xml'],
  [data, 'conf ini json jsonc lock tf toml yaml yml'],
];

/**
 * The keys are in lower case because languageOf lowers what it looks up: the part after the last
 * dot or slash. "src/Makefile" is found as "makefile", and a bare "python" finds its language as
 * "main.py" does.
 */
const byEnding = new Map(
  NAME_ENDINGS.flatMap(([spoken, endings]) =>
    endings.split(' ').map((ending): [string, Language] => [ending, spoken]),
  ),
);

/** Undefined for prose and for what we do not know. */
export const languageOf = (path: string): Language | undefined =>
  byEnding.get(/[^./]*$/.exec(path)![0].toLowerCase());
