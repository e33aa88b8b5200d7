import { expect, test } from 'vitest';
import { parseThoroughnessDeclaration } from './thoroughness';

const section = '## Solution thoroughness\n\nThis is a prototype: production comes later.';

test.each([
  ['the flag line', `THOROUGHNESS: production\n\n${section}`, 'production'],
  ['the section when the flag names no level', `THOROUGHNESS: balanced\n\n${section}`, 'prototype'],
  ['a heading with more words', '### SOLUTION THOROUGHNESS (declared)\r\nWe ship a V1 here.', 'v1'],
  ['no other section', '## Scope\n\nA production system.', null],
  ['no later section', '## Solution thoroughness\n\n## Next\n\nA prototype.', null],
  ['nothing', undefined, null],
])('a brief declares its thoroughness by %s', (_, brief, level) => {
  expect(parseThoroughnessDeclaration(brief)).toBe(level);
});
