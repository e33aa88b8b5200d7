/**
 * The conversation with one OMP process: JSON on its standard input and output.
 *
 * Start with ompRpcClient.ts. It runs the process, one turn at a time, and tells events.
 *   framing.ts        bytes into values
 *   contract.ts       values into the events, messages and answers that OMP is known to write
 *   queries.ts        what OMP answers about its session
 *   turnProjector.ts  events into what every transcript here is made of
 *
 * Imported by the OMP lane and the model list. Knows no session, run or panel.
 */
export * from './contract';
export * from './errors';
export { OmpFrameError } from './framing';
export * from './ompRpcClient';
export type { OmpModel, OmpSessionState, OmpSessionStats } from './queries';
export * from './turnProjector';
