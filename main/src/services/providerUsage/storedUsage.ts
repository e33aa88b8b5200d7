/*
 * Turns the usage state into the JSON text kept in the preferences and back. Both directions share
 * VERSION, and the schemas check a text on the way in, so the reader gets either complete
 * snapshots or an empty list.
 */
import { z } from 'zod';
import {
  type ProviderUsageSnapshot,
  type ProviderUsageState,
  USAGE_PROVIDERS,
  USAGE_WINDOW_LABELS,
  type UsageWindowKind,
} from '../../../../shared/types/providerUsage';
import { parsedJson } from '../../../../shared/utils/parsedJson';

/** Another version is not read: the next report fills the meters anew. */
const VERSION = 1;

/**
 * A number may be null but must be present; a text may also be missing and then becomes null.
 */
const nullable = { number: z.number().nullable(), text: z.string().nullable().default(null) };

const windowSchema = z.object({
  kind: z.enum(Object.keys(USAGE_WINDOW_LABELS) as [UsageWindowKind, ...UsageWindowKind[]]),
  scopeLabel: nullable.text,
  label: z.string(),
  status: z.enum(['unknown', 'normal', 'high', 'critical']),
  usedPercent: nullable.number,
  percentSource: z.enum(['poll', 'stream']),
  percentObservedAtMs: z.number(),
  resetsAtMs: nullable.number,
  windowMinutes: nullable.number,
  observedAtMs: z.number(),
});

const spendSchema = z.object({
  usedMinor: nullable.number,
  limitMinor: nullable.number,
  currency: nullable.text,
  exponent: nullable.number,
  percent: nullable.number,
  enabled: z.boolean(),
  disabledReason: nullable.text,
});

const storedSchema = z.object({
  version: z.literal(VERSION),
  providers: z.record(
    z.string(),
    z.object({
      provider: z.enum(USAGE_PROVIDERS),
      windows: z.array(windowSchema),
      planType: nullable.text,
      spend: spendSchema.nullable().default(null),
      observedAtMs: z.number(),
    }),
  ),
});

export function storedUsage(providers: ProviderUsageState): string {
  return JSON.stringify({ version: VERSION, providers });
}

/** Nothing for a text that is damaged or not ours. */
export function parseStoredUsage(text: string | null | undefined): ProviderUsageSnapshot[] {
  // The check is all or nothing: one window without its kind discards the snapshots of both
  // providers. The keys of the record are dropped, as each snapshot names its own provider.
  const stored = storedSchema.safeParse(parsedJson(text));
  return stored.success ? Object.values(stored.data.providers) : [];
}
