/*
 * Checks that cutting Markdown into blocks loses no character, and that blocks rendered one by one
 * give the same HTML as the whole text.
 */
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { splitBlocks } from './blocks';
import { Markdown } from './Markdown';

/**
 * Line breaks go, since those between blocks appear only when the whole text is rendered at once.
 */
const drawn = (text: string) => renderToStaticMarkup(<Markdown text={text} />).replaceAll('\n', '');

test.each([
  ['paragraphs', 'One\nand more\n\nTwo **bold**\n\n\n# Three\n\n**Four**', 4],
  ['a list with gaps', 'List:\n\n- one\n\n  more of it\n\n- two\n\n1. other\n\nEnd', 2],
  ['code with gaps', 'Code:\n\n```ts\nconst a = 1;\n\nconst b = 2;\n```\n\nEnd', 3],
  ['code in a list', '1. First\n\n   ```\n   a\n\n   b\n   ```\n\n2. Second\n\nEnd', 2],
  ['code that shows code', '~~~~md\n```\na\n```\n\nb\n~~~\n\nc\n~~~~\n\nEnd', 2],
  ['code that is not finished', 'Code:\n\n```\na\n\nb', 2],
  ['a table and a quotation', '| a |\n| - |\n| b |\n\n> c\n\n> d', 3],
  ['nothing', '', 1],
])('%s mean the same block by block', (_, text, count) => {
  const blocks = splitBlocks(text);
  expect(blocks.join('')).toBe(text);
  // Without the count, a splitter that never cuts would pass the other two checks.
  expect(blocks).toHaveLength(count);
  expect(blocks.map(drawn).join('')).toBe(drawn(text));
});
