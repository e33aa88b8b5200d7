/*
 * Builds small event histories, folds them as if they had been stored, and compares the figures.
 * The helpers fill in one session and one process, so that a test spells out only what differs.
 * Most tests are about tokens that are told more than once, by messages, results, counters and
 * sub-agent rows, and must count once. The cost ladder and the apportioning of tokens are tested
 * directly, without a fold.
 */
import { expect, test } from 'vitest';
import { CostLadder } from './costLadder';
import { apportion, type Tokens } from './tokens';
import { foldRunUsage, type UsageFoldOptions, type UsageFoldRow } from './usageFold';

type Event = [type: string, payload: object, dedupKey?: string, day?: string];

/**
 * As messages and results spell their usage. The counters of a process, below, use other names for
 * the same four kinds, and another parser reads them.
 */
const usage = (input: number, output: number, cacheRead = 0, cacheCreation = 0) => ({
  input_tokens: input,
  output_tokens: output,
  cache_read_input_tokens: cacheRead,
  cache_creation_input_tokens: cacheCreation,
});
const counters = (inputTokens: number, outputTokens: number, cacheReadInputTokens = 0) => ({
  inputTokens,
  outputTokens,
  cacheReadInputTokens,
  cacheCreationInputTokens: 0,
});
/**
 * The extra fields are spread last, so they can also replace the session.
 */
const message = (id: string, model: string, used: object, more: object = {}): Event => [
  'assistant',
  { message: { id, model, usage: used }, session_id: 's', ...more },
];
/**
 * Without modelUsage the field vanishes from the JSON, and the fold has no counters to compare
 * with.
 */
const result = (used: object, modelUsage?: object, process: string | undefined = 'p'): Event => [
  'result',
  { usage: used, modelUsage, session_id: 's', halvoran_process_instance_id: process, num_turns: 1 },
];
/**
 * The key decides the path: one that starts with "codex-" is booked at once, any other usage waits
 * to be weighed against the counters.
 */
const subagent = (used: object, dedupKey?: string, more: object = {}): Event => [
  'subagent_usage',
  { message: { model: 'E', usage: used }, ...more },
  dedupKey,
];

/**
 * Ids follow the order of the events, from 1. The payloads go through JSON, as stored ones do.
 */
function fold(events: Event[], options: Partial<UsageFoldOptions> = {}) {
  const rows = events.map(
    ([eventType, payload, dedupKey, day], index): UsageFoldRow => ({
      id: index + 1,
      eventType,
      payloadJson: JSON.stringify(payload),
      dedupKey: dedupKey ?? null,
      createdAt: `${day ?? '2027-01-01'} 10:00:00`,
    }),
  );
  return foldRunUsage(rows, { mode: 'current', ...options });
}

const short = ({ inputTokens, outputTokens }: Tokens) => [inputTokens, outputTokens];

test('a message that is stored in three rows counts once', () => {
  // All three rows carry the id "m", so the fold skips the second and third. The result then
  // stands for the message, and the counters have grown by no more than it tells. The total is 10
  // + 5, without the 100 from the cache.
  const rows = Array.from({ length: 3 }, () => message('m', 'A', usage(10, 5, 100)));
  expect(fold([...rows, result(usage(10, 5, 100), { A: counters(10, 5, 100) })])).toMatchObject({
    inputTokens: 10,
    outputTokens: 5,
    cacheReadTokens: 100,
    totalTokens: 15,
    assistantMessageCount: 1,
    numTurns: 1,
    model: 'A',
    accountingVersion: 1,
    coverage: 'complete',
  });
});

test('a query that is under way counts by its messages, a finished one by its result', () => {
  const inChild = { parent_tool_use_id: 'tool' };
  const folded = fold([
    message('first', 'A', usage(999, 999)),
    result(usage(10, 5), { A: counters(10, 5) }),
    message('second', 'A', usage(20, 2)),
    message('second', 'A', usage(20, 2)),
    message('third', 'B', usage(30, 3)),
    message('child', 'C', usage(500, 50), inChild),
  ]);
  // Input is 10 from the result, 20 from the second message and 30 from the third; output is 5 + 2
  // + 3. The 999 gave way to the result, and the child's row is neither booked nor counted as a
  // message.
  expect(short(folded)).toEqual([60, 10]);
  expect(folded).toMatchObject({ assistantMessageCount: 3, multiModel: true, model: null });
  expect([...folded.perModel.keys()]).toEqual(['A', 'B']);
});

test('what a sub-agent has used is known from the counters of its process', () => {
  const child = { parent_tool_use_id: 'tool' };
  const folded = fold([
    message('m', 'A', usage(10, 10)),
    message('c1', 'B', usage(999, 999), child),
    message('c2', 'B', usage(999, 999), child),
    result(usage(10, 10), { A: counters(10, 10), B: counters(40, 20) }),
  ]);
  // The counters grew by 50 and 30, the query itself used 10 and 10. The remaining 40 and 20 go to
  // B, because A grew by exactly what its own query used.
  expect(short(folded)).toEqual([50, 30]);
  expect(short(folded.perModel.get('A')!)).toEqual([10, 10]);
  expect(short(folded.perModel.get('B')!)).toEqual([40, 20]);
});

test('counters go on growing in a second query, and the agents in them do not count twice', () => {
  const folded = fold([
    message('m', 'A', usage(10, 0)),
    result(usage(10, 0), { A: counters(30, 0) }),
    subagent(usage(20, 0), 'subagent:workflow:1'),
    message('n', 'A', usage(5, 0)),
    result(usage(5, 0), { A: counters(35, 0) }),
  ]);
  // The first counters leave 30 - 10 = 20 for sub-agents, the second 5 - 5 = 0. The sub-agent's
  // own row tells the same 20, so only one side is booked: 10 + 20 + 5.
  expect(short(folded)).toEqual([35, 0]);
});

