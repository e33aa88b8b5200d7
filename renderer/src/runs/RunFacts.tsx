import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { isRunAtWork } from './runInWords';
import { useUsage } from './runsData';
import { Took } from './Took';

/** How long it has taken so far, and what it has cost. */
export function RunFacts({ run }: { run: WorkflowRunRow }) {
  const [usage] = useUsage([run.id], isRunAtWork(run));
  return (
    <span className="dim">
      {run.started_at && <Took from={run.started_at} to={run.ended_at} />}
      {usage?.costUsd != null && `, ${inDollars(usage.costUsd)}`}
    </span>
  );
}

export const inDollars = (usd: number): string => `$${usd.toFixed(2)}`;
