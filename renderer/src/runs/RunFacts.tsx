import type { RunUsageRollup } from '../../../main/src/orchestrator/insightsQueries';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { inThousands } from '../components/words';
import { isRunAtWork } from './runInWords';
import { useUsage } from './runsData';
import { Took } from './Took';

/** How long it has taken so far, and what it has cost. */
export function RunFacts({ run }: { run: WorkflowRunRow }) {
  const [usage] = useUsage([run.id], isRunAtWork(run));
  const cost = usage && costInWords(usage);
  return (
    <span className="dim" title={usage && usageByModel(usage)}>
      {run.started_at && <Took from={run.started_at} to={run.ended_at} />}
      {cost && `, ${cost}`}
    </span>
  );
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
