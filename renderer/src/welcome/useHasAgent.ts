import { useQueries } from '@tanstack/react-query';
import { AGENT_PROVIDERS } from '../../../shared/agents/providers';
import { toolQuery } from '../agentTools/agentTools';

/** One that is installed is enough: some sign in by ways that nobody can see from outside. */
export const useHasAgent = (): boolean =>
  useQueries({ queries: AGENT_PROVIDERS.map(toolQuery) }).some(({ data }) => data?.runtime.found);
