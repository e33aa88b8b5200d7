/*
 * Checks the projection from session events to transcript events without a process, on items and
 * errors written by hand. Most cases stand in tables whose rows hold a title, the input and what
 * is expected, and `project` feeds them through with one fixed context. Completed items go through
 * `projectItem`, which wraps them in the event that the session would send. The last tests take
 * the error text and the unwrapping of shell commands by themselves.
 */
import { expect, test } from 'vitest';
import { commandInside } from './commandInside';
import { formatTurnError, projectTurnSessionEvent } from './eventProjector';
import type { ThreadItem } from './protocol';
import type { TurnSessionEvent } from './turnSession';

/**
 * The thread id comes back as `external_session_id` in `source`, while the turn id appears only
 * where an event is passed on raw.
 */
const ofTurn = { threadId: 'thread', turnId: 'turn' };
const source = { provider: 'codex', runtime: 'codex-sdk', external_session_id: 'thread' };
/**
 * The odd duration and the usage are there to be found again in the results, which proves that
 * they come from the context.
 */
const project = (event: TurnSessionEvent) =>
  projectTurnSessionEvent(event, { model: 'gpt-test', durationMs: 1234, usage: { input_tokens: 5 } });
const projectItem = (item: ThreadItem) =>
  project({ type: 'item.completed', ...ofTurn, completedAtMs: 1, item });

const questions = [
  { title: 'Where?', options: ['staging', 'production'] },
  { title: 'Anything else?', options: null },
];

// A null text means that no event is expected, and the block type is "text" unless a row names
// another. "Done. " keeps its trailing blank: trimming decides whether there is anything to say,
// but does not change what is said.
test.each<[string, ThreadItem, string | null, string?]>([
  ['an answer', { type: 'agentMessage', id: 'i', text: 'Done. ', questions: [] }, 'Done. '],
  [
    'an answer that asks',
    { type: 'agentMessage', id: 'i', text: 'Staged.', questions },
    'Staged.\n\nQuestions:\n- Where? (options: staging / production)\n- Anything else?',
  ],
  ['nothing but blanks', { type: 'agentMessage', id: 'i', text: '   ', questions: null }, null],
  [
    'thoughts',
    { type: 'reasoning', id: 'i', summary: ['One.'], content: ['Two.'] },
    'One.\nTwo.',
    'thinking',
  ],
  ['a plan', { type: 'plan', id: 'i', text: '1. Build' }, '1. Build', 'thinking'],
])('%s', (_, item, text, type = 'text') => {
  const message = { type: 'agent_message', ...source, role: 'assistant', id: 'i', model: 'gpt-test' };
  // `toEqual` compares whole events, so an additional field with a value fails the row.
  expect(projectItem(item)).toEqual(text === null ? [] : [{ ...message, content: [{ type, text }] }]);
});

/**
 * A command that ended well, which the rows below vary. Status and exit code count separately:
 * "completed" with exit code 1 is still expected to be an error.
 */
const command = {
  type: 'commandExecution' as const,
  id: 'i',
  command: "/bin/bash -lc 'npm test'",
  cwd: '/w',
  processId: null,
  source: 'agent',
  commandActions: [],
  status: 'completed',
  aggregatedOutput: 'ok',
  exitCode: 0,
  durationMs: 1,
};
const patch = { path: '/w/a', kind: { type: 'add' as const }, diff: 'one\n' };
/**
 * `as const` keeps `type` and `status` literal, without which the spread copies would not fit
 * `ThreadItem`.
 */
const toolCall = {
  type: 'mcpToolCall',
  id: 'i',
  status: 'completed',
  arguments: { a: 1 },
  error: null,
} as const;
/**
 * The image has no text to give, so the expected result is "Filed." alone.
 */
const said = { content: [{ type: 'text', text: 'Filed.' }, { type: 'image' }] };

// Each row expects the tool's name, its input, the result and whether it is an error. The tool of
// the `halvoran` server keeps its bare name, while `find` of `docs` becomes `mcp__docs__find`. A
// failed call shows its error message as the result, and a helper is described by the first line
// of its prompt.
test.each<[string, ThreadItem, [name: string, input: object, result: string, isError: boolean]]>([
  ['a command', command, ['Bash', { command: 'npm test' }, 'ok', false]],
  ['a command that fails', { ...command, exitCode: 1 }, ['Bash', { command: 'npm test' }, 'ok', true]],
  [
    'a command that a person refuses',
    { ...command, status: 'declined', exitCode: null, aggregatedOutput: null },
    ['Bash', { command: 'npm test' }, 'Permission to use Bash has been denied.', true],
  ],
  [
    'a patch',
    { type: 'fileChange', id: 'i', status: 'completed', changes: [patch] },
    ['Edit', { changes: [patch] }, '', false],
  ],
  [
    'a tool of our own',
    { ...toolCall, server: 'halvoran', tool: 'halvoran_report_step', result: said },
    ['halvoran_report_step', { a: 1 }, 'Filed.', false],
  ],
  [
    'a tool of another server',
    { ...toolCall, server: 'docs', tool: 'find', status: 'failed', result: null, error: { message: 'Gone' } },
    ['mcp__docs__find', { a: 1 }, 'Gone', true],
  ],
  [
    'a helper',
    {
      type: 'collabAgentToolCall',
      id: 'i',
      tool: 'spawnAgent',
      status: 'completed',
      prompt: 'Review it.\nAll of it.',
    },
    ['Agent', { description: 'Review it.' }, 'completed', false],
  ],
])('%s is a call with its result', (_, item, [name, input, content, is_error]) => {
  // Both messages must be there, in this order. The item's id "i" ties the result to the call, and
  // the message itself is "i:call".
  expect(projectItem(item)).toMatchObject([
    { role: 'assistant', id: 'i:call', content: [{ type: 'tool_call', id: 'i', name, input }] },
    { role: 'user', content: [{ type: 'tool_result', tool_call_id: 'i', content, is_error }] },
  ]);
});

