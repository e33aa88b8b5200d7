/*
 * Pins down the exact error texts of validateInput, which name the channel, the first wrong field
 * and zod's message without its opening words, in lower case.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { validateInput } from './validateInput';

const channel = 'sessions:open-idea-session';
const schema = z.object({ projectId: z.number(), ideaId: z.string().min(1) });

// The first two rows pass no object, yet the error names projectId: the schema is tried again with
// {}, and the first field missing there is reported.
test.each([
  [undefined, 'projectId expected number, received undefined'],
  [null, 'projectId expected number, received undefined'],
  [{ projectId: '7', ideaId: 'idea-abc' }, 'projectId expected number, received string'],
  [{ projectId: Number.NaN, ideaId: 'idea-abc' }, 'projectId expected number, received nan'],
  [{ projectId: 7 }, 'ideaId expected string, received undefined'],
  [{ projectId: 7, ideaId: '' }, 'ideaId too small: expected string to have >=1 characters'],
])('%j is refused with the first field that is wrong', (args, error) => {
  expect(validateInput(schema, args, channel)).toEqual({ ok: false, error: `${channel}: ${error}` });
});

test('good arguments pass, and a schema without needed fields names the root', () => {
  const args = { projectId: 7, ideaId: 'idea-abc' };
  expect(validateInput(schema, args, channel)).toEqual({ ok: true, value: args });
  // An empty object satisfies this schema, so the second try finds no missing field and the error
  // stays at <root>.
  const nothingNeeded = z.object({ query: z.string().optional() });
  expect(validateInput(nothingNeeded, 'text', channel)).toMatchObject({
    error: `${channel}: <root> expected object, received string`,
  });
});
