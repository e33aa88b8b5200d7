/** Tells whether a running agent process still fits: what it was started with cannot be changed afterwards. */
import { createHash } from 'node:crypto';

export interface OptionsFingerprint {
  /** One digest for each option. */
  fields: Record<string, string>;
  combined: string;
}

/** Equal options have equal fingerprints, in whatever order they were put together. */
export function fingerprintOf(options: Record<string, unknown>): OptionsFingerprint {
  const members = Object.entries(canonicalize(options) as Record<string, unknown>);
  const fields = Object.fromEntries(members.map(([name, member]) => [name, digest(member)]));
  return { fields, combined: digest(fields) };
}

export function changedFingerprintFields(before: OptionsFingerprint, after: OptionsFingerprint): string[] {
  const names = new Set([...Object.keys(before.fields), ...Object.keys(after.fields)]);
  return [...names].filter((name) => before.fields[name] !== after.fields[name]);
}

/** Sorts keys at every depth and leaves out functions, which are made anew for each spawn. */
function canonicalize(value: unknown): unknown {
  if (typeof value === 'function') return undefined;
  if (Array.isArray(value)) return value.map((item) => canonicalize(item) ?? null);
  if (typeof value !== 'object' || value === null) return value;
  const entries = Object.entries(value).map(([key, member]) => [key, canonicalize(member)] as const);
  return Object.fromEntries(
    entries.filter(([, member]) => member !== undefined).sort(([a], [b]) => (a < b ? -1 : 1)),
  );
}

function digest(canonical: unknown): string {
  return createHash('sha256').update(JSON.stringify(canonical)).digest('hex');
}