test('what a user sends is told in lines', () => {
  // The third entry is an image known by its file id and without a `url` key, which is what
  // selects the "image file" wording.
  const content = [
    { type: 'text' as const, text: 'Go on', text_elements: [] },
    { type: 'localImage' as const, path: '/a.png', detail: 'high' },
    { type: 'image' as const, fileId: 'file-abc', detail: undefined },
    { type: 'skill' as const, name: 's', path: '/s' },
  ];
  const text = 'Go on\n[local image: /a.png]\n[image file: file-abc]\n[skill: s (/s)]';
  expect(projectItem({ type: 'userMessage', id: 'i', clientId: null, content })).toEqual([
    { type: 'agent_message', ...source, role: 'user', content: [{ type: 'text', text }] },
  ]);
});

/**
 * With the other fields null, the formatted text is the bare message "Overloaded".
 */
const error = { message: 'Overloaded', codexErrorInfo: null, additionalDetails: null, misalignment: null };
const result = {
  type: 'agent_result',
  ...source,
  duration_ms: 1234,
  num_turns: 1,
  usage: { input_tokens: 5 },
};
const failed = { ...result, subtype: 'error_during_execution', is_error: true };
const unknown = { type: 'agent_unknown', provider: 'codex', runtime: 'codex-sdk' };
/**
 * Codex goes on by itself after such a fault, so the row below expects the raw event and no
 * result. A result here would end the turn for its readers too early.
 */
const retried = { type: 'turn.error' as const, ...ofTurn, error, willRetry: true };

// The item that nobody knows is flattened: its own `itemType` and inner `item` stand beside the
// event's fields, and the outer `type` stays "item.completed".
test.each<[string, TurnSessionEvent, object[]]>([
  [
    'a turn that ends well',
    { type: 'turn.completed', ...ofTurn, status: 'completed' },
    [{ ...result, subtype: 'success', is_error: false }],
  ],
  [
    'an interrupted turn',
    { type: 'turn.completed', ...ofTurn, status: 'interrupted' },
    [{ ...failed, result: 'Codex turn interrupted' }],
  ],
  ['a failed turn', { type: 'turn.failed', ...ofTurn, error }, [{ ...failed, result: 'Overloaded' }]],
  ['a fault that is tried again', retried, [{ ...unknown, raw: retried }]],
  [
    'what nobody knows',
    { type: 'raw', notification: { method: 'x' } },
    [{ ...unknown, raw: { method: 'x' } }],
  ],
  [
    'an item that nobody knows',
    {
      type: 'item.completed',
      ...ofTurn,
      completedAtMs: 1,
      item: { type: 'raw', itemType: 'sleep', item: { ms: 1 } },
    },
    [
      {
        ...unknown,
        raw: { type: 'item.completed', ...ofTurn, completedAtMs: 1, itemType: 'sleep', item: { ms: 1 } },
      },
    ],
  ],
])('%s', (_, event, events) => {
  expect(project(event)).toEqual(events);
});

test('a failure says what the provider calls it', () => {
  const misalignment = { errorType: null, detailedExplanation: 'Not allowed.', steer: null };
  const codexErrorInfo = { httpConnectionFailed: { httpStatusCode: 500 } };
  // The lines keep a fixed order: message, provider error as JSON, details, misalignment. The null
  // error type is written as "unknown".
  expect(formatTurnError({ ...error, codexErrorInfo, additionalDetails: 'Later', misalignment })).toBe(
    'Overloaded\nCodex provider error: {"httpConnectionFailed":{"httpStatusCode":500}}\n' +
      'Codex provider details: Later\nCodex misalignment (unknown): Not allowed.',
  );
});

// In the second row a double-quoted and a single-quoted stretch touch, so the shell sees one word
// and both belong to the script. The last row has a fitting flag, but `git` is no shell, so the
// command stays whole.
test.each([
  ['/bin/bash -lc ls', 'ls'],
  [`/bin/bash -lc "echo 'it' \\"quo ted\\" "'$HOME'`, `echo 'it' "quo ted" $HOME`],
  ['"C:\\\\Program Files\\\\pwsh.exe" -NoProfile -Command \'dir a\'', 'dir a'],
  ['git commit -c HEAD', 'git commit -c HEAD'],
])('%s runs %s', (command, inside) => {
  expect(commandInside(command)).toBe(inside);
});
