/** How a measurement is taken and told: as a ratio against a baseline of the same run. */

/** Milliseconds. */
export function time(work: () => unknown): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

export async function timeAsync(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

export function repeat(times: number, measure: () => number): number[] {
  return Array.from({ length: times }, measure);
}

/**
 * Sorts a copy, so the caller's order stays. An even count gives the upper of the two middle
 * values: 1, 2, 3, 4 gives 3. An empty list gives 0.
 */
export function median(durations: number[]): number {
  return durations.toSorted((one, other) => one - other)[Math.floor(durations.length / 2)] ?? 0;
}

/**
 * A ratio equal to the limit is still good: 200 against 100 with a limit of 2 passes. The verdict
 * is only printed and does not change the exit code.
 */
export function report(what: string, value: number, baseline: number, limit: number, unit = 'ms'): void {
  const ratio = value / baseline;
  const verdict = ratio <= limit ? 'good' : 'TOO SLOW';
  console.log(
    `${what}: ${value.toFixed(2)} ${unit} / ${baseline.toFixed(2)} ${unit} = ${ratio.toFixed(3)} (at most ${limit}) ${verdict}`,
  );
}
