/**
 * Runs of workflows: how one begins, how far it is, and what can be done with it.
 *
 * RunsStage.tsx lists them all. Start with RunSheet.tsx: the steps of a run, and beside them all there is to one of them (StepPane.tsx).
 *   starting/  which workflow, what it begins with, and who does it
 */
import { Workflow } from 'lucide-react';
import type { Feature } from '../features';
import { later } from '../frame/later';
import { RUN_TAB } from './place';
import { RunFailures } from './RunFailures';
import { useRuns } from './runsData';
import { openRunStart } from './starting/runRequest';
import { StartRun } from './starting/StartRun';
import './runs.css';

const MonitorChat = later(() => import('./Monitor'), 'MonitorChat');
const RunAside = later(() => import('./RunAside'), 'RunAside');
const RunSheet = later(() => import('./RunSheet'), 'RunSheet');

export const feature: Feature = {
  views: [
    { id: 'runs', Stage: later(() => import('./RunsStage'), 'RunsStage'), door: { name: 'Runs', order: 3 } },
  ],
  useSessionTabs: (session) => {
    const run = useRuns(session.projectId).data?.find(({ id }) => id === session.runId);
    // Its chats hang on a run, too.
    if (!session.runId || session.runId === session.chatRunId) return [];
    const isWatched = run?.execution_model === 'programmatic';
    return [
      {
        id: RUN_TAB,
        name: 'Run',
        isFirst: true,
        aside: <RunAside runId={session.runId} session={session} />,
        chat: isWatched && <MonitorChat key={run.id} run={run} />,
        sheet: <RunSheet key={session.runId} runId={session.runId} session={session} />,
      },
    ];
  },
  actions: [{ id: 'runs.start', label: 'Start a workflow', icon: Workflow, run: () => openRunStart() }],
  Background: () => (
    <>
      <StartRun />
      <RunFailures />
    </>
  ),
};
