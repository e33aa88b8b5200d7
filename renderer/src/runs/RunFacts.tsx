import type { RunUsageRollup } from '../../../main/src/orchestrator/insightsQueries';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { inThousands } from '../components/words';
import { isRunAtWork } from './runInWords';
import { useRunInWords, useUsage } from './runsData';
import { Took } from './Took';

/** How long it has taken so far, and what it has cost. One that has stopped says so. */
export function RunFacts({ run, isAsking }: { run: WorkflowRunRow; isAsking: boolean }) {
  const [usage] = useUsage([run.id], isRunAtWork(run));
  const cost = usage && costInWords(usage);
  const { words } = useRunInWords(run, isAsking);
  const hasStopped = !isRunAtWork(run) && !isAsking;
  return (
    <span className="dim" title={usage && usageByModel(usage)}>
      {hasStopped && words}
      {hasStopped && run.started_at && ', '}
      <RunTook run={run} isAsking={isAsking} />
      {cost && `, ${cost}`}
    </span>
  );
}

export function RunTook({ run, isAsking }: { run: WorkflowRunRow; isAsking: boolean }) {
  const { started_at: from, ended_at, status_since } = run;
  if (!from) return null;
  // One that rests takes no longer. One that waits for an answer is in the middle of a step.
  const isUnderWay = isRunAtWork(run) || isAsking;
  return <Took from={from} to={ended_at ?? (isUnderWay ? null : status_since)} />;
}

/** Only some agents know what they cost; the others tell their tokens. */
export function costInWords({ costUsd, ...usage }: RunUsageRollup): string | undefined {
  if (costUsd !== null) return `$${costUsd.toFixed(2)}`;
  const tokens = sumOf(usage);
  return tokens > 0 ? `${inThousands(tokens)} tokens` : undefined;
}

const usageByModel = ({ perModelUsage }: RunUsageRollup): string =>
  perModelUsage.map(({ model, ...tokens }) => `${model}: ${inThousands(sumOf(tokens))} tokens`).join('\n');

type Tokens = Pick<
  RunUsageRollup,
  'inputTokens' | 'outputTokens' | 'cacheReadTokens' | 'cacheCreationTokens'
>;

const sumOf = ({ inputTokens, outputTokens, cacheReadTokens, cacheCreationTokens }: Tokens): number =>
  inputTokens + outputTokens + cacheReadTokens + cacheCreationTokens;
