/**
 * pi, the user's own `pi`. In a chat each turn is a process of its own; the conversation lies on the disk under a name
 * of ours.
 *
 * Start with piSdkManager.ts, which takes every turn.
 *   piTurn.ts        what a turn puts out and how it ends
 *   piRun.ts         the process, and what it is started with
 *   piVersion.ts     whether the tool is there and new enough
 *   piModels.ts      which models it offers
 *   piPtyManager.ts  the terminal
 *   piGate.ts        runs inside the agent and judges its tool calls, by the rules of OMP's gate
 *
 * Imported by the program's start and by what lists agents and models.
 */
export { detectPiAccount, fetchPiModelCatalog } from './piModels';
export { PiPtyManager } from './piPtyManager';
export { PiSdkManager } from './piSdkManager';
