import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import { protectedProcedure } from '../../procedures';

/**
 * The terminal of an agent. Its id is that of a run or of a chat panel; chats of one session share their run, so the
 * page calls them by their panels.
 */
export interface RelayDeps {
  relayInput(id: string, data: string): void;
  relayResize(id: string, cols: number, rows: number): void;
  endSession(id: string): Promise<void>;
  killSession(id: string): Promise<void>;
  getPtyBacklog(id: string): string;
}

let relay: RelayDeps | undefined;

/** Called once the agents can be reached. */
export function setRelayDeps(deps: RelayDeps | undefined): void {
  relay = deps;
}

const run = z.strictObject({ runId: z.string().min(1) });
const size = z.int().min(1).max(10_000);

/**
 * What a terminal prints is pushed on `halvoran:pty:<id>`. To join one, subscribe first and drop what arrives before
 * the backlog. Keystrokes keep their order only while nothing is awaited on their way.
 */
export const terminalRelay = {
  relayInput: protectedProcedure
    .input(run.extend({ data: z.string() }))
    .mutation(({ input }) => requireRelay().relayInput(input.runId, input.data)),
  relayResize: protectedProcedure
    .input(run.extend({ cols: size, rows: size }))
    .mutation(({ input }) => requireRelay().relayResize(input.runId, input.cols, input.rows)),
  /** Lets the agent finish. */
  endSession: protectedProcedure.input(run).mutation(({ input }) => requireRelay().endSession(input.runId)),
  /** Ends it at once; a busy agent does not hear anything else. */
  killSession: protectedProcedure.input(run).mutation(({ input }) => requireRelay().killSession(input.runId)),
  getPtyBacklog: protectedProcedure
    .input(run)
    .query(({ input }) => requireRelay().getPtyBacklog(input.runId)),
};

function requireRelay(): RelayDeps {
  if (relay) return relay;
  throw new TRPCError({
    code: 'METHOD_NOT_SUPPORTED',
    message: 'terminal relay dependencies not wired yet. Call setRelayDeps() at boot.',
  });
}
