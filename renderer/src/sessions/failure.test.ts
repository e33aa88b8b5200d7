/*
 * Checks which question and advice a person reads for the raw error text of an agent. Each row
 * holds the error, then the two expected texts.
 */
import { expect, test } from 'vitest';
import { failureInWords } from './failure';

/**
 * A fixed local time makes the reset predictable: 1:40pm lies 100 minutes after noon, hence 13:40.
 */
const NOON = new Date(2027, 0, 1, 12).getTime();

test.each([
  ["You've hit your session limit · resets 1:40pm", 'Claude has used its limit', 'It opens again at 13:40.'],
  ['API Error: Repeated 529 Overloaded errors.', 'The model of Claude is overloaded', /minutes/],
  ['API Error: Request rejected (429) · Please try again later.', /too often/, /minutes/],
  ['Invalid API key · Please run /login', 'Claude is not signed in', /Sign in/],
  ['Connection error.', 'Claude does not reach its model', /network is back/], // OMP and pi
  ['No such file', 'Claude could not go on', /^No such file$/],
  [
    'Too long\nCodex provider error: {"code":1}\nCodex provider details: 2 MB\nCodex misalignment (size): Cut it',
    'Claude could not go on',
    /^Too long\n2 MB\nCut it$/,
  ],
  [
    '{"type":"error","error":{"type":"x","message":"Too long"}}\nCodex provider error: "other"',
    /go on/,
    /^Too long$/,
  ],
  [undefined, 'Claude could not go on', /conversation/],
])('%s', (error, question, about) => {
  // A plain string is matched as an unanchored pattern, so the row with 13:40 also fits advice
  // that goes on with "Nothing is lost."
  expect(failureInWords('Claude', error, NOON)).toEqual({
    question: expect.stringMatching(question),
    about: expect.stringMatching(about),
  });
});
