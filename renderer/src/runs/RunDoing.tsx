import { keyInWords } from '../agents/groups';
import { useLanes, usePhaseState } from './runsData';
import type { SessionRun } from './useSessionRuns';

/** What a run is at, in the few words that fit into the rail: "Sprint · 3 of 5 tasks merged". */
export function RunDoing({ run: { runId, flow, state } }: { run: SessionRun }) {
  const { data: phases } = usePhaseState(runId);
  const lanes = useLanes(runId).data ?? [];
  const merged = lanes.filter(({ status }) => status === 'integrated').length;
  const isInLanes = lanes.some(({ status }) => status === 'running');
  const step = isInLanes
    ? `${merged} of ${lanes.length} tasks merged`
    : phases?.currentStepId && keyInWords(phases.currentStepId);
  return [flow, state === 'paused' ? 'paused' : step].filter(Boolean).join(' · ');
}