test('lanes that work at the same time close only their own queries', () => {
  const other = (id: string, used: object) => message(id, 'A', used, { session_id: 'other' });
  const folded = fold([message('m', 'A', usage(10, 1)), other('n', usage(20, 2)), result(usage(10, 1))]);
  // The result closes the query of session "s" only. The 20 and 2 of the other session are still
  // open and are added at the end.
  expect(short(folded)).toEqual([30, 3]);
});

// Only the listed fields are compared. In the first case input is 100 + 4 × 50, and the inferred
// model outranks the run-level coverage that two of the keys raise. In the last, the counters
// leave nothing for sub-agents, so their own row adds its 30 and 5.
test.each<[string, Event[], object]>([
  [
    'Codex tells of its sub-agents in rows of its own',
    [
      ['agent_assistant', { provider: 'codex', model: 'D' }],
      ['agent_result', { provider: 'codex', usage: usage(100, 10) }],
      subagent(usage(50, 5), 'codex-subagent:1'),
      subagent(usage(50, 5), 'codex-unattributed:1', { model_inferred: true }),
      subagent(usage(50, 5), 'codex-usage-topup:1'),
      subagent(usage(50, 5), 'codex-subagent-run:1'),
    ],
    { inputTokens: 300, outputTokens: 30, assistantMessageCount: 1, coverage: 'codex-model-inferred' },
  ],
  [
    'a result that names no process',
    [result(usage(1, 1), undefined, ''), subagent(usage(1, 1), 'codex-subagent:1', { model_inferred: true })],
    { coverage: 'claude-segments-inferred' },
  ],
  [
    'usage in the wrong place',
    [
      message('m', 'A', usage(100, 20)),
      result(usage(100, 20), { A: counters(100, 20) }),
      subagent(usage(30, 5, 7, 2)),
      ['subagent_usage', { usage: usage(99, 99) }],
      ['assistant', []],
    ],
    { inputTokens: 130, outputTokens: 25, cacheReadTokens: 7, cacheCreationTokens: 2, totalTokens: 155 },
  ],
])('%s', (_, events, expected) => expect(fold(events)).toMatchObject(expected));

// No earlier event named a model either, or that one would be used before the label.
test('a model that nobody names is called by its provider', () => {
  const fallbackModelLabel = (provider: string | null) => `${provider}:mini`;
  const folded = fold([['agent_result', { provider: 'omp', usage: usage(7, 3) }]], { fallbackModelLabel });
  expect([...folded.perModel.keys()]).toEqual(['omp:mini']);
});

test('figures of earlier releases are split by the rules that gave them', () => {
  const twice = [
    message('m', 'A', usage(100, 20)),
    message('m', 'A', usage(100, 20)),
    result(usage(100, 20)),
  ];
  // Each row of the message counts here, 2 × 100 and 2 × 20. The result is set aside, as it
  // matters only when no message was counted.
  expect(short(fold(twice, { mode: 'legacy' }))).toEqual([200, 40]);
  expect(short(fold(twice))).toEqual([100, 20]);
  // With no message to count, the result is booked in its place, as one message. Its model is a
  // mere label, so it shows in the contributions but not in perModel.
  const alone = fold([['agent_result', { usage: usage(500, 50) }]], {
    mode: 'legacy',
    fallbackModelLabel: () => 'L',
  });
  expect(alone).toMatchObject({ inputTokens: 500, assistantMessageCount: 1, coverage: 'legacy' });
  expect(alone.perModel.size).toBe(0);
  expect(alone.contributions).toMatchObject([{ model: 'L', inputTokens: 500 }]);
});

// Within one process the cost is a running sum and the last one counts; a new process starts
// again, so 1 and 3 make 4. Each turn uses 5 output tokens, so counters at 100 should reach 105 at
// least, and 104 points to a new process. No results give null, not zero.
test.each<[string, [cost: number, output: number, session?: string, process?: string][], number | null]>([
  ['nothing', [], null],
  [
    'one process, whose costs grow',
    [
      [1, 10, 's', 'p'],
      [3, 20, 's', 'p'],
    ],
    3,
  ],
  [
    'two processes',
    [
      [1, 10, 's', 'p'],
      [3, 20, 's', 'q'],
    ],
    4,
  ],
  [
    'a cost that went down',
    [
      [3, 10, 's'],
      [1, 30, 's'],
    ],
    4,
  ],
  [
    'counters that grew by too little',
    [
      [1, 100, 's'],
      [3, 104, 's'],
    ],
    4,
  ],
  [
    'turns of their own',
    [
      [1, 0],
      [3, 0],
    ],
    4,
  ],
])('the cost of %s', (_, results, expected) => {
  const ladder = new CostLadder();
  for (const [total_cost_usd, outputTokens, session_id, process] of results) {
    const payload = { total_cost_usd, session_id, usage: usage(0, 5), modelUsage: { A: { outputTokens } } };
    ladder.add(payload, process ?? null);
  }
  expect(ladder.finish()).toBe(expected);
});

// Ten over three equal weights gives 3 each, and the one left over goes to the first, as the sort
// keeps ties in order. Five over 3 and 1 gives 3.75 and 1.25, so the larger fraction is rounded
// up. A total of zero still answers every key.
test.each([
  [10, [1, 1, 1], [4, 3, 3]],
  [5, [3, 1], [4, 1]],
  [0, [1, 2], [0, 0]],
])('%d tokens over weights %j', (total, weights, parts) => {
  // A map keeps the order of insertion, so the parts can be compared by position.
  const named = new Map(weights.map((weight, index) => [String(index), weight]));
  expect([...apportion(total, named).values()]).toEqual(parts);
});
