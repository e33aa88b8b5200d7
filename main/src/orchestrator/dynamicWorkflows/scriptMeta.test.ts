/*
 * Feeds script sources to parseScriptMeta and compares the name, description and phases it reads,
 * or null where the literal cannot be read. One test uses handwritten edge cases, the other a
 * script rendered from the built-in sprint definition, so that renderer and parser stay in step.
 */
import { expect, test } from 'vitest';
import { flattenSteps } from '../../../../shared/types/workflows';
import { WORKFLOW_DEFINITIONS } from '../../../../shared/workflows/builtInDefinitions';
import { renderFanOutBatchScripts } from '../prompts/stageScripts';
import { parseScriptMeta } from './scriptMeta';

// An interpolated template gives null, whereas comments, trailing commas and mixed quotes are
// accepted. Unknown keys such as "model" are dropped, and an empty literal still counts as meta,
// with a null name.
test.each([
  [
    `// export what?
export const meta = {
  name: 'it\\'s "one"\\u0021', // a comment, with { a brace
  "description": \`two\\n\${'lines'}\`.length,
}`,
    null,
  ],
  [
    `export const meta = {
  name: 'it\\'s "one"\\u0021', // a comment, with { a brace
  "description": \`two
lines\`, /* , */
  phases: [{ title: "Look", detail: 'at, it' }, { title: 'Compare', model: 'haiku', },],
  limit: -1.5e3, isOpen: true,
}
const other = { name: 'no' }`,
    {
      name: `it's "one"!`,
      description: 'two\nlines',
      phases: [{ title: 'Look', detail: 'at, it' }, { title: 'Compare' }],
    },
  ],
  ['export const meta = {}', { name: null, phases: [] }],
  ["export const meta = { name: 'half", null],
  ['const meta = { name: "other" }', null],
])('what a script says about itself: %s', (source, meta) => {
  expect(parseScriptMeta(source)).toEqual(meta);
});

test('our own scripts are understood', () => {
  // Should no script be rendered, the empty source parses to null and the match fails.
  const [script] = renderFanOutBatchScripts('sprint', flattenSteps(WORKFLOW_DEFINITIONS.sprint));
  expect(parseScriptMeta(script?.content ?? '')).toMatchObject({
    name: 'halvoran-sprint-execute-tasks-implement',
    phases: ['Implement', 'Write tests', 'Code review', 'Verify'].map((title) => ({ title })),
  });
});
