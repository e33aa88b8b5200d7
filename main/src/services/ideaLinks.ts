/*
 * Decides from one row of the ideas table whether an idea can be linked to a new design session. A
 * refusal comes back as a value, with a reason for code and a sentence built around the idea's id.
 * The checks run in a fixed order, and the first that fails gives the answer.
 */
import type { DatabaseLike } from '../../../shared/types/seams';
import { statement } from '../database/statement';

export type IdeaLink =
  | { ok: true }
  | { ok: false; reason: 'not_found' | 'wrong_project' | 'decomposed' | 'archived'; error: string };

interface IdeaRow {
  project_id: number;
  decomposed_at: string | null;
  archived_at: string | null;
}

const selectIdea = statement<[ideaId: string], IdeaRow>(
  'SELECT project_id, decomposed_at, archived_at FROM ideas WHERE id = ?',
);

/** Whether a new session may design the idea. The sentence of a refusal is for the user. */
export function validateDesignIdeaLink(db: DatabaseLike, ideaId: string, projectId: number): IdeaLink {
  const refuse = (reason: Extract<IdeaLink, { ok: false }>['reason'], end: string): IdeaLink => ({
    ok: false,
    reason,
    error: `Idea ${ideaId} ${end}`,
  });
  const idea = selectIdea(db).get(ideaId);
  if (!idea) return refuse('not_found', 'not found.');
  // Comes before the two checks of state, so an archived idea of another project answers
  // 'wrong_project' and its state is not told.
  if (idea.project_id !== projectId) {
    return refuse(
      'wrong_project',
      'belongs to a different project and cannot be linked to this design session.',
    );
  }
  if (idea.decomposed_at) {
    return refuse(
      'decomposed',
      'has already been decomposed into tasks and can no longer be linked to a new design session.',
    );
  }
  if (idea.archived_at) {
    return refuse('archived', 'is archived and can no longer be linked to a new design session.');
  }
  return { ok: true };
}
