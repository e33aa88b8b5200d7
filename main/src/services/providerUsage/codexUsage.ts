/*
 * Turns the rate limits that Codex reports into the usage windows shown to the user, one for each
 * of its two slots that has a percentage. Null means that the limits are not Codex's own, while an
 * empty list means that they are but carry no number.
 */
import {
  USAGE_WINDOW_LABELS,
  type UsageWindow,
  type UsageWindowKind,
} from '../../../../shared/types/providerUsage';
import type { CodexRateLimits } from '../panels/codex/appServer/rateLimits';
import { asPercent, type PercentSource, usageWindow } from './usageWindows';

const SLOTS = { primary: 'codex_primary', secondary: 'codex_secondary' } as const;

/** All windows that the account has now. Null for the limits of something else, such as credits. */
export function codexWindows(
  limits: CodexRateLimits,
  source: PercentSource,
  nowMs: number,
): UsageWindow[] | null {
  if (limits.limitId !== 'codex') return null;
  return (['primary', 'secondary'] as const).flatMap((slot) => {
    const usedPercent = asPercent(limits[slot]?.usedPercent);
    if (usedPercent === null) return [];
    const { windowDurationMins: windowMinutes = null, resetsAt = null } = limits[slot] ?? {};
    // The reset time comes in seconds and is kept in milliseconds.
    const resetsAtMs = resetsAt === null ? null : resetsAt * 1000;
    const label = codexWindowLabel(SLOTS[slot], windowMinutes);
    return usageWindow({ kind: SLOTS[slot], label, usedPercent, source, resetsAtMs, windowMinutes }, nowMs);
  });
}

/**
 * Other whole hours are spelled out: 1,440 minutes give "24-hour window". A length of 90 minutes,
 * zero or null falls back to the general label of the slot.
 */
function codexWindowLabel(kind: UsageWindowKind, minutes: number | null): string {
  if (minutes === 10_080) return 'Weekly';
  if (minutes === 300) return '5-hour session';
  return minutes && minutes % 60 === 0 ? `${minutes / 60}-hour window` : USAGE_WINDOW_LABELS[kind];
}
