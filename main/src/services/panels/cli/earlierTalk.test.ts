/*
 * Seeds a database with answered questions on both sides of the agent's last output, then checks
 * what messageFor puts before the prompt, with and without remembered talk.
 */
import { expect, test } from 'vitest';
import { insertRow, insertRun, migratedDatabase } from '../../../../../test/builders';
import { answerQuestion, insertQuestion } from '../../../orchestrator/inbox/questionTable';
import { messageFor } from './earlierTalk';

test('an agent that was cut off before it heard an answer hears it with the next message, and only then', () => {
  const db = migratedDatabase();
  const runId = insertRun(db);
  const now = '2027-01-01';
  const speak = () =>
    insertRow(db, 'raw_events', { run_id: runId, event_type: 'agent_assistant', payload_json: '{}' });
  const answered = (question: string, answer: string, asker = 'chat') => {
    insertQuestion(db, { id: question, runId, asker, toolUseId: 't', questions: [], now });
    answerQuestion(db, { id: question, runId }, JSON.stringify({ answers: { [question]: answer } }), now);
  };
  answered('Colour?', 'Red');
  // Output parts heard from unheard: "Colour?" was answered before it and stays out, "Which tea?"
  // after it and is told.
  speak();
  answered('Which tea?', 'Green');
  answered('Which token?', '[redacted]');
  answered('Which cup?', 'Mine', 'another chat');

  const message = (remembers: boolean, history: string[] = []) =>
    messageFor(db, { runId, spawnKey: 'chat' }, { prompt: 'Go on', history }, remembers);
  const whole = 'What you had asked was answered:\n\nWhich tea?\nGreen\n\nGo on';
  expect(message(true)).toBe(whole);
  // The question mark is escaped because the text becomes a pattern; [^]* also crosses line
  // breaks.
  expect(message(false, ['user: Hi'])).toMatch(new RegExp(`user: Hi[^]*${whole.replaceAll('?', '\\?')}$`));
  // With neither memory nor history the prompt returns before answers are looked up.
  expect(message(false)).toBe('Go on');
  speak();
  expect(message(true)).toBe('Go on');
});
