/** How much of a subscription's limits is used, as providers tell it. */

export const USAGE_PROVIDERS = ['claude', 'codex'] as const;
export type UsageProvider = (typeof USAGE_PROVIDERS)[number];

/** What a window is called where its length does not say it. */
export const USAGE_WINDOW_LABELS = {
  claude_five_hour: '5-hour session',
  claude_seven_day: 'Weekly',
  claude_seven_day_opus: 'Weekly (Opus)',
  claude_seven_day_sonnet: 'Weekly (Sonnet)',
  claude_seven_day_oauth_apps: 'Weekly (connected apps)',
  claude_model_scoped: 'Weekly (one model)',
  codex_primary: 'Current window',
  codex_secondary: 'Longer window',
} as const;

export type UsageWindowKind = keyof typeof USAGE_WINDOW_LABELS;

export type UsageTier = 'unknown' | 'normal' | 'high' | 'critical';

/** A limit over a span of time. Times are milliseconds since the epoch. */
export interface UsageWindow {
  kind: UsageWindowKind;
  /** The model that a window is for; null for windows of the whole account. */
  scopeLabel: string | null;
  label: string;
  status: UsageTier;
  /** 0 to 100. */
  usedPercent: number | null;
  /** Asked for, or told while an agent worked. */
  percentSource: 'poll' | 'stream';
  percentObservedAtMs: number;
  resetsAtMs: number | null;
  windowMinutes: number | null;
  /** When anything of it was heard last; may be later than the number. */
  observedAtMs: number;
}

/** What is spent beyond the subscription. Amounts are in minor units of the currency. */
export interface UsageSpend {
  usedMinor: number | null;
  limitMinor: number | null;
  currency: string | null;
  /** Decimal places of the minor unit. */
  exponent: number | null;
  /** As the provider says it, which need not be what the amounts make. */
  percent: number | null;
  enabled: boolean;
  disabledReason: string | null;
}

export interface ProviderUsageSnapshot {
  provider: UsageProvider;
  /** The most pressing first, and never none. */
  windows: UsageWindow[];
  planType: string | null;
  spend: UsageSpend | null;
  observedAtMs: number;
}

/** A provider of which nothing current is known is missing. */
export type ProviderUsageState = Partial<Record<UsageProvider, ProviderUsageSnapshot>>;

export function usageWindowKey({ kind, scopeLabel }: Pick<UsageWindow, 'kind' | 'scopeLabel'>): string {
  return scopeLabel === null ? kind : `${kind}:${scopeLabel}`;
}

export function usageTier(usedPercent: number | null): UsageTier {
  if (usedPercent === null) return 'unknown';
  if (usedPercent >= 95) return 'critical';
  return usedPercent >= 80 ? 'high' : 'normal';
}

/** For sorting: the window that is used up first, and of equals the one that stays so longer. */
export function compareWindowsByPressure(a: UsageWindow, b: UsageWindow): number {
  return (b.usedPercent ?? -1) - (a.usedPercent ?? -1) || (b.resetsAtMs ?? 0) - (a.resetsAtMs ?? 0);
}
