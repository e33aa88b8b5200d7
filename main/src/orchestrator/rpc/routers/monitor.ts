import { z } from 'zod';
import type { FinalGateAttempt, FinalGateHandover } from '../../runControl/finalGateHandover';
import { protectedProcedure, router } from '../procedures';

let finalGateHandover: FinalGateHandover | undefined;

export function setFinalGateHandover(checker: FinalGateHandover | undefined): void {
  finalGateHandover = checker;
}

/** People talk here to whoever watches over a run that we lead through its steps. */
export const monitorRouter = router({
  /** At the end of the steps, an agent takes over with these words. What comes of it stands in the run's transcript. */
  send: protectedProcedure
    .input(z.strictObject({ runId: z.string().min(1), text: z.string().trim().min(1) }))
    .mutation(
      async ({ input: { runId, text } }): Promise<Partial<FinalGateAttempt> & { delivered: boolean }> =>
        (await finalGateHandover?.attempt(runId, text)) ?? { delivered: false },
    ),
});
