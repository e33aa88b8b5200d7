/** What the mappings of priorities and of categories have in common. */
import type { FieldMapping, MappingOverlay } from '../../../../shared/types/trackerSync';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';

/** Trackers don't tell apart words that differ in the case of their letters only. Null is a value, too. */
export function providerTokensEqual(one: string | null, other: string | null): boolean {
  return one === null || other === null ? one === other : one.toLowerCase() === other.toLowerCase();
}

/** The workspace's own way to write a word, or null when it lacks it. */
export function tokenNamed(tokens: readonly string[], name: string): string | null {
  return tokens.find((token) => providerTokensEqual(token, name)) ?? null;
}

export function parseOverlay<Local extends string>(
  storedJson: string | null,
  isLocal: (value: unknown) => value is Local,
): MappingOverlay<Local> {
  const stored = parsedJson(storedJson);
  const { toProvider, toLocal } = isRecord(stored) ? stored : {};
  const overlay: MappingOverlay<Local> = {};
  if (isRecord(toProvider)) {
    const entries = Object.entries(toProvider).filter(
      (entry): entry is [Local, string | null] =>
        isLocal(entry[0]) && (entry[1] === null || typeof entry[1] === 'string'),
    );
    overlay.toProvider = Object.fromEntries(entries) as FieldMapping<Local>['toProvider'];
  }
  if (isRecord(toLocal)) {
    const entries = Object.entries(toLocal).filter((entry): entry is [string, Local] => isLocal(entry[1]));
    overlay.toLocal = Object.fromEntries(entries);
  }
  return overlay;
}

/** A word that the user sends for a value of ours comes back as that value, unless it means another one already. */
export function withOverlay<Local extends string>(
  seed: FieldMapping<Local>,
  { toProvider = {}, toLocal = {} }: MappingOverlay<Local>,
): FieldMapping<Local> {
  const returning = Object.entries(toProvider)
    .filter((entry): entry is [Local, string] => typeof entry[1] === 'string')
    .reverse() // of several values with one word, the first one wins
    .map(([local, token]) => [token.toLowerCase(), local]);
  const chosen = Object.entries(toLocal).map(([token, local]) => [token.toLowerCase(), local]);
  return {
    toProvider: { ...seed.toProvider, ...toProvider },
    toLocal: { ...Object.fromEntries(returning), ...seed.toLocal, ...Object.fromEntries(chosen) },
  };
}

/** Either half of the mapping joins the two. */
export function isJoined<Local extends string>(
  { toProvider, toLocal }: FieldMapping<Local>,
  local: Local,
  token: string | null,
): boolean {
  const sent = toProvider[local] ?? null;
  return providerTokensEqual(sent, token) || (token !== null && toLocal[token.toLowerCase()] === local);
}
