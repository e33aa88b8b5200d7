/*
 * Checks that a plan is rebuilt from an agent's tool calls, both when steps are changed singly and
 * when the whole list is replaced.
 */
import { expect, test } from 'vitest';
import type { ToolCall } from '../../../shared/types/unifiedMessage';
import { planOf } from './plan';

/**
 * The id is only the tool's name, so several calls share it. Steps are told apart by the number in
 * `content`, such as "#2".
 */
const call = (name: string, input: Record<string, unknown>, content = ''): ToolCall => ({
  id: name,
  name,
  input,
  status: 'success',
  result: { content, isError: false },
});
const read = (...calls: ToolCall[]) => planOf(calls).map(({ text, state }) => `${text}: ${state}`);

test('an agent keeps its plan step by step, or writes it anew each time', () => {
  expect(
    read(
      call('TaskCreate', { subject: 'Sign' }, 'Task #1 created successfully: Sign'),
      call('TaskCreate', { subject: 'Test' }, 'Task #2 created successfully: Test'),
      call('TaskCreate', { subject: 'Celebrate' }, 'Task #3 created successfully: Celebrate'),
      call('TaskUpdate', { taskId: '1', status: 'completed' }),
      call('TaskUpdate', { taskId: '2', status: 'in_progress', subject: 'Test it all' }),
      call('TaskUpdate', { taskId: '3', status: 'deleted' }),
    ),
  ).toEqual(['Sign: done', 'Test it all: current']);
  // The second list replaces the empty one, and its unfinished step reads as open.
  const todos = [{ content: 'Sign', status: 'pending' }];
  expect(read(call('TodoWrite', { todos: [] }), call('TodoWrite', { todos }))).toEqual(['Sign: open']);
});
