/*
 * Checks which lines of a leading block become keys and where the body begins.
 */
import { expect, test } from 'vitest';
import { parseMarkdownFrontmatter } from './frontmatter';

const agent = `---
name: 'halvoran-context'
description: "Reads: the project"
# a comment
tools: Read, Grep
tools: Read
  indented: no
---
# Context
---
rest`;

test.each([
  ['line feeds', agent],
  ['Windows line ends', agent.replaceAll('\n', '\r\n')],
])('a document with %s opens with flat keys', (_, text) => {
  const { frontmatter, body } = parseMarkdownFrontmatter(text);
  // The later `tools` wins, and the comment and the indented line match no key.
  expect(frontmatter).toEqual({
    name: 'halvoran-context',
    description: 'Reads: the project',
    tools: 'Read',
  });
  // The block ends at its first closing rule, so the second stays in the body.
  expect(body.replaceAll('\r\n', '\n')).toBe('# Context\n---\nrest');
});

test('a rule further down is no front matter', () => {
  const text = '# Title\n---\nname: no\n---\n';
  expect(parseMarkdownFrontmatter(text)).toEqual({ frontmatter: {}, body: text });
});
