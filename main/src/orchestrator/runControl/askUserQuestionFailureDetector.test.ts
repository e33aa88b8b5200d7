/*
 * Tests which tool results count as a question lost with the connection, and what is saved of it.
 * `play` feeds one call and its results to a fresh detector and returns what the callback was
 * given.
 */
import { expect, test, vi } from 'vitest';
import { AskUserQuestionFailureDetector } from './askUserQuestionFailureDetector';

const TOOL = 'mcp__halvoran__halvoran_request_user_input';

function play({
  name = TOOL,
  input,
  isError = true,
  content = 'Error: Stream closed',
}: Record<string, unknown>) {
  const onFailure = vi.fn();
  const detector = new AskUserQuestionFailureDetector(onFailure);
  const say = (type: string, block: object) => detector.handleEvent({ type, message: { content: [block] } });
  const result = { type: 'tool_result', tool_use_id: 'a', is_error: isError, content };
  say('user', result); // of a question nobody has seen
  say('assistant', { type: 'tool_use', id: 'a', name, input });
  say('user', result);
  // The first result has closed the call, so this repeat must not report the question again.
  say('user', result);
  // `flat` strips the argument list of each call: `[]` means that the callback was not called,
  // `[[]]` that it was called once with no readable question.
  return onFailure.mock.calls.flat();
}

test('a question whose agent has lost its connection is kept, as far as it can be read', () => {
  const question = {
    header: 'Checkpoint',
    question: 'Clarify further or draft the brief?',
    multi_select: true,
    options: [
      { label: 'Keep clarifying', description: 'more rounds' },
      { label: 'Draft the brief', preview: '# brief', other: 1 },
      { description: 'without a label' },
    ],
  };
  // An entry without question text, one that is no record, an option without a label and the
  // unknown key `other` all drop out.
  expect(play({ input: { questions: [question, { header: 'No question' }, 'nonsense'] } })).toEqual([
    [
      {
        header: 'Checkpoint',
        question: 'Clarify further or draft the brief?',
        multiSelect: true,
        options: [
          { label: 'Keep clarifying', description: 'more rounds' },
          { label: 'Draft the brief', preview: '# brief' },
        ],
      },
    ],
  ]);
  expect(play({ input: { questions: 'nonsense' } })).toEqual([[]]);
});

test.each([
  ['an answer', { isError: false }],
  ['a question that was asked wrongly', { content: 'questions: at least one' }],
  ['another tool', { name: 'Bash' }],
])('%s loses nothing', (_, given) => {
  expect(play({ input: { questions: [] }, ...given })).toEqual([]);
});
