import { BACKLOG_CATEGORIES, type BacklogCategory } from '../../../../shared/types/backlog';
import type { CategoryMapping, TrackerProvider } from '../../../../shared/types/trackerSync';
import { parseOverlay, tokenNamed, withOverlay } from './fieldMapping';

/** The issues of the others have no type. */
export function providerSupportsCategorySync(provider: TrackerProvider): boolean {
  return provider === 'dart' || provider === 'beads';
}

/** Types of beads that we have no word of our own for. */
const BEADS_FEATURES = { task: 'feature', epic: 'feature' } as const;

/**
 * A category goes out as the type with the same name, and not at all where the workspace has none. Null for `tokens`
 * means that nobody has asked the workspace.
 */
export function seedDefaultCategoryMapping(
  provider: TrackerProvider,
  tokens: readonly string[] | null,
): CategoryMapping {
  if (!providerSupportsCategorySync(provider)) return { toProvider: {}, toLocal: {} };
  const types = BACKLOG_CATEGORIES.flatMap((category) => {
    const token = tokenNamed(tokens ?? BACKLOG_CATEGORIES, category);
    return token === null ? [] : [[category, token] as const];
  });
  return {
    toProvider: Object.fromEntries(types),
    toLocal: {
      ...(provider === 'beads' && BEADS_FEATURES),
      ...Object.fromEntries(types.map(([category, token]) => [token.toLowerCase(), category])),
    },
  };
}

export function resolveEffectiveCategoryMapping(
  provider: TrackerProvider,
  tokens: readonly string[] | null,
  storedJson: string | null,
): CategoryMapping {
  const seed = seedDefaultCategoryMapping(provider, tokens);
  if (!providerSupportsCategorySync(provider)) return seed;
  return withOverlay(seed, parseOverlay(storedJson, isCategory));
}

/** Null when the tracker's word means nothing here, or when there is none. */
export function localCategoryForToken(
  { toLocal }: CategoryMapping,
  token: string | null,
): BacklogCategory | null {
  return token === null ? null : (toLocal[token.toLowerCase()] ?? null);
}

export function isCategory(value: unknown): value is BacklogCategory {
  return BACKLOG_CATEGORIES.some((category) => category === value);
}
