import { setTimeout as wait } from 'node:timers/promises';
import type { LoggerLike } from '../../shared/types/seams';

/** What a part of the program does when the user quits. */
export interface QuitHooks {
  /** Takes no new work and hears no more of agents: what they do from now on is for the next start to judge. */
  pause?: () => unknown;
  /** Lets state that is being written come to rest. */
  settle?: () => unknown;
  /** Ends what the part has started: agents, terminals, servers, timers. */
  stop?: () => unknown;
}

/**
 * How long each step may take, in milliseconds. Together they are the longest that a quit can last, and a part
 * that hangs in one step keeps no other from the next. A run's queue gets five seconds for its last write.
 */
const QUIT_STEPS = { pause: 500, settle: 5500, stop: 4000 } as const;

type Patience = Record<keyof typeof QUIT_STEPS, number>;

/** Brings everything to a safe point. In each step all parts work side by side, each on its own. */
export async function runQuitDrain(
  parts: readonly QuitHooks[],
  logger: LoggerLike,
  patience: Patience = QUIT_STEPS,
): Promise<void> {
  for (const step of Object.keys(QUIT_STEPS) as (keyof Patience)[]) {
    const ended = parts.map(async (part) => {
      try {
        await part[step]?.();
      } catch (error) {
        logger.warn(`[Main] A part of the program did not ${step} well`, { error: String(error) });
      }
    });
    await Promise.race([Promise.all(ended), wait(patience[step])]);
  }
}
