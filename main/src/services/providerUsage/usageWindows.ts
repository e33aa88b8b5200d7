import {
  USAGE_WINDOW_LABELS,
  type UsageWindow,
  type UsageWindowKind,
  usageTier,
} from '../../../../shared/types/providerUsage';

export type PercentSource = UsageWindow['percentSource'];

export interface ObservedWindow {
  kind: UsageWindowKind;
  scopeLabel?: string | null;
  label?: string;
  usedPercent: number | null;
  source: PercentSource;
  resetsAtMs: number | null;
  windowMinutes?: number | null;
}

const WEEK_MS = 7 * 24 * 60 * 60_000;

export function usageWindow(observed: ObservedWindow, nowMs: number): UsageWindow {
  const { kind, scopeLabel = null, usedPercent, source, resetsAtMs, windowMinutes = null } = observed;
  return {
    kind,
    scopeLabel,
    label: observed.label ?? USAGE_WINDOW_LABELS[kind],
    status: usageTier(usedPercent),
    usedPercent,
    percentSource: source,
    percentObservedAtMs: nowMs,
    resetsAtMs,
    windowMinutes,
    observedAtMs: nowMs,
  };
}

/** A window that does not say when it resets is as old as the longest of them after a week. */
export function isLive({ resetsAtMs, observedAtMs }: UsageWindow, nowMs: number): boolean {
  return (resetsAtMs ?? observedAtMs + WEEK_MS) > nowMs;
}

/** Null for what is no number. */
export function asPercent(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) ? Math.min(100, Math.max(0, value)) : null;
}
