/**
 * Runs of workflows: how one begins, how far it is, and what can be done with it.
 *
 *   starting/  which workflow, what it begins with, and who does it
 */
import { Workflow } from 'lucide-react';
import type { Feature } from '../features';
import { openRunStart } from './starting/runRequest';
import { StartRun } from './starting/StartRun';
import './runs.css';

export const feature: Feature = {
  actions: [{ id: 'runs.start', label: 'Start a workflow', icon: Workflow, run: () => openRunStart() }],
  Background: StartRun,
};
