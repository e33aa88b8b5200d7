/**
 * Everything that runs: on this computer for the open project, and the person's other machines.
 *
 * The screen is a list of sections (sections.ts), each in a file or folder of its own. To add one, write a
 * `MachinesSection` and put it into that list.
 */
import { MonitorCog } from 'lucide-react';
import type { Feature } from '../features';
import { goTo } from '../frame/journey';
import { later } from '../frame/later';
import { useLeftoverNotice } from './useLeftoverNotice';

export const feature: Feature = {
  views: [{ id: 'machines', Stage: later(() => import('./MachinesStage'), 'MachinesStage') }],
  Background: useLeftoverNotice,
  actions: [
    {
      id: 'machines.open',
      label: 'See machines and what runs on them',
      icon: MonitorCog,
      run: () => goTo({ view: 'machines' }),
    },
  ],
};
