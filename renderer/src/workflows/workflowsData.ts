import { useQuery } from '@tanstack/react-query';
import { resolveEffectiveDefinition } from '../../../shared/tuning';
import type { Workflow } from '../../../shared/types/workflowRows';
import type { WorkflowDefinition } from '../../../shared/types/workflows';
import { queries } from '../data/mainProcess';
import { queryClient } from '../data/queryClient';
import { readCurrentProject } from '../projects/projects';

/** Those that ship first, archived ones included. */
export const useWorkflows = (projectId: number) =>
  useQuery(queries.workflows.list.queryOptions({ projectId }));

/** The same for whoever does not draw. */
export const readWorkflows = (projectId: number): Promise<Workflow[]> =>
  queryClient.fetchQuery(queries.workflows.list.queryOptions({ projectId }));

/** Newest first, archived ones included. */
export const useVariants = (workflowId: string) =>
  useQuery(queries.variants.list.queryOptions({ workflowId, includeArchived: true }));

/** How often the workflow itself is drawn among its variants. */
export const useBaseline = (workflowId: string) =>
  useQuery(queries.variants.getBaselineRotation.queryOptions({ workflowId }));

/** Nothing else changes them while they are on the screen, so the page reads them after what it has done itself. */
export async function readWorkflowsAgain(): Promise<void> {
  const project = await readCurrentProject();
  await Promise.all([
    queryClient.invalidateQueries(queries.workflows.pathFilter()),
    queryClient.invalidateQueries(queries.variants.pathFilter()),
    // Agents tell in which workflows they work.
    project &&
      queryClient.prefetchQuery({
        ...queries.agents.list.queryOptions({ projectId: project.id }),
        staleTime: 0,
      }),
  ]);
}

/** What it runs at its level; null when nobody can read it any more. */
export const definitionOf = ({ name, spec_json, tuning_level }: Workflow): WorkflowDefinition | null =>
  resolveEffectiveDefinition(name, spec_json, tuning_level);
