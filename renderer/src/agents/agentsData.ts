/*
 * Reads a project's agents as a live query, joining the list request to the subscription for
 * changes; both have to name the same project.
 */
import type { UseQueryResult } from '@tanstack/react-query';
import type { AgentEntry } from '../../../shared/types/agentCatalogue';
import { fromSubscription, mainProcess, queries } from '../data/mainProcess';
import { useLiveQuery } from '../data/useLiveQuery';

export const useAgents = (projectId: number): UseQueryResult<AgentEntry[]> =>
  useLiveQuery(
    queries.agents.list.queryOptions({ projectId }),
    fromSubscription(mainProcess.agents.onChanged, { projectId }),
  );
