/*
 * Holds the two ways a question reaches the page against each other: the event built when it is
 * asked, and the list read back from the table. Both must give the same record for the same
 * question. The second test fills the table by hand to check the order, the filter on the status
 * and what is left of a question whose text or run cannot be read.
 */
import { expect, test, vi } from 'vitest';
import { insertRow, insertRun, migratedDatabase } from '../../../test/builders';
import { buildQuestionCreatedEvent, selectPendingQuestions } from './questionListing';
import { type QuestionRequest, QuestionRouter } from './questionRouter';

const asked = [{ question: 'Go on?', header: '', multiSelect: true, options: [{ label: 'Yes' }] }];

test('a new question reaches the page in the same record in which it is listed', () => {
  const db = migratedDatabase();
  const runId = insertRun(db, { workflow: 'planner' });
  const questions = QuestionRouter.initialize(db);
  const heard: unknown[] = [];
  // The listener has to be there before the question is asked. Nothing is awaited afterwards, so
  // the row and the event must both exist when requestQuestion returns.
  questions.on('questionCreated', (request: QuestionRequest) =>
    heard.push(buildQuestionCreatedEvent(request, db)),
  );
  void questions.requestQuestion(runId, 'tool use', asked, () => {});

  const listed = selectPendingQuestions(db);
  expect(listed).toMatchObject([{ runId, workflowName: 'planner', toolUseId: 'tool use', questions: asked }]);
  // toEqual passes over properties that are undefined, so a listed `task` without a value makes no
  // difference.
  expect(heard).toEqual([{ question: listed[0] }]);
});

test('open questions are listed oldest first, also one that cannot be read', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const db = migratedDatabase();
  const question = { run_id: insertRun(db), tool_use_id: 't', questions_json: JSON.stringify(asked) };
  // Goes in before 'first' although it is a second younger, so that the order of insertion would
  // give the wrong list.
  insertRow(db, 'questions', { ...question, id: 'second', created_at: '2026-03-01 12:00:01' });
  insertRow(db, 'questions', {
    ...question,
    id: 'first',
    created_at: '2026-03-01 12:00:00',
    questions_json: '[',
  });
  insertRow(db, 'questions', { ...question, id: 'answered', status: 'answered' });
  expect(selectPendingQuestions(db).map(({ id, questions }) => [id, questions])).toEqual([
    ['first', []],
    ['second', asked],
  ]);
  expect(warn).toHaveBeenCalledWith('[questionListing] Failed to parse questions_json for question id=first');

  // No run has this id, so the lookup finds no name and the event must still come, with an empty
  // one.
  const request = { id: 'q', runId: 'no run', asker: null, toolUseId: 't', questions: asked, timestamp: 0 };
  expect(buildQuestionCreatedEvent(request, db).question).toMatchObject({ id: 'q', workflowName: '' });
  warn.mockRestore();
});
