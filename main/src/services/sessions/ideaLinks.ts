import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';

type Objection = 'not_found' | 'wrong_project' | 'decomposed' | 'archived';

export type IdeaLink = { ok: true } | { ok: false; reason: Objection; error: string };

interface IdeaRow {
  project_id: number;
  decomposed_at: string | null;
  archived_at: string | null;
}

const selectIdea = statement<[ideaId: string], IdeaRow>(
  'SELECT project_id, decomposed_at, archived_at FROM ideas WHERE id = ?',
);

/** How the sentence about the idea ends that the user gets to read. What is not listed is no objection. */
type Objections = Partial<Record<Objection, string>>;

const TO_DESIGN: Objections = {
  not_found: 'not found.',
  wrong_project: 'belongs to a different project and cannot be linked to this design session.',
  decomposed: 'has already been decomposed into tasks and can no longer be linked to a new design session.',
  archived: 'is archived and can no longer be linked to a new design session.',
};

/** The idea's home stays open when its tasks are under way. */
const TO_HOME: Objections = {
  not_found: 'not found.',
  wrong_project: 'belongs to a different project and cannot own a session in this one.',
  archived: 'is archived and can no longer open an idea session.',
};

/** Whether a new session may design the idea. */
export function validateDesignIdeaLink(db: DatabaseLike, ideaId: string, projectId: number): IdeaLink {
  return judgeLink(selectIdea(db).get(ideaId), ideaId, projectId, TO_DESIGN);
}

/** Whether a session may be the home of the idea. */
export function validateIdeaSessionLink(db: DatabaseLike, ideaId: string, projectId: number): IdeaLink {
  return judgeLink(selectIdea(db).get(ideaId), ideaId, projectId, TO_HOME);
}

function judgeLink(
  idea: IdeaRow | undefined,
  ideaId: string,
  projectId: number,
  objections: Objections,
): IdeaLink {
  const found: (Objection | false)[] = idea
    ? [
        idea.project_id !== projectId && 'wrong_project',
        idea.decomposed_at !== null && 'decomposed',
        idea.archived_at !== null && 'archived',
      ]
    : ['not_found'];
  for (const reason of found) {
    const end = reason && objections[reason];
    if (end) return { ok: false, reason, error: `Idea ${ideaId} ${end}` };
  }
  return { ok: true };
}
