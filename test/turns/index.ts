import { readFileSync } from 'node:fs';

/**
 * Turns as the real agents reported them, one event a line.
 *   claude           a sub-agent, a tool that fails, a background command that fails after the turn
 *   claudeStopped    somebody interrupts a running command
 *   claudeOutOfTurns fails without an answer
 *   codex, omp       as their lanes translate them; the one of omp fails
 */
export type RecordedTurn = 'claude' | 'claudeStopped' | 'claudeOutOfTurns' | 'codex' | 'omp';

export function recordedTurn(name: RecordedTurn): unknown[] {
  const lines = readFileSync(new URL(`${name}.jsonl`, import.meta.url), 'utf8')
    .trim()
    .split('\n');
  return lines.map((line) => JSON.parse(line));
}
