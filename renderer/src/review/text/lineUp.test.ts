/*
 * Feeds small diffs and texts to lineUpDiff and lineUpText and compares the lines that come back.
 * Parsing, numbering, fingerprints, changed words and colours are thus tested together, through
 * the two functions that use them.
 */
import { expect, test } from 'vitest';
import type { FileLine } from './fileLines';
import { lineUpDiff, lineUpText } from './lineUp';

/**
 * The empty string at the end gives the diff a final line break, so that another file can be
 * joined on directly.
 */
const diffOf = (path: string, ...lines: string[]) =>
  [`diff --git a/${path} b/${path}`, 'index 1111111..2222222 100644', `--- a/${path}`, `+++ b/${path}`]
    .concat(lines, '')
    .join('\n');

/** "20|  |-|text": the numbers before and after, the sign, the text. */
const shown = ({ oldNumber, newNumber, kind, text }: FileLine) =>
  [oldNumber, newNumber, { same: ' ', added: '+', removed: '-' }[kind], text].join('|');

// In the first file "--- a comment" is the removed line "-- a comment". The counts in the "@@"
// title decide that it still belongs to the passage.
test('a diff is read line by line, however much a line looks like a title', () => {
  const diff = [
    diffOf(
      'a.sql',
      '@@ -18,3 +18,3 @@ create function paid()',
      ' select 1',
      '--- a comment',
      '+++ b comment',
      ' from x',
      '@@ -40,2 +40 @@',
      ' end',
      '-last',
      '\\ No newline at end of file',
    ),
    'diff --git a/old name.txt b/new name.txt\nsimilarity index 100%\nrename from old name.txt\nrename to new name.txt\n',
    'diff --git "a/t\\tb.png" "b/t\\tb.png"\nindex 1..2 100644\nBinary files "a/t\\tb.png" and "b/t\\tb.png" differ\n',
    'diff --git a/gone.txt b/gone.txt\ndeleted file mode 100644\n--- a/gone.txt\n+++ /dev/null\n@@ -1 +0,0 @@\n-bye\n',
  ].join('');
  const [sql, ...others] = lineUpDiff(diff);
  expect(sql?.passages.map(({ heading, hiddenLines }) => [heading, hiddenLines])).toEqual([
    ['paid', 17],
    ['', 19],
  ]);
  expect(sql?.passages.flatMap(({ lines }) => lines.map(shown))).toEqual([
    '18|18| |select 1',
    '19||-|-- a comment',
    '|19|+|++ b comment',
    '20|20| |from x',
    '40|40| |end',
    '41||-|last',
    '|| |No line break at the end of the file',
  ]);
  expect(others).toMatchObject([
    { path: 'new name.txt', earlierPath: 'old name.txt', passages: [] },
    { path: 't\tb.png', isBinary: true },
    { path: 'gone.txt', passages: [{ lines: [{ text: 'bye' }] }] },
  ]);
});

// Two signs stand before each line, one for each parent. The old number follows the first parent:
// " +mine" was in it and gets 2, "+ theirs" was not and gets none.
test('a conflict shows both sides and the lines that git wrote between them', () => {
  const diff = `diff --cc a.txt
index 1,2..0
--- a/a.txt
+++ b/a.txt
@@@ -1,2 -1,2 +1,6 @@@
  one
++<<<<<<< HEAD
 +mine
++=======
+ theirs
++>>>>>>> main
`;
  expect(lineUpDiff(diff)[0]?.passages[0]?.lines.map(shown)).toEqual([
    '1|1| |one',
    '|2|+|<<<<<<< HEAD',
    '2|3|+|mine',
    '|4|+|=======',
    '|5|+|theirs',
    '|6|+|>>>>>>> main',
  ]);
});

test('what was read stays read when it is committed or moves, and not when it changes', () => {
  // The start changes the line numbers alone, which are not part of the fingerprint.
  const fingerprint = (start: number, text: string) =>
    lineUpDiff(diffOf('a.ts', `@@ -${start},2 +${start},2 @@`, ' same', '-old', `+${text}`))[0]?.fingerprint;
  expect(fingerprint(1, 'new')).toBe(fingerprint(7, 'new'));
  expect(fingerprint(1, 'new')).not.toBe(fingerprint(1, 'newer'));
});

// The first removed line skips "// seconds", which shares too little with it, and pairs with the
// second added line. The signature line then finds no partner, since "send" has little more than a
// bracket in common with it.
test('changed words stand out where a line was replaced by one like it', () => {
  const [file] = lineUpDiff(
    diffOf(
      'a.ts',
      '@@ -57,3 +59,4 @@',
      '-  return 4 ** attempt * 1000',
      '-  const signature = sign(event.body)',
      '+  // seconds',
      '+  return 4 ** (attempt - 1) * 1000',
      '+  send({ body: event.body, occurred_at: now })',
      ' }',
    ),
  );
  // Keeps the characters whose ink is a capital, X included, and drops the others.
  const changed = ({ text, inks }: FileLine) =>
    text.replace(/./g, (letter, at) => (/[A-Z]/.test(inks[at] ?? '') ? letter : ''));
  expect(file?.passages[0]?.lines.map(changed)).toEqual(['attempt', '', '', '(attempt - 1)', '', '']);
});

// The third column holds the expected inks beneath each other, line by line. Among the cases are a
// keyword after a dot, which counts as a function, comments and quotes across lines, a Rust
// lifetime and a file without a known language.
test.each([
  ['a.ts', "const a = b.delete('x') // one", 'kkkkk       ffffff qqq  cccccc'],
  ['a.ts', 'a /* one\ntwo */ `b\nc`', '  cccccc\ncccccc qq\nqq'],
  ['a.rs', "fn first<'a>(x: &'a str) {", 'kk'],
  ['a.py', '"""it\'s"""; x #no', 'qqqqqqqqqq    ccc'],
  ['run.sh', 'if [ $# -gt 1 ]; then # go', 'kk               kkkk cccc'],
  ['query.sql', 'SELECT x -- all', 'kkkkkk   cccccc'],
  ['a.css', '@media print {\n  color: red; }', 'kkkkkk\n  kkkkk'],
  ['a.html', '<p class="a">if</p>', ' k       qqq     k'],
  ['a.json', '{\n  "name": "x" }', '\n  kkkkkk  qqq'],
  ['README.md', 'if it is', ''],
])('%s: %s', (path, text, inks) => {
  // Blanks at the end are trimmed because a line's inks are padded up to the next token, even one
  // on a later line.
  const lines = lineUpText(text, path).passages[0]?.lines ?? [];
  expect(lines.map((line) => line.inks.trimEnd()).join('\n')).toBe(inks);
});
