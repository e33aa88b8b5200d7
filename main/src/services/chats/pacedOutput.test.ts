/*
 * Checks when the pieces of a message reach a reader and in what grouping. Each test feeds them in
 * through `say` and `write` under a fake clock that moves only by hand. `heard` then hands over
 * the labels gathered so far and empties the list, so each expectation covers just what came since
 * the last call.
 */
import { expect, test, vi } from 'vitest';
import { PacedOutput } from './pacedOutput';

const start = (type = 'text') => ({ type: 'content_block_start', content_block: { type } });
const words = (text: string) => ({ type: 'content_block_delta', delta: { type: 'text_delta', text } });
const thought = { type: 'content_block_delta', delta: { type: 'thinking_delta', thinking: 'Hm.' } };

function paced() {
  vi.useFakeTimers({ now: 1_000_000 });
  const sent: unknown[] = [];
  // With a single callback `write` falls back to `send`, so both land in one list and their order
  // can be compared.
  const output = new PacedOutput<{ data: Record<string, unknown> }>(({ data }) => {
    const { event, type } = data as { event?: ReturnType<typeof words>; type: string };
    sent.push(event?.delta?.text ?? event?.type ?? type);
  });
  const say = (data: Record<string, unknown>, chat = 'chat') => output.take(chat, { data });
  const write = (event: object, more = {}) => say({ type: 'stream_event', event, ...more });
  return { say, write, output, heard: () => sent.splice(0) };
}

test('the first words come at once, and those of one picture together, before the whole message', () => {
  const { say, write, heard } = paced();
  write(start());
  for (const word of ['It ', 'grows ', 'well ']) write(words(word));
  expect(heard()).toEqual(['content_block_start', 'It ']);
  vi.advanceTimersByTime(16);
  expect(heard()).toEqual(['grows well ']);
  write(words('in '));
  say({ type: 'assistant' }, 'other');
  expect(heard()).toEqual(['assistant']);
  write(words('June.'));
  // The whole message first pushes out the words still waiting, hence "in June." before
  // "assistant". The timer that is still running then finds nothing left to send.
  say({ type: 'assistant' });
  vi.advanceTimersByTime(100);
  expect(heard()).toEqual(['in June.', 'assistant']);
});

test('who comes in the middle of a message hears its beginning, while sub-agents speak in between', () => {
  const { say, write, output, heard } = paced();
  write(start());
  for (const word of ['It ', 'grows ']) write(words(word));
  say({ type: 'assistant', parent_tool_use_id: 'task' });
  say({ type: 'assistant', message: { content: [{ type: 'tool_use' }] } }); // Codex tells of a command that has ended
  heard();
  write(words('well '));
  // "well " still waits for the picture that "It " opened, so the repeat holds only "It grows "
  // and the timer delivers the rest once.
  output.repeat('chat');
  output.repeat('other');
  vi.advanceTimersByTime(16);
  expect(heard()).toEqual(['content_block_start', 'It grows ', 'well ']);
  say({ type: 'assistant' });
  heard();
  output.repeat('chat');
  expect(heard()).toEqual([]);
});

test('pieces without words only show now and then that the agent lives, and that a refusal has ended', () => {
  const { say, write, output, heard } = paced();
  write(start('thinking'));
  write(thought);
  write(words('for the agent that sent it'), { parent_tool_use_id: 'task' });
  expect(heard()).toEqual([]);
  vi.advanceTimersByTime(5000);
  write(thought);
  write(thought);
  expect(heard()).toEqual(['stream_event']);
  // After a refusal the stream starts with `heardAt` 0, so `message_start` is overdue as a sign of
  // life and goes out as a bare "stream_event". It also clears the refusal, which leaves the
  // second repeat silent.
  say({ type: 'system', subtype: 'api_retry' });
  output.repeat('chat');
  write({ type: 'message_start' });
  output.repeat('chat');
  write(thought);
  expect(heard()).toEqual(['system', 'system', 'stream_event']);
});
