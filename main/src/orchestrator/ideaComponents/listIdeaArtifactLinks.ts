import type { Artifact, ArtifactType } from '../../../../shared/types/artifacts';
import { COMBINED_BATCH_PAYLOAD_JSON } from '../../../../shared/types/artifacts';
import type { IdeaArtifactLink, IdeaComponentKey } from '../../../../shared/types/ideaComponents';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { comparePrototypes } from '../artifacts/currentPrototype';
import { SEED_IDEAS } from '../entityRunLinks';
import { resolveIdeaComponents } from './resolveIdeaComponents';

type ListForRun = (projectId: number, runId: string) => Promise<Artifact[]>;

/** What shows each part. Epics and stories stand in one document. */
const SHOWN_AS: Record<IdeaComponentKey, readonly ArtifactType[]> = {
  'idea-spec': ['idea-spec'],
  prototype: ['interactive-prototype', 'ui-prototype'],
  architecture: ['arch-design'],
  epics: ['decomposed-stories'],
  stories: ['decomposed-stories'],
};

/** Leads from each part of an idea to the document that holds it now. */
export async function listIdeaArtifactLinks(
  db: DatabaseLike,
  listForRun: ListForRun,
  projectId: number,
  ideaId: string,
): Promise<IdeaArtifactLink[]> {
  const lineage = runsOfIdea(db)
    .all({ ideaId, projectId })
    .map(({ id }) => id);
  const artifacts = new Map(
    await Promise.all(lineage.map(async (id) => [id, await listForRun(projectId, id)] as const)),
  );
  return resolveIdeaComponents(db, ideaId).map(({ component, sourceRunId }) => {
    // The run that is said to have made it comes first, then the latest that shows it.
    const runs = [...new Set([sourceRunId, ...lineage])].filter((id) => id !== null);
    for (const runId of runs) {
      const found = findShowing(artifacts.get(runId) ?? [], component, ideaId);
      if (!found) continue;
      const { id, atype, label, committed } = found;
      return { component, artifact: { id, runId, atype, label, committed } };
    }
    return { component, artifact: null };
  });
}

function findShowing(
  artifacts: readonly Artifact[],
  component: IdeaComponentKey,
  ideaId: string,
): Artifact | undefined {
  const candidates = artifacts.filter(
    ({ atype, sourceRef, payloadJson }) =>
      SHOWN_AS[component].includes(atype) &&
      // One tab may stand for all ideas of the run, and is filed under the first.
      (sourceRef === null || sourceRef === ideaId || payloadJson === COMBINED_BATCH_PAYLOAD_JSON),
  );
  return candidates.sort(comparePrototypes)[0];
}

/** Of the idea's own project, the latest first. */
const runsOfIdea = statement<[{ ideaId: string; projectId: number }], { id: string }>(`
  SELECT run.id FROM workflow_runs run
  WHERE run.project_id = @projectId AND (
    run.seed_idea_id = @ideaId
    OR EXISTS (SELECT 1 FROM ${SEED_IDEAS} WHERE seed.value = @ideaId)
    OR run.session_id IN (SELECT id FROM sessions WHERE design_idea_id = @ideaId)
    OR run.id IN (SELECT source_run_id FROM idea_components WHERE idea_id = @ideaId)
    OR run.id IN (SELECT source_run_id FROM approved_designs WHERE idea_id = @ideaId AND superseded_at IS NULL)
    OR run.id IN (
      SELECT run_id FROM entity_events WHERE kind = 'created' AND entity_id IN (
        SELECT @ideaId
        UNION SELECT id FROM epics WHERE originating_idea_id = @ideaId
        UNION SELECT id FROM tasks WHERE originating_idea_id = @ideaId
      )
    )
  )
  ORDER BY run.created_at DESC, run.id`);
