import { setTimeout as wait } from 'node:timers/promises';
import type { LoggerLike } from '../../shared/types/seams';

/** No quit takes longer, whatever hangs. Longer than the five seconds that a run may need for its last write. */
export const QUIT_CEILING_MS = 10_000;

/**
 * Brings everything to a safe point before the process ends. Each part is on its own: one that fails or hangs
 * keeps no other from ending.
 */
export async function runQuitDrain(
  parts: (() => unknown)[],
  logger: LoggerLike,
  ceilingMs = QUIT_CEILING_MS,
): Promise<void> {
  const stopped = parts.map(async (stop) => {
    try {
      await stop();
    } catch (error) {
      logger.warn('[Main] A part of the program did not end well', { error: String(error) });
    }
  });
  await Promise.race([Promise.all(stopped), wait(ceilingMs)]);
}
