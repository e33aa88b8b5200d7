/*
 * Checks how OMP events become panel messages and how the answer of a turn is found. Events are
 * built as raw frames and passed through `normalizeOmpEvent`, so the tests cover that step too.
 * The function that returns 0 keeps times fixed, which is why a duration of 0 is expected.
 */
import { expect, test } from 'vitest';
import { normalizeOmpEvent, type OmpEvent } from './contract';
import { lastAssistantTextIn, OmpTurnProjector } from './turnProjector';

const usage = (input: number, output: number, cacheRead: number, cacheWrite: number, total: number) => ({
  ...{ input, output, cacheRead, cacheWrite },
  cost: { total },
});
/**
 * `fields` is spread last, so a test can replace the empty content or add usage.
 */
const said = (fields: object) =>
  normalizeOmpEvent({ type: 'message_end', message: { role: 'assistant', content: [], ...fields } });
const ended = (messages: object[], more = {}) => normalizeOmpEvent({ type: 'agent_end', messages, ...more });
/**
 * Builds a new projector on each call, so no sums carry over between tests.
 */
const projector = (hideUserMessage = false) =>
  new OmpTurnProjector({ model: 'haiku', externalSessionId: '/s.jsonl', hideUserMessage }, () => 0);

test('a result counts its own turn, also across a pause that OMP takes by itself', () => {
  const turn = projector();
  const tell = (event: OmpEvent) => turn.project(event);
  tell(said({ usage: usage(10, 20, 30, 40, 1) }));
  // The pause shows nothing, and what was counted before it is kept.
  expect(tell(ended([], { isTerminal: false }))).toEqual([]);
  tell(said({ usage: usage(1, 2, 3, 4, 0.5) }));
  // Both messages are added up: input 10 + 1 = 11, output 20 + 2 = 22, cache 30 + 3 = 33 and 40 +
  // 4 = 44, cost 1 + 0.5 = 1.5. The pause does not make it two turns.
  expect(tell(ended([]))).toEqual([
    {
      ...{ type: 'agent_result', provider: 'omp', runtime: 'omp-sdk', external_session_id: '/s.jsonl' },
      ...{
        subtype: 'success',
        is_error: false,
        duration_ms: 0,
        num_turns: 1,
        cost_usd: 1.5,
        total_cost_usd: 1.5,
      },
      usage: {
        ...{ input_tokens: 11, output_tokens: 22 },
        ...{ cache_read_input_tokens: 33, cache_creation_input_tokens: 44 },
      },
    },
  ]);
  // A new turn without any message has no usage at all, rather than zeros or the sums of the turn
  // before.
  turn.beginTurn();
  expect(tell(ended([]))).not.toMatchObject([{ usage: expect.anything() }]);
});

// Each row holds a title, an event and the messages it should give, in order. Expected objects
// name only the fields that matter, as `toMatchObject` lets others be present.
test.each([
  ['a block without text', said({ content: [{ type: 'text', text: '' }, { type: 'redactedThinking' }] }), []],
  [
    'a block that only newer versions know, after what can be shown',
    said({ timestamp: 1700, content: [{ type: 'song' }, { type: 'text', text: 'La' }] }),
    [
      { id: 'omp-assistant-1700', model: 'haiku', content: [{ type: 'text', text: 'La' }] },
      { type: 'agent_unknown', raw: { omp: 'assistant_content_block', block: { type: 'song' } } },
    ],
  ],
  [
    'a picture',
    normalizeOmpEvent({
      type: 'message_end',
      message: {
        role: 'user',
        content: [
          { type: 'text', text: 'Look' },
          { type: 'image', mimeType: 'image/png', data: '' },
        ],
      },
    }),
    [{ role: 'user', content: [{ type: 'text', text: 'Look\n[image: image/png]' }] }],
  ],
  [
    'an interrupted turn',
    ended([{ role: 'assistant', content: [], stopReason: 'aborted', errorMessage: 'Interrupted by user' }]),
    [{ subtype: 'error_during_execution', is_error: true, result: 'Interrupted by user' }],
  ],
  [
    'an event of a newer version',
    normalizeOmpEvent({ type: 'some_future_event', payload: 1 }),
    [{ type: 'agent_unknown', raw: { type: 'some_future_event', payload: 1 } }],
  ],
])('%s', (_, event, shown) => {
  const events = projector().project(event);
  expect(events).toHaveLength(shown.length);
  expect(events).toMatchObject(shown);
});

test('the answer of a turn is the text of its last message, never of an older one', () => {
  const text = { role: 'assistant', content: [{ type: 'text', text: '## Verdict\nBLOCKED' }] };
  const call = { role: 'assistant', content: [{ type: 'toolCall', id: '1', name: 'read', arguments: {} }] };
  const answerOf = (messages: object[]) => {
    const event = ended(messages);
    // Gives false for any other kind of event, which would fail both expectations.
    return event.type === 'agent_end' && lastAssistantTextIn(event);
  };
  expect(answerOf([text])).toBe('## Verdict\nBLOCKED');
  // The last message only calls a tool, so there is no answer, although an older message has text.
  expect(answerOf([text, call])).toBeNull();
});
