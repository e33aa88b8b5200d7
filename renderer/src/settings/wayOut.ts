import { type AgentProvider, isProviderVeskGated } from '../../../shared/agents/providers';
import { switchedOffAgent } from '../data/answers';
import { openSettings } from './sought';

/** What the person can do at once about a refusal. */
export interface WayOut {
  label: string;
  run: () => void;
}

/** Undefined where no setting is to blame. */
export function wayOutOf(error: unknown): WayOut | undefined {
  const provider = switchedOffAgent(error);
  return provider && wayToSwitchOn(provider);
}

export const wayToSwitchOn = (provider: AgentProvider): WayOut =>
  isProviderVeskGated(provider) ? wayTo('general', 'veskMode') : wayToInstall(provider);

export const wayToInstall = (provider: AgentProvider): WayOut => wayTo('integrations', `agent.${provider}`);

const wayTo = (group: string, setting: string): WayOut => ({
  label: 'Open Settings',
  run: () => openSettings(group, setting),
});
