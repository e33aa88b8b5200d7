/*
 * Passes a person's messages and decisions to the supervisor session of a run. `send` offers the
 * text to the final gate first and turns to the session only if that does not take it; `decide`
 * goes straight to the session. The lookup and the gate are module state set from outside, and
 * without them the mutations answer `delivered: false`.
 */
import { z } from 'zod';
import { errorMessage } from '../../../utils/errorMessage';
import type { MonitorSession } from '../../programmatic/monitor/monitorSession';
import type { FinalGateHandover } from '../../runControl/finalGateHandover';
import { protectedProcedure, router } from '../procedures';

type MonitorLookup = (runId: string) => MonitorSession | undefined;

let lookUp: MonitorLookup | undefined;
let finalGate: FinalGateHandover | undefined;

/** Finds the supervisor of a run, or makes it anew after a restart. */
export function setMonitorRehydrator(given: MonitorLookup | undefined): void {
  lookUp = given;
}

export function setFinalGateHandover(given: FinalGateHandover | undefined): void {
  finalGate = given;
}

function lookupOrRehydrate(runId: string): MonitorSession | undefined {
  // A failed lookup counts as no session, so `isActive` answers false and does not throw.
  try {
    return lookUp?.(runId);
  } catch (error) {
    console.warn(`[Monitor] the supervisor of run ${runId} could not be made anew: ${errorMessage(error)}`);
    return undefined;
  }
}

const runId = z.string().min(1);

/** The conversation with the supervisor of a run. */
export const monitorRouter = router({
  isActive: protectedProcedure
    .input(z.strictObject({ runId }))
    .query(({ input }) => ({ active: lookupOrRehydrate(input.runId) !== undefined })),

  send: protectedProcedure
    .input(z.strictObject({ runId, text: z.string().trim().min(1) }))
    .mutation(async ({ input }): Promise<{ delivered: boolean; handedOver?: boolean }> => {
      try {
        const taken = await finalGate?.attempt(input.runId, input.text);
        // A text that the gate took must not reach the session as well, so the call ends here.
        if (taken) return taken;
      } catch (error) {
        // A failed handover does not lose the message: it still goes to the session below.
        console.warn(`[Monitor] nobody could take over run ${input.runId}: ${errorMessage(error)}`);
      }
      const session = lookupOrRehydrate(input.runId);
      await session?.converse(input.text);
      return { delivered: session !== undefined };
    }),

  /** For the buttons beside a proposal. */
  decide: protectedProcedure
    .input(z.strictObject({ runId, proposalId: z.string().min(1), answer: z.enum(['confirm', 'cancel']) }))
    .mutation(async ({ input }) => {
      const session = lookupOrRehydrate(input.runId);
      // Awaited, so an error from the session reaches the page and is not reported as delivered.
      await session?.decide(input.proposalId, input.answer);
      return { delivered: session !== undefined };
    }),
});
