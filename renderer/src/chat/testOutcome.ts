import { withoutColours } from '../terminals/withoutColours';

/** The last line in which a test runner counts its tests, not its files. */
const COUNTING = /^.*?(?:\bTests?:?|\btest result: \w+\.|==)\s.*\b\d+ (?:passed|failed)\b.*$/gm;

/** "31 of 31 pass", when a command has printed the result of tests. */
export function testOutcome(output: string): string | undefined {
  const line = withoutColours(output).match(COUNTING)?.at(-1);
  if (!line) return undefined;
  const passed = Number(/(\d+) passed/.exec(line)?.[1] ?? 0);
  const failed = Number(/(\d+) failed/.exec(line)?.[1] ?? 0);
  const total = passed + failed;
  if (failed === 0) return `${passed} of ${total} pass`;
  return `${failed} of ${total} ${failed === 1 ? 'fails' : 'fail'}`;
}
