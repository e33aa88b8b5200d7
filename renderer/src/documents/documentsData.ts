import type { UseQueryResult } from '@tanstack/react-query';
import { useMemo } from 'react';
import type { Artifact, ArtifactType } from '../../../shared/types/artifacts';
import type { BacklogTaskItem } from '../../../shared/types/backlog';
import { isDesignFeedbackAtype } from '../../../shared/types/feedback';
import type { Session } from '../../../shared/types/session';
import { fromSubscription, mainProcess, queries } from '../data/mainProcess';
import { useLiveQuery } from '../data/useLiveQuery';

/** What one tab shows. Some kinds have an artifact for each idea of the run. */
export interface RunDocument {
  /** That of its tab. */
  id: string;
  name: string;
  runId: string;
  atype: ArtifactType;
  artifacts: readonly Artifact[];
}

const NAMES: Record<ArtifactType, string | null> = {
  'idea-spec': 'Spec',
  'idea-summary': 'Summary',
  'project-brief': 'Brief',
  'ui-prototype': 'Prototype',
  'interactive-prototype': 'Working prototype',
  'arch-design': 'Architecture',
  'adversarial-review': 'Critique',
  'decomposed-stories': 'Epics and tasks',
  'compound-recommendations': 'Recommendations',
  'verify-runbook': 'Runbook',
  'eval-report': 'Grades',
  generic: null,
  // Their gate says the same, and there one can answer.
  'approve-ideas': null,
  'approve-designs': null,
  screenshots: null,
};

const ORDER = Object.keys(NAMES);

/** In the order in which a plan grows. Undefined until they are known. */
export function useSessionDocuments(session: Session): readonly RunDocument[] | undefined {
  const { id: sessionId, projectId, runId, chatRunId, designIdeaId } = session;
  const { data, error } = useLiveQuery(
    queries.artifacts.listBySession.queryOptions({ sessionId }),
    fromSubscription(mainProcess.artifacts.onArtifactChanged, { projectId }),
  );
  return useMemo(() => {
    if (error) return [];
    const shown = data?.filter(
      (artifact) =>
        [runId, chatRunId].includes(artifact.runId) &&
        // A design session shows its page in a tab of its own, where one can comment on it.
        !(designIdeaId !== null && isDesignFeedbackAtype(artifact.atype)),
    );
    return shown && documentsOf(shown);
  }, [data, error, runId, chatRunId, designIdeaId]);
}

/** What one run has made so far. */
export function useRunDocuments(runId: string, projectId: number): readonly RunDocument[] {
  const { data } = useLiveQuery(
    queries.artifacts.listByRun.queryOptions({ runId }),
    fromSubscription(mainProcess.artifacts.onArtifactChanged, { projectId }),
  );
  return useMemo(() => documentsOf(data ?? []), [data]);
}

export const documentTabOf = ({ atype, runId }: { atype: string; runId: string }): string =>
  `document:${atype}:${runId}`;

function documentsOf(artifacts: readonly Artifact[]): RunDocument[] {
  const documents = new Map<string, RunDocument>();
  for (const artifact of artifacts) {
    const { runId, atype, label } = artifact;
    const name = atype === 'generic' ? label : NAMES[atype];
    if (!name) continue;
    const id = documentTabOf(artifact);
    const others = documents.get(id)?.artifacts ?? [];
    documents.set(id, { id, name, runId, atype, artifacts: [...others, artifact] });
  }
  return [...documents.values()].sort(
    (first, second) => ORDER.indexOf(first.atype) - ORDER.indexOf(second.atype),
  );
}

/** The ideas that a run works on, each with its epics and tasks. */
export const useRunIdeas = (runId: string, projectId: number): UseQueryResult<BacklogTaskItem[]> =>
  useLiveQuery(
    queries.tasks.runDecomposition.queryOptions({ runId }),
    fromSubscription(mainProcess.tasks.onTaskChanged, { projectId }),
  );
