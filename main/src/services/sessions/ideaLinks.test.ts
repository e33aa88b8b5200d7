/*
 * Walks one stored idea through acceptance and each refusal of the link check, changing its row
 * directly between the checks.
 */
import { expect, test } from 'vitest';
import { backlog } from '../../../../test/builders/backlog';
import { validateDesignIdeaLink } from './ideaLinks';

test('only a living idea of the project can get a design session', async () => {
  const { db, projectId, add } = backlog();
  const id = await add('idea');
  const reason = (ideaId: string, project = projectId) => {
    const link = validateDesignIdeaLink(db, ideaId, project);
    return link.ok ? 'ok' : link.reason;
  };
  expect([reason(id), reason('none'), reason(id, 99)]).toEqual(['ok', 'not_found', 'wrong_project']);
  db.prepare("UPDATE ideas SET archived_at = 'now' WHERE id = ?").run(id);
  expect(reason(id)).toBe('archived');
  // The idea is still archived here, so this also pins the precedence: with both columns set,
  // "decomposed" is the reason given.
  db.prepare("UPDATE ideas SET decomposed_at = 'now' WHERE id = ?").run(id);
  expect(reason(id)).toBe('decomposed');
});
