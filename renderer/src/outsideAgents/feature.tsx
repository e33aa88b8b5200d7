/**
 * Agents that run elsewhere: the person lets each in once, and from then on both write to each other in one thread.
 *
 * Start with OutsideAgentsStage.tsx, which has three columns: the agents, the thread, and its connection. What is
 * said of an agent or a message stands in standing.ts, what can be done in deeds.ts.
 */
import { Radio } from 'lucide-react';
import { useActions } from '../actions/keyboard';
import { useValue } from '../data/store';
import type { Feature } from '../features';
import { later } from '../frame/later';
import { useAgentsStatus } from './agentsData';
import { connecting, openAgents } from './deeds';
import { UnreadAgents } from './UnreadAgents';

const ConnectDialog = later(() => import('./ConnectDialog'), 'ConnectDialog');

export const feature: Feature = {
  views: [{ id: 'outsideAgents', Stage: later(() => import('./OutsideAgentsStage'), 'OutsideAgentsStage') }],
  RailGroups: UnreadAgents,
  Background: () => {
    const isRunning = useAgentsStatus().data?.running === true;
    const asked = useValue(connecting);
    useActions(
      isRunning
        ? [
            { id: 'outsideAgents.open', label: 'Open outside agents', icon: Radio, run: () => openAgents() },
            { id: 'outsideAgents.connect', label: 'Connect an outside agent', run: () => connecting.set({}) },
          ]
        : [],
    );
    return asked && isRunning && <ConnectDialog {...asked} />;
  },
};
