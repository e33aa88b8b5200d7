/** Who is current in a list that has changed: still the same one, else whoever took its place. */
export function successor(
  before: readonly string[],
  current: string | undefined,
  now: readonly string[],
): string | undefined {
  const place = current === undefined ? -1 : before.indexOf(current);
  if (place < 0) return now[0];
  const remains = (id: string) => now.includes(id);
  return before.slice(place).find(remains) ?? before.slice(0, place).findLast(remains) ?? now[0];
}
