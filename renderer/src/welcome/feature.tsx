/** The first steps on a computer that has never seen the program: git, an agent, a repository. */
import { Sparkles } from 'lucide-react';
import type { Feature } from '../features';
import { isWelcoming } from './isWelcoming';
import { Welcome } from './Welcome';
import './welcome.css';

export const feature: Feature = {
  actions: [
    {
      id: 'welcome.open',
      label: 'Go through the first steps',
      icon: Sparkles,
      run: () => isWelcoming.set(true),
    },
  ],
  Background: Welcome,
};
