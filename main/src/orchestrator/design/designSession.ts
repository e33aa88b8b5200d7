/** What a design session is about: its idea, and the prototype that people see in it. */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import type { ArtifactRouter, CurrentPrototype } from '../artifactRouter';
import { selectRunIdsOfSession } from '../artifacts/artifactTable';

export interface DesignedIdea {
  id: string;
  projectId: number;
  ref: string | null;
  title: string;
  version: number;
  body: string | null;
}

const designedIdea = statement<[sessionId: string], DesignedIdea>(`
  SELECT idea.id, idea.project_id AS projectId, idea.ref, idea.title, idea.version, idea.body
  FROM sessions session JOIN ideas idea ON idea.id = session.design_idea_id AND idea.project_id = session.project_id
  WHERE session.id = ? AND idea.decomposed_at IS NULL AND idea.archived_at IS NULL`);

/** Undefined as well for an idea that can no longer be designed. */
export function findDesignedIdea(db: DatabaseLike, sessionId: string): DesignedIdea | undefined {
  return designedIdea(db).get(sessionId);
}

const projectOfSession = statement<[sessionId: string], { projectId: number }>(
  'SELECT project_id AS projectId FROM sessions WHERE id = ?',
);

/** Over all runs of the session: its chat may have got a new one since. */
export async function findSessionPrototype(
  db: DatabaseLike,
  artifacts: Pick<ArtifactRouter, 'findCurrentPrototype'>,
  sessionId: string,
): Promise<CurrentPrototype | null> {
  const projectId = projectOfSession(db).get(sessionId)?.projectId ?? Number.NaN;
  const runs = selectRunIdsOfSession(db).all(sessionId, projectId);
  const prototype = await artifacts.findCurrentPrototype(runs.map(({ id }) => id));
  return prototype?.payloadJson ? prototype : null; // without one, the page is still to be made
}
