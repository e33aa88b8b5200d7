/**
 * What agents do one after another, and when they ask.
 *
 * Start with WorkflowsStage.tsx; DefinitionEditor.tsx draws and changes the steps of a workflow or of a variant.
 *   definition/  edits, comparisons and refusals of a definition, all without the screen
 *   route/       the steps as stations on a line
 *   side/        everything about the open step
 *   variants/    other ways to run a workflow, and how often each is drawn
 */
import { Route } from 'lucide-react';
import type { Feature } from '../features';
import { goTo } from '../frame/journey';
import { later } from '../frame/later';
import { matching } from '../overlays/palette/findings';
import { readCurrentProject } from '../projects/projects';
import { openWorkflow } from './deeds';
import { nameOf, purposeOf } from './names';
import { readWorkflows } from './workflowsData';

export const feature: Feature = {
  views: [{ id: 'workflows', Stage: later(() => import('./WorkflowsStage'), 'WorkflowsStage') }],
  actions: [
    {
      id: 'workflows.open',
      label: 'Change how workflows run',
      keys: 'editWorkflow',
      icon: Route,
      run: () => goTo({ view: 'workflows' }),
    },
  ],
  finds: [
    {
      heading: 'Workflows',
      find: async (words) => {
        const project = await readCurrentProject();
        if (!words || !project) return [];
        return matching(await readWorkflows(project.id), words, nameOf).map((workflow) => ({
          id: workflow.id,
          icon: Route,
          title: nameOf(workflow),
          about: purposeOf(workflow),
          open: () => openWorkflow(workflow.id),
        }));
      },
    },
  ],
};
