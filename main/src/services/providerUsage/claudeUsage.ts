import { z } from 'zod';
import type { UsageSpend, UsageWindow, UsageWindowKind } from '../../../../shared/types/providerUsage';
import { isRecord } from '../../../../shared/utils/isRecord';
import { asPercent, usageWindow } from './usageWindows';

/** The windows that both an answer and a running agent tell of, by Claude's own names. */
const NAMED_WINDOWS: Record<string, { kind: UsageWindowKind; windowMinutes: number }> = {
  five_hour: { kind: 'claude_five_hour', windowMinutes: 300 },
  seven_day: { kind: 'claude_seven_day', windowMinutes: 10_080 },
  seven_day_opus: { kind: 'claude_seven_day_opus', windowMinutes: 10_080 },
  seven_day_sonnet: { kind: 'claude_seven_day_sonnet', windowMinutes: 10_080 },
  seven_day_oauth_apps: { kind: 'claude_seven_day_oauth_apps', windowMinutes: 10_080 },
};

/** Two reports of one window may round its end differently; windows themselves lie hours apart. */
const SAME_RESET_MS = 60_000;

/** What the agent answers when it is asked for the account's usage. */
export interface ClaudeUsagePoll {
  subscriptionType: string | null;
  /** False for accounts without such limits. */
  rateLimitsAvailable: boolean;
  rateLimits: unknown;
}

/**
 * All windows that the account has now, in place of the `known` ones. Those without a number are left out. An answer
 * may say nothing about single models, and then theirs stay.
 */
export function claudePollWindows(
  rateLimits: unknown,
  known: readonly UsageWindow[],
  nowMs: number,
): UsageWindow[] {
  if (!isRecord(rateLimits)) return [];
  const named = Object.entries(NAMED_WINDOWS).flatMap(([name, { kind, windowMinutes }]) => {
    const polled = readPolled(rateLimits[name]);
    return polled ? usageWindow({ kind, windowMinutes, ...polled }, nowMs) : [];
  });
  const perModel = rateLimits['model_scoped'];
  if (!Array.isArray(perModel)) {
    return [...named, ...known.filter(({ kind }) => kind === 'claude_model_scoped')];
  }
  const scoped = perModel.flatMap((entry: unknown) => {
    const polled = readPolled(entry);
    const name = isRecord(entry) && typeof entry['display_name'] === 'string' && entry['display_name'].trim();
    if (!polled || !name) return [];
    const kind = 'claude_model_scoped';
    return usageWindow({ kind, scopeLabel: name, label: `Weekly (${name})`, ...polled }, nowMs);
  });
  return [...named, ...scoped];
}

function readPolled(value: unknown) {
  if (!isRecord(value)) return null;
  const usedPercent = asPercent(value['utilization']);
  if (usedPercent === null) return null;
  const resetsAtMs = Date.parse(String(value['resets_at']));
  return { usedPercent, source: 'poll' as const, resetsAtMs: Number.isNaN(resetsAtMs) ? null : resetsAtMs };
}

const number = z.number().nullable().catch(null);
const text = z.string().nullable().catch(null);
const amount = z
  .object({ amount_minor: number, currency: text, exponent: number })
  .catch({ amount_minor: null, currency: null, exponent: null });
const spendSchema = z.object({
  spend: z.object({
    used: amount,
    limit: amount,
    percent: number,
    enabled: z.boolean().catch(false),
    disabled_reason: text,
  }),
});

export function claudeSpend(rateLimits: unknown): UsageSpend | null {
  const spend = spendSchema.safeParse(rateLimits).data?.spend;
  if (!spend) return null;
  const { used, limit, percent, enabled, disabled_reason: disabledReason } = spend;
  return {
    usedMinor: used.amount_minor,
    limitMinor: limit.amount_minor,
    currency: used.currency ?? limit.currency,
    exponent: used.exponent ?? limit.exponent,
    percent,
    enabled,
    disabledReason,
  };
}

const rateLimitSchema = z.object({
  rateLimitType: z.string(),
  resetsAt: number,
  utilization: number,
});

/**
 * The window that a running agent tells of, with what `known` says about the same one. Most such events carry no
 * number; they only say that the old one still counts. Null for limits without a window.
 */
export function claudeStreamWindow(
  info: unknown,
  known: (kind: UsageWindowKind) => UsageWindow | undefined,
  nowMs: number,
): UsageWindow | null {
  const event = rateLimitSchema.safeParse(info).data;
  const named = event && NAMED_WINDOWS[event.rateLimitType];
  if (!named) return null;
  const resetsAtMs = event.resetsAt === null ? null : event.resetsAt * 1000;
  // While an agent works it tells a fraction, and when asked a percentage.
  const isFraction = event.utilization !== null && event.utilization <= 1;
  const usedPercent = asPercent(isFraction ? event.utilization! * 100 : event.utilization);
  const told = usageWindow({ ...named, usedPercent, source: 'stream', resetsAtMs }, nowMs);
  const earlier = known(named.kind);
  if (usedPercent !== null || !earlier || !isSameReset(earlier.resetsAtMs, resetsAtMs)) return told;
  return { ...earlier, observedAtMs: nowMs };
}

function isSameReset(one: number | null, other: number | null): boolean {
  return one === null || other === null || Math.abs(one - other) < SAME_RESET_MS;
}
