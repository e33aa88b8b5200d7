/*
 * Replays short lists of tool calls through `planOf` and compares the resulting plan as `text:
 * state` strings. Each `read` starts from an empty plan, so every expectation repeats the calls it
 * builds on.
 */
import { expect, test } from 'vitest';
import type { ToolCall, UnifiedMessage } from '../types/unifiedMessage';
import { planOf } from './plan';

const call = (name: string, input: Record<string, unknown>, content = ''): ToolCall => ({
  id: name,
  name,
  input,
  status: 'success',
  result: { content, isError: false },
});
const said = (calls: readonly ToolCall[]): UnifiedMessage[] => [
  { id: '', role: 'assistant', timestamp: '', segments: calls.map((tool) => ({ type: 'tool_call', tool })) },
];
const read = (...calls: ToolCall[]) => planOf(said(calls)).map(({ text, state }) => `${text}: ${state}`);

test('an agent keeps its plan step by step, or writes it anew each time', () => {
  const steps = [
    call('TaskCreate', { subject: 'Sign' }, 'Task #1 created successfully: Sign'),
    call('TaskCreate', { subject: 'Test' }, 'Task #2 created successfully: Test'),
    call('TaskCreate', { subject: 'Celebrate' }, 'Task #3 created successfully: Celebrate'),
    call('TaskUpdate', { taskId: '1', status: 'completed' }),
    call('TaskUpdate', { taskId: '2', status: 'in_progress', subject: 'Test it all' }),
    call('TaskUpdate', { taskId: '3', status: 'deleted' }),
  ];
  // Step ids come from the numbers in the create results, so `taskId: '2'` finds Test and renames
  // it. The deleted third step drops out.
  expect(read(...steps)).toEqual(['Sign: done', 'Test it all: current']);
  const done = call('TaskUpdate', { taskId: '2', status: 'completed' });
  expect(read(...steps, done)).toEqual(['Sign: done', 'Test it all: done']);
  // Both remaining steps are done, so this create starts a new list. Its result is empty, so the
  // step takes the call's id.
  expect(read(...steps, done, call('TaskCreate', { subject: 'Rest' }))).toEqual(['Rest: open']);
  const todos = [{ content: 'Sign', status: 'pending' }];
  expect(read(call('TodoWrite', { todos: [] }), call('TodoWrite', { todos }))).toEqual(['Sign: open']);
});
