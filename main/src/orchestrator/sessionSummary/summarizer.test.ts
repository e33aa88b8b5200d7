/*
 * Tests the way from sittings to a stored-ready result: joining the sittings, building the prompt,
 * collecting the reply and reading it. The helper `summarizer` replaces only the query underneath,
 * so the real function that asks Claude runs as well. The merging of sittings and the parsing of
 * replies are also tested directly, with tables of accepted and refused answers.
 */
import { expect, test, vi } from 'vitest';
import { askClaudeWithoutTools, type OneShotQuestion, type SdkQuery } from '../../services/panels/claude';
import { mergeSegmentsToCap, type SpokenTurn } from './segments';
import { makeSessionSummarizer } from './summarizer';
import { HISTORY_SENTENCE_CAP, parseSummaryResponse, SUMMARY_FIELD_MAX_CHARS } from './summaryResponse';

/**
 * The time carries no zone; the prompt is expected to show it as UTC.
 */
const sitting = (id: number, content = `turn ${id}`): SpokenTurn[] => [
  { id, role: 'user', content, timestamp: '2026-07-16 09:00:00' },
];

/** The summarizer on an agent that answers with these blocks. */
function summarizer(blocks: object[]) {
  // Each block arrives in an assistant message of its own, and the result at the end brings the
  // cost.
  const query = vi.fn(async function* (_question: Parameters<SdkQuery>[0]) {
    for (const block of blocks) yield { type: 'assistant', message: { content: [block] } };
    yield { type: 'result', subtype: 'success', is_error: false, total_cost_usd: 0.002 };
  });
  const askClaude = (question: OneShotQuestion) =>
    askClaudeWithoutTools({ ...question, loadQuery: async () => query as unknown as SdkQuery });
  const summarize = makeSessionSummarizer({
    // No answer from Codex sends the question on to Claude.
    askCodex: async () => undefined,
    askClaude,
    modelId: 'small-model',
    claudeExecutablePath: () => '/opt/claude',
  });
  return { summarize, query };
}

test('the model gets everything that was said, and its answer may come in pieces', async () => {
  const reply = JSON.stringify({ summary: 'S.', history_sentences: ['H.'] });
  const { summarize, query } = summarizer([
    { type: 'thinking', thinking: 'Well' },
    { type: 'text', text: reply.slice(0, 9) },
    { type: 'text', text: reply.slice(9) },
  ]);
  const long = `begin ${'x'.repeat(1_000_000)} end`;
  // Seven sittings are two more than one summary covers, so the first three are joined. Finding
  // both "turn 1" and "turn 6" in the prompt shows that joining loses no message.
  const segments = [1, 2, 3, 4, 5, 6].map((id) => sitting(id)).concat([sitting(7, long)]);
  expect(await summarize({ previousSummary: 'Earlier.', segments })).toEqual({
    summary: 'S.',
    historySentences: ['H.'],
    state: null,
    waitingOn: null,
    costUsd: 0.002,
  });

  const { prompt, options = {} } = query.mock.calls[0]![0];
  for (const part of ['Earlier.', 'turn 1', 'turn 6', '2026-07-16T09:00:00.000Z', 'begin', 'end\n']) {
    expect(prompt).toContain(part);
  }
  // The million characters shrink to 2000 from the start and 2000 from the end, which leaves room
  // for the instructions and the short turns.
  expect(String(prompt).length).toBeLessThan(10_000);
  expect(options).not.toHaveProperty('cwd');
});

test('too many sittings are joined from the oldest on', () => {
  const sittings = [1, 2, 3, 4, 5, 6, 7].map((id) => sitting(id));
  // Gives the number of joined sittings first, then the length of each that is left. For a cap of
  // 5 that is 7 - 5 + 1 = 3 joined into one of three turns, followed by four single ones.
  const lengths = (cap: number) => {
    const { segments, mergedCount } = mergeSegmentsToCap(sittings, cap);
    return [mergedCount, ...segments.map(({ length }) => length)];
  };
  expect(lengths(5)).toEqual([3, 3, 1, 1, 1, 1]);
  expect(lengths(7)).toEqual([0, 1, 1, 1, 1, 1, 1, 1]);
});

const good = { summary: 'S.', history_sentences: ['H.'] };
const asking = { ...good, state: 'needs_input', waiting_on: 'Which port?' };
const nothing = { state: null, waitingOn: null };

// A question survives only beside "needs_input". With "done" it is dropped, an unknown state takes
// it along, and a question that is no string leaves the state standing.
test.each([
  [JSON.stringify(good), nothing],
  [`\`\`\`json\n${JSON.stringify(asking)}\n\`\`\``, { state: 'needs_input', waitingOn: 'Which port?' }],
  [JSON.stringify({ ...asking, state: 'done' }), { state: 'done', waitingOn: null }],
  [JSON.stringify({ ...asking, state: 'confused' }), nothing],
  [JSON.stringify({ ...asking, waiting_on: 7 }), { state: 'needs_input', waitingOn: null }],
])('the answer %j counts, whatever its verdict is worth', (reply, verdict) => {
  expect(parseSummaryResponse(reply)).toEqual({ summary: 'S.', historySentences: ['H.'], ...verdict });
});

test.each([
  ['I cannot do that.', 'session summary response is not valid JSON: '],
  ['[]', 'session summary response is not a JSON object'],
  ['null', 'session summary response is not a JSON object'],
  [{ ...good, summary: '  ' }, 'session summary response is missing a non-empty "summary" string'],
  [{ summary: 'S.' }, '"history_sentences" must be an array of 1..5 items'],
  [{ ...good, history_sentences: [] }, 'must be an array of 1..5 items'],
  [
    { ...good, history_sentences: Array(HISTORY_SENTENCE_CAP + 1).fill('H.') },
    'must be an array of 1..5 items',
  ],
  [{ ...good, history_sentences: ['H.', ' '] }, '"history_sentences[1]" must be a non-empty string'],
])('the answer %j is refused', (reply, message) => {
  // Strings go in raw, as they stand for replies that are no JSON object; the objects are only
  // written as such for legibility.
  const text = typeof reply === 'string' ? reply : JSON.stringify(reply);
  expect(() => parseSummaryResponse(text)).toThrow(message);
});

test('a summary that goes on and on is cut', () => {
  // 5000 characters come in. The first 399 are kept and the ellipsis makes 400, exactly the limit.
  const { summary } = parseSummaryResponse(JSON.stringify({ ...good, summary: 'long '.repeat(1000) }));
  expect(summary.length).toBeLessThanOrEqual(SUMMARY_FIELD_MAX_CHARS);
  expect(summary).toMatch(/^long long .*…$/);
});
