import { z } from 'zod';

/** How Codex tells how much of the subscription is used. */
export const CODEX_RATE_LIMITS_NOTIFICATION_METHOD = 'account/rateLimits/updated';

export interface CodexRateLimitWindow {
  usedPercent: number | null;
  windowDurationMins: number | null;
  /** Whole seconds since the epoch. */
  resetsAt: number | null;
}

export interface CodexRateLimits {
  limitId: string | null;
  primary: CodexRateLimitWindow | null;
  secondary: CodexRateLimitWindow | null;
  planType: string | null;
}

const number = z.number().nullable().catch(null);
const text = z.string().nullable().catch(null);
const rateLimitWindow = z
  .object({ usedPercent: number, windowDurationMins: number, resetsAt: number })
  .nullable()
  .catch(null);
const notification = z.object({
  rateLimits: z.object({
    limitId: text,
    primary: rateLimitWindow,
    secondary: rateLimitWindow,
    planType: text,
  }),
});

/** Null for anything else. Never throws: an exception here would end the agent in the middle of its turn. */
export function parseCodexRateLimitsNotification(params: unknown): CodexRateLimits | null {
  return notification.safeParse(params).data?.rateLimits ?? null;
}
