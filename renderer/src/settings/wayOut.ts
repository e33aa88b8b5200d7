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

export function wayToSwitchOn(provider: AgentProvider): WayOut {
  const [group, setting] = isProviderVeskGated(provider)
    ? ['general', 'veskMode']
    : ['integrations', `agent.${provider}`];
  return {
    label: 'Open Settings',
    run: () => openSettings(group!, setting),
  };
}
