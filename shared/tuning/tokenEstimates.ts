/** What a run at each level is likely to use, for the picker of levels. */
import { type HalvoranWorkflowName, isHalvoranWorkflowName } from '../types/workflows';
import { TUNING_LEVELS, type TuningLevel } from './tuningLevels';

export interface TokenEstimate {
  label: string;
  /** Of runs at this level; worked out from runs at other levels; or a guess before there were any. */
  source: 'measured' | 'derived' | 'static';
  /** The runs behind it. */
  samples: number;
}

/** One long run says little about the next. */
const MIN_SAMPLES = 3;

const LEVEL_MULTIPLIER: Record<Exclude<TuningLevel, 'custom'>, number> = {
  efficient: 0.4,
  standard: 1,
  thorough: 1.8,
};

const STANDARD_TOKENS: Record<HalvoranWorkflowName, number> = {
  planner: 3_000_000,
  sprint: 12_000_000,
  compound: 1_500_000,
  ship: 15_000_000,
  'verify-setup': 1_500_000,
  launch: 8_000_000,
};

/** `samples` holds the token totals of the workflow's past runs, by level. */
export function estimateTuningLevelTokens(
  flow: string,
  samples: Record<TuningLevel, readonly number[]>,
): Record<TuningLevel, TokenEstimate> {
  const pool = TUNING_LEVELS.flatMap((level) => samples[level]);
  const pooledMedian = median(pool);
  const guess = isHalvoranWorkflowName(flow) ? STANDARD_TOKENS[flow] : STANDARD_TOKENS.planner;

  const estimate = (level: TuningLevel): TokenEstimate => {
    const own = samples[level];
    const ownMedian = median(own);
    if (own.length >= MIN_SAMPLES && ownMedian !== null) {
      return { label: formatEstimateLabel(ownMedian), source: 'measured', samples: own.length };
    }
    // How a definition of the user's own compares with the other levels is anybody's guess.
    if (level === 'custom') return { label: formatEstimateLabel(guess), source: 'static', samples: 0 };
    if (pooledMedian !== null) {
      const tokens = pooledMedian * LEVEL_MULTIPLIER[level];
      return { label: formatEstimateLabel(tokens), source: 'derived', samples: pool.length };
    }
    return { label: formatEstimateLabel(guess * LEVEL_MULTIPLIER[level]), source: 'static', samples: 0 };
  };
  return {
    efficient: estimate('efficient'),
    standard: estimate('standard'),
    thorough: estimate('thorough'),
    custom: estimate('custom'),
  };
}

/** A whole number, since tokens are; null for an empty list. */
export function median(values: readonly number[]): number | null {
  const sorted = values.toSorted((one, other) => one - other);
  const upper = sorted[Math.floor(sorted.length / 2)];
  const lower = sorted[Math.floor((sorted.length - 1) / 2)];
  return upper === undefined || lower === undefined ? null : Math.round((lower + upper) / 2);
}

/** "~350K tokens", "~2.4M tokens" */
export function formatEstimateLabel(tokens: number): string {
  const thousands = Math.round(tokens / 1000);
  return thousands < 1000 ? `~${thousands}K tokens` : `~${Number((tokens / 1e6).toFixed(1))}M tokens`;
}
