/** Whether a release is newer than the running one. Texts that are no versions are never newer. */
export function isNewerVersion(latest: string, current: string): boolean {
  const [one, other] = [parseVersion(latest), parseVersion(current)];
  if (!one || !other) return false;
  for (const [index, number] of one.numbers.entries()) {
    const difference = number - (other.numbers[index] ?? 0);
    if (difference !== 0) return difference > 0;
  }
  const [isRelease, wasRelease] = [one.prerelease.length === 0, other.prerelease.length === 0];
  if (isRelease || wasRelease) return isRelease && !wasRelease;
  return comparePrereleaseIds(one.prerelease, other.prerelease) > 0;
}

/** Below zero when `a` comes first. Numbers come before words, and a list before its own continuation. */
export function comparePrereleaseIds(a: readonly string[], b: readonly string[]): number {
  for (let index = 0; index < Math.max(a.length, b.length); index += 1) {
    const [one, other] = [a[index], b[index]];
    if (one === undefined) return -1;
    if (other === undefined) return 1;
    const [isNumber, isOtherNumber] = [/^\d+$/.test(one), /^\d+$/.test(other)];
    if (isNumber !== isOtherNumber) return isNumber ? -1 : 1;
    const difference = isNumber ? Number(one) - Number(other) : one < other ? -1 : one > other ? 1 : 0;
    if (difference !== 0) return difference;
  }
  return 0;
}

function parseVersion(text: string): { numbers: number[]; prerelease: string[] } | null {
  const version = /^v?(\d+)\.(\d+)\.(\d+)(?:-([\w.-]+))?(?:\+.*)?$/.exec(text.trim());
  if (!version) return null;
  return { numbers: version.slice(1, 4).map(Number), prerelease: version[4]?.split('.') ?? [] };
}
