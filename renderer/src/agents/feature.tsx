/** The agents that do the steps of workflows, as a project wants them. */
import { Bot } from 'lucide-react';
import type { Feature } from '../features';
import { goTo } from '../frame/journey';
import { AgentsStage } from './AgentsStage';

export const feature: Feature = {
  views: [{ id: 'agents', Stage: AgentsStage }],
  actions: [
    {
      id: 'agents.open',
      label: 'Change how agents work',
      icon: Bot,
      run: () => goTo({ view: 'agents' }),
    },
  ],
};
