/** The agents that do the steps of workflows, as a project wants them. */
import { Bot } from 'lucide-react';
import type { Feature } from '../features';
import { goTo } from '../frame/journey';
import { later } from '../frame/later';

export const feature: Feature = {
  views: [{ id: 'agents', Stage: later(() => import('./AgentsStage'), 'AgentsStage') }],
  actions: [
    {
      id: 'agents.open',
      label: 'Change how agents work',
      icon: Bot,
      run: () => goTo({ view: 'agents' }),
    },
  ],
};
