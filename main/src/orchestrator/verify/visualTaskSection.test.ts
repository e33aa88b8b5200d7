/*
 * Feeds whole answers to the parser and compares the tagged result: a task, not-applicable,
 * missing, duplicate, or invalid with the exact error text. Two helpers build the answers, one
 * wrapping a value in a fenced JSON block and the other putting content under the expected
 * heading.
 */
import { expect, test } from 'vitest';
import { parseVisualTaskSection } from './visualTaskSection';

const block = (json: unknown, fence = '```') => `${fence}json\n${JSON.stringify(json)}\n${fence}`;
const section = (...content: string[]) =>
  ['VERDICT: PASS', '## Visual verification task', ...content].join('\n\n');
/**
 * The port placeholder stands in single quotes, so it is plain text and must come back unchanged.
 */
const task = {
  version: 1,
  summary: 'The dialog',
  serve: { cmd: 'npm run dev -- --port ${PORT}', readyWhen: { urlPath: '/' } },
  behaviors: [{ id: 'a', description: 'Open it', expected: 'A list' }],
};

// The half task also lacks a description and an expected result, yet the error names only the
// first problem. A block under a later heading does not belong to the section.
test.each([
  ['a task, without what nobody knows', section(block({ ...task, extra: 1 })), { kind: 'task', task }],
  ['a longer fence', section(block(task, '````')), { kind: 'task', task }],
  ['a declaration', section('not applicable: only the store changes.'), { kind: 'not-applicable' }],
  ['one without the heading', 'Visual verification: Not applicable.', { kind: 'not-applicable' }],
  ['nothing', 'VERDICT: PASS', { kind: 'missing' }],
  ['a heading that is only quoted', '```\n## Visual verification task\n```', { kind: 'missing' }],
  ['two sections', `${section(block(task))}\n\n${section(block(task))}`, { kind: 'duplicate' }],
  ['no block', section('Look at it.'), { kind: 'invalid', error: 'the section holds no ```json block' }],
  [
    'a block after the section',
    `${section()}\n\n## Notes\n\n${block(task)}`,
    { kind: 'invalid', error: 'the section holds no ```json block' },
  ],
  [
    'half a task',
    section(block({ version: 1, summary: 'x', behaviors: [{ id: 1 }] })),
    {
      kind: 'invalid',
      error: 'behaviors[0].id: expected string, received number',
    },
  ],
  [
    'an app for another phone',
    section(block({ ...task, app: { platform: 'android' } })),
    {
      kind: 'invalid',
      error: "app.platform: expected the string 'ios-simulator'",
    },
  ],
])('an answer with %s', (_, text, expected) => {
  expect(parseVisualTaskSection(text)).toEqual(expected);
});

test('broken JSON is told in its own words', () => {
  // The trailing comma breaks the JSON. Only one word of the message is checked, as the rest is up
  // to the JavaScript engine.
  const answer = parseVisualTaskSection(section('```json\n{"version": 1,}\n```'));
  expect(answer).toMatchObject({ kind: 'invalid', error: expect.stringContaining('JSON') });
});
