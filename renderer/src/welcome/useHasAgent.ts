import { useQueries } from '@tanstack/react-query';
import { AGENT_PROVIDERS, type AgentProvider, workingProviders } from '../../../shared/agents/providers';
import { toolQuery } from '../agentTools/agentTools';
import { useSettings } from '../data/useSettings';

/** The agents that can be used without changing a setting. */
export function useOfferedAgents(): readonly AgentProvider[] {
  const access = workingProviders(useSettings());
  return AGENT_PROVIDERS.filter((provider) => access[provider]);
}

export function useInstalledAgents(): readonly AgentProvider[] {
  const offered = useOfferedAgents();
  const answers = useQueries({ queries: offered.map(toolQuery) });
  return offered.filter((_, index) => answers[index]?.data?.runtime.found);
}

/** One that is installed is enough: some sign in by ways that nobody can see from outside. */
export const useHasAgent = (): boolean => useInstalledAgents().length > 0;
