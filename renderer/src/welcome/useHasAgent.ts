import { useQueries } from '@tanstack/react-query';
import { AGENT_PROVIDERS, type AgentProvider, workingProviders } from '../../../shared/agents/providers';
import { toolQuery } from '../agentTools/agentTools';
import { useSettings } from '../data/useSettings';

/** The agents that can be used without changing a setting. */
export function useOfferedAgents(): readonly AgentProvider[] {
  const access = workingProviders(useSettings());
  return AGENT_PROVIDERS.filter((provider) => access[provider]);
}

/** One that is installed is enough: some sign in by ways that nobody can see from outside. */
export const useHasAgent = (): boolean =>
  useQueries({ queries: useOfferedAgents().map(toolQuery) }).some(({ data }) => data?.runtime.found);
