/**
 * The model that a spawn names. Sessions and runs move between providers and keep what was picked before, so
 * a selection of another provider's family, like "auto", names none: the runtime then takes its own default.
 */
import {
  type AgentProvider,
  normalizeAgentModelSelection,
  providerHasModelAliases,
  resolveModelAlias,
} from '../../../../shared/agents';

type Selection = string | null | undefined;

export function resolveAgentModelAlias(provider: AgentProvider, model: Selection): string | undefined {
  const selection = normalizeAgentModelSelection(provider, model);
  if (!selection || selection.toLowerCase() === 'auto') return undefined;
  return providerHasModelAliases(provider) ? resolveModelAlias(selection) : selection;
}

/** For people to read: the selection as they made it. */
export function displayAgentModelSelection(
  provider: AgentProvider,
  model: Selection,
  fallback: string,
): string {
  return normalizeAgentModelSelection(provider, model) ?? fallback;
}
