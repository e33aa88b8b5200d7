/*
 * Checks which frames narrowing lets through and which it wraps as unknown. Small builders make
 * assistant, tool result and delta frames, and the tables run them through a new
 * `TypedEventNarrowing`. The last test uses the shared `narrowStreamPayload`, which also has to
 * recognise events that were narrowed or translated before.
 */
import { expect, test } from 'vitest';
import { narrowStreamPayload, TypedEventNarrowing } from './typedEventNarrowing';

const init = {
  type: 'system',
  subtype: 'init',
  session_id: 's1',
  cwd: '/home/ada/project',
  model: 'claude-sonnet-5-5',
  tools: ['Bash'],
  permissionMode: 'default',
};
const assistant = (...content: unknown[]) => ({ type: 'assistant', message: { id: 'm1', content } });
const toolResult = (content: unknown) => ({
  type: 'user',
  message: { role: 'user', content: [{ type: 'tool_result', tool_use_id: 't1', content }] },
});
const delta = (fields: object) => ({
  type: 'stream_event',
  event: { type: 'content_block_delta', index: 0, delta: fields },
});
const text = { type: 'text', text: 'two files' };
const image = { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'aGk=' } };

test.each([
  [
    'text, thinking and a tool call',
    assistant(
      text,
      { type: 'thinking', thinking: '…', signature: 'c2ln' },
      { type: 'tool_use', id: 't1', name: 'Bash', input: { command: 'ls' } },
    ),
  ],
  ['a message that the system itself adds', { type: 'assistant', message: { content: [text] } }],
  ['a result as text', toolResult('ok')],
  ['a result as text and an image', toolResult([text, image])],
  ['a result that names tools', toolResult([{ type: 'tool_reference', tool_name: 'WebFetch' }])],
  ['a record of a tool server', { ...toolResult('ok'), tool_use_result: [text], parent_tool_use_id: null }],
  ['a record of a stopped tool', { ...toolResult('no'), tool_use_result: 'User rejected tool use' }],
  ['streamed text', delta({ type: 'text_delta', text: 'two' })],
  ['a streamed signature', delta({ type: 'signature_delta', signature: 'c2ln' })],
  [
    'the end of a task',
    { type: 'system', subtype: 'task_notification', task_id: 'a', status: 'completed', summary: '# Done' },
  ],
  [
    'a result without an answer',
    {
      type: 'result',
      subtype: 'error_max_turns',
      is_error: true,
      duration_ms: 1,
      num_turns: 2,
      errors: ['too long'],
    },
  ],
])('%s arrives as it was sent', (_, frame) => {
  // `toEqual` compares by value, so narrowing may return a new object as long as no field of these
  // frames is lost or changed.
  expect(new TypedEventNarrowing().narrow(frame)).toEqual(frame);
});

// `future_field` and `permission_mode` sit at the top level and are dropped, while `scope`
// survives because it lies inside an entry of `mcp_servers`.
test('a frame keeps its known fields only, and nested objects keep everything', () => {
  const frame = { ...init, mcp_servers: [{ name: 'a', status: 'ok', scope: 'user' }] };
  expect(new TypedEventNarrowing().narrow({ ...frame, future_field: 1, permission_mode: 'x' })).toEqual(
    frame,
  );
});

// The type has to be a real string: an object whose `toString` gives "assistant" does not count.
// "constructor" is a name that every plain object inherits, so a careless lookup by type or
// subtype would find something there. One bad block is enough to make the whole message unknown,
// even beside a good one.
test.each([
  null,
  42,
  'text',
  [],
  {},
  { subtype: 'init' },
  { type: null },
  { type: 1 },
  { type: { toString: () => 'assistant' } },
  { type: 'never_seen_before', foo: 'bar' },
  { type: 'constructor' },
  { type: 'system', subtype: 'constructor' },
  { type: 'assistant' },
  { type: 'result', subtype: 'success' },
  assistant(text, { type: 'image' }),
  assistant({ type: 'text', text: 42 }),
  toolResult([{ type: 'text', text: 42 }]),
])('%j is kept whole as unknown', (frame) => {
  const messages: string[] = [];
  const narrowing = new TypedEventNarrowing({ verbose: (message) => messages.push(message) });
  expect(narrowing.narrow(frame)).toEqual({ kind: '__unknown__', raw: frame });
  // Each frame that is not understood is reported once.
  expect(messages).toHaveLength(1);
});

// `toBe` asks for the very same object, so the neutral event keeps even its `extra` field and the
// wrapper is not wrapped a second time. The two frames after them still go through narrowing: one
// loses its unknown field, the other gets wrapped.
test('an event that has its final form already stays as it is', () => {
  const neutral = { type: 'agent_message', role: 'assistant', provider: 'codex', content: [], extra: 1 };
  const wrapper = { kind: '__unknown__', raw: { type: 'assistant' } };
  expect(narrowStreamPayload(neutral)).toBe(neutral);
  expect(narrowStreamPayload(wrapper)).toBe(wrapper);
  expect(narrowStreamPayload({ ...init, future_field: 1 })).toEqual(init);
  expect(narrowStreamPayload({ type: 'new' })).toEqual({ kind: '__unknown__', raw: { type: 'new' } });
});
