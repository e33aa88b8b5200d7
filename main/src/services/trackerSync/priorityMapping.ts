import { BACKLOG_PRIORITIES, type BacklogPriority } from '../../../../shared/types/backlog';
import type { PriorityMapping, TrackerProvider } from '../../../../shared/types/trackerSync';
import { parseOverlay, tokenNamed, withOverlay } from './fieldMapping';

/** What our seven levels are called, highest first. */
const SCALES: Record<TrackerProvider, readonly (string | null)[]> = {
  linear: ['1', '2', '3', '3', '4', '4', '0'],
  plane: ['urgent', 'high', 'medium', 'medium', 'low', 'low', 'none'],
  dart: ['critical', 'high', 'medium', 'medium', 'low', 'low', null],
  beads: ['0', '1', '2', '3', '4', '4', '4'],
};

/** `tokens` are those of the workspace. Only Dart's are the workspace's own. */
export function seedDefaultPriorityMapping(
  provider: TrackerProvider,
  tokens: readonly string[] | null,
): PriorityMapping {
  const own = provider === 'dart' && tokens?.length ? tokens : null;
  const scale = SCALES[provider].map((name) => (own && name !== null ? tokenNamed(own, name) : name));
  const levels = BACKLOG_PRIORITIES.map((level, position) => [level, scale[position]] as const);
  // Two levels with one word come back as the higher of them.
  const returning = levels.filter(([, token]) => token !== null).reverse();
  return {
    toProvider: Object.fromEntries(levels),
    toLocal: Object.fromEntries(returning.map(([level, token]) => [token!.toLowerCase(), level])),
  };
}

export function resolveEffectivePriorityMapping(
  provider: TrackerProvider,
  tokens: readonly string[] | null,
  storedJson: string | null,
): PriorityMapping {
  return withOverlay(seedDefaultPriorityMapping(provider, tokens), parseOverlay(storedJson, isPriority));
}

/** Null when the tracker's word means nothing here; nobody guesses a level then. */
export function localPriorityForToken(
  { toProvider, toLocal }: PriorityMapping,
  token: string | null,
): BacklogPriority | null {
  if (token !== null) return toLocal[token.toLowerCase()] ?? null;
  return toProvider.P6 === null ? 'P6' : null;
}

export function isPriority(value: unknown): value is BacklogPriority {
  return BACKLOG_PRIORITIES.some((level) => level === value);
}
