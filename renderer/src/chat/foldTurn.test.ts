/*
 * Checks how a turn's messages are folded into rows, once with a recorded turn that passes through
 * `projectOutput`, and once with messages made by hand to reach particular cases. Both go through
 * `read`, which reduces a row to its tool names or to its kind and text. Ids, times and marks are
 * lost there, so the last assertion looks at the rows themselves.
 */
import { expect, test } from 'vitest';
import { MessageProjection, projectOutput } from '../../../shared/streamParser';
import { recordedTurn } from '../../../test/turns';
import { type ChatItem, foldTurn } from './foldTurn';

/** The rows as a person would read them. */
const read = (items: readonly ChatItem[]): string[] =>
  items.map((item) =>
    item.kind === 'work'
      ? `${item.calls.map(({ name }) => name).join(', ')}${item.thoughts.length > 0 ? ' (thought)' : ''}`
      : `${item.kind}: ${item.text}`,
  );

test('a real turn keeps its texts, and folds what lies between them', () => {
  const projection = new MessageProjection('chat');
  // Output that yields no messages becomes an empty list, which `flatMap` drops.
  const messages = recordedTurn('claude').flatMap(
    (data) => projectOutput(projection, { type: 'json', data, timestamp: new Date() }) ?? [],
  );
  expect(read(foldTurn(messages))).toEqual([
    'agent: A helper counts the files.',
    'Agent',
    'notice: Two files.',
    'Read',
    'Bash',
    'agent: There are two files. The build still runs.',
    'notice: Background command "Build" failed with exit code 3',
    'agent: The build has failed.',
  ]);
});

test('calls with one purpose share a line, whatever is looked up on the way', () => {
  const call = (name: string, input = {}) =>
    ({ type: 'tool_call', tool: { id: name, name, input, status: 'success' } }) as const;
  const thought = { type: 'thinking', content: 'Hm.' } as const;
  // Grouped as the rows should come out. The opening thought makes a row without calls, so Read
  // joins it; Edit then finds Read as the first call, differs in kind and starts a new row.
  const segments = [
    ...[thought, call('Read'), call('TodoWrite'), call('Grep')],
    ...[call('Edit'), call('Read'), thought, call('Write')],
    ...[
      call('Bash', { command: 'make' }),
      call('Bash', { command: 'ls' }),
      call('Bash', { command: 'make' }),
    ],
    ...[call('Task'), call('Task')],
  ];
  const at = (second: number) => `2027-01-01T00:00:0${second}Z`;
  const items = foldTurn([
    { id: 'a', role: 'assistant', timestamp: at(1), segments },
    {
      id: 'told',
      role: 'system',
      timestamp: at(5),
      segments: [{ type: 'text', content: 'Build it' }],
      metadata: { systemSubtype: 'task_complete', taskKind: 'command', taskStatus: 'completed' },
    },
    { id: 'b', role: 'assistant', timestamp: at(5), segments: [{ type: 'text', content: 'Done.' }] },
    { id: 'c', role: 'system', timestamp: at(6), segments: [], metadata: { systemSubtype: 'interrupted' } },
  ]);
  // Both roles carry the error mark, but `foldTurn` reads it only for the system role. The
  // assistant's message first becomes an agent row, and the system's error then replaces it.
  const failure = (role: 'assistant' | 'system', content: string) => ({
    ...{ id: role, role, timestamp: at(7), segments: [{ type: 'text' as const, content }] },
    metadata: { systemSubtype: 'error' as const },
  });
  const told = [failure('assistant', 'No credit.'), failure('system', 'Error: No credit.')];
  expect(read(foldTurn(told))).toEqual(['notice: No credit.']);
  expect(read(items)).toEqual([
    'Read, Grep (thought)',
    'Edit, Read, Write (thought)',
    'Bash, Bash, Bash',
    'Task',
    'Task',
    'agent: Done.',
  ]);
  // All segments of message `a` share its time, so the last Task starts at second 1. The finished
  // command ends it at second 5 without adding a row, and the interruption marks the agent's text
  // instead of adding a notice.
  expect(items.slice(-2)).toMatchObject([
    { startedAt: Date.parse(at(1)), endedAt: Date.parse(at(5)) },
    { isStopped: true },
  ]);
});
