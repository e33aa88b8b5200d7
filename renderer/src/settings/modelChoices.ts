import { runModelLabel } from '../../../shared/agents/models';
import type { AgentProvider } from '../../../shared/agents/providers';
import type { MenuChoice } from '../overlays/ChoiceMenu';
import { useModelChoices } from '../sessions/agentChoices';

/** The models of an agent. The chosen one is among them even while the agent cannot be asked. */
export function useModels(provider: AgentProvider, chosen: string): readonly MenuChoice<string>[] {
  const choices = useModelChoices(provider);
  if (choices.some(({ id }) => id === chosen)) return choices;
  return [...choices, { id: chosen, label: runModelLabel(chosen, provider) }];
}
