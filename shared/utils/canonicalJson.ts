import { isRecord } from './isRecord';

/** One text for a JSON value, whatever the order of its members. Undefined members are left out, as JSON does. */
export function canonicalJsonStringify(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalJsonStringify).join(',')}]`;
  if (!isRecord(value)) return JSON.stringify(value ?? null);
  const names = Object.keys(value).filter((name) => value[name] !== undefined);
  // Written member by member: an object that is sorted anew puts "9" before "10" all the same.
  const members = names
    .sort()
    .map((name) => `${JSON.stringify(name)}:${canonicalJsonStringify(value[name])}`);
  return `{${members.join(',')}}`;
}
