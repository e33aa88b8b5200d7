/*
 * Feeds hand-made transcript lines to normalizeTranscriptLine and checks what comes out: a message
 * event, the end of a turn, or nothing. The expected events also pass through TypedEventNarrowing,
 * which ties the mapping to the structured output. The last table hands mapped user events on to
 * turnSignOf and so covers both steps together.
 */
import { expect, test } from 'vitest';
import { TypedEventNarrowing } from '../../../../../../shared/streamParser';
import { normalizeTranscriptLine, type TranscriptEvent } from './normalizeTranscriptLine';
import { turnSignOf } from './turnSigns';

const text = [{ type: 'text', text: 'Hello' }];
/**
 * Has just what mapAssistant insists on: a string id, a string model and an array as content.
 */
const answer = { id: 'msg_1', model: 'opus', content: text };

// A usage that is no record is left out, while a stop_reason of null stays because its key is
// there. Of two session ids, 'a' in session_id wins over 'b' in sessionId.
test.each<[string, object, object]>([
  [
    'an answer, without what belongs to the line alone',
    { type: 'assistant', message: { ...answer, stop_reason: null, usage: [] }, cwd: '/tea', sessionId: 's' },
    { type: 'assistant', message: { ...answer, role: 'assistant', stop_reason: null }, session_id: 's' },
  ],
  [
    'the result of a tool, as it is',
    { type: 'user', message: { content: text }, session_id: 'a', sessionId: 'b', uuid: 'u' },
    { type: 'user', message: { role: 'user', content: text }, session_id: 'a', uuid: 'u' },
  ],
  [
    'a typed prompt, as the only block that the stream allows',
    { type: 'user', message: { content: ' hi\n' }, uuid: 'u' },
    {
      type: 'user',
      message: { role: 'user', content: [{ type: 'tool_result', tool_use_id: 'u', content: ' hi\n' }] },
      uuid: 'u',
    },
  ],
])('a line becomes %s', (_, line, event) => {
  expect(normalizeTranscriptLine(line)).toEqual({ kind: 'panel', event });
  expect(new TypedEventNarrowing().narrow(event)).toHaveProperty('type');
});

test('lines that are no messages are left out, and the ends of turns are told apart', () => {
  // Plain objects inherit the name 'constructor', so a lookup of the type in an object literal
  // would wrongly find something.
  const kinds = [
    ...[null, 7, 'text', [answer], {}, { type: 7 }, { type: 'constructor', message: answer }],
    ...[{ type: 'attachment' }, { type: 'file-history-snapshot' }, { type: 'system', subtype: 'init' }],
    ...[
      { type: 'assistant', message: [answer] },
      { type: 'assistant', message: { ...answer, id: 7 } },
    ],
    ...[{ type: 'user', message: { content: 7 } }, { type: 'user' }],
  ].map((line) => normalizeTranscriptLine(line).kind);
  expect(new Set(kinds)).toEqual(new Set(['drop']));
  for (const marker of ['stop_hook_summary', 'turn_duration']) {
    expect(normalizeTranscriptLine({ type: 'system', subtype: marker })).toEqual({
      kind: 'turn-end',
      marker,
    });
  }
});

test.each([
  ['begin', 'say hello'],
  ['begin', '<task-notification>done</task-notification>'],
  ['end', [{ type: 'text', text: '[Request interrupted by user for tool use]' }]],
  [undefined, '<command-name>/clear</command-name>'],
  [undefined, [{ type: 'tool_result', tool_use_id: 'toolu_1', content: 'say hello' }]],
])('a turn does "%s" with %j', (sign, content) => {
  // The uuid ends up as tool_use_id of a typed prompt, which is how promptText tells it from a
  // real result such as 'toolu_1'.
  const result = normalizeTranscriptLine({ type: 'user', message: { content }, uuid: 'u' });
  expect(turnSignOf((result as { event: TranscriptEvent }).event)).toBe(sign);
});
