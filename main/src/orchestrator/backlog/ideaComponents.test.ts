/*
 * Checks which parts of an idea are marked stale when its body changes. Each case adds an idea,
 * edits it through the router and collects what reaches the markIdeaComponentsStale neighbour.
 */
import { expect, test } from 'vitest';
import { backlog } from '../../../../test/builders/backlog';

/**
 * Only the two section texts vary, so a case can change one and keep the other.
 */
const body = (spec: string, architecture: string) =>
  `# Search\n\n## Idea spec\n\n${spec}\n\n## Architecture design\n\n${architecture}\n`;

test.each([
  ['the architecture', body('Find', 'An index'), ['epics', 'stories']],
  ['the specification', body('Find fast', 'A table'), ['prototype', 'architecture', 'epics', 'stories']],
  ['both', body('Find fast', 'An index'), ['prototype', 'architecture', 'epics', 'stories']],
  [
    'something else',
    `${body('Find', 'A table')}\n## Notes\n`,
    ['prototype', 'architecture', 'epics', 'stories'],
  ],
])('a new text about %s makes what was built from it doubtful', async (_, changed, components) => {
  const marks: unknown[] = [];
  const board = backlog({ markIdeaComponentsStale: async (_project, mark) => marks.push(mark) });
  const idea = await board.add('idea', { body: body('Find', 'A table') });
  const edit = (fields: object) => board.router.applyChange(1, { actor: 'user', taskId: idea, fields });
  await edit({ title: 'Another title' });
  await edit({ body: changed });
  // Exactly one mark is expected after two edits, which also shows that the new title caused none.
  expect(marks).toEqual([{ op: 'mark-stale', ideaId: idea, staleReason: expect.any(String), components }]);
});
