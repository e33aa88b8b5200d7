/**
 * OMP, the user's own `omp`, which is spoken to over its streams or used in its own terminal.
 *
 * Start with ompSdkManager.ts, which takes every turn.
 *   ompTurn.ts          one turn: what it puts out and how it ends
 *   ompSession.ts       the process that has the turn, and rests until the next one
 *   spawnPlan.ts        what a process is started with, by which it is known whether it still fits
 *   configOverlay.ts    settings of ours, among them what a repository must not bring
 *   worktreeFiles.ts    our tools and the agents of a run, where OMP looks for them
 *   dialogBridges.ts    what OMP asks, and who answers
 *   ompAvailability.ts  whether the tool is there and new enough
 *   ompModelCatalog.ts  which models it offers
 *   ompPtyManager.ts    the terminal
 *   gate/               runs inside the agent and judges its tool calls
 *   rpc/                the protocol
 *
 * Imported by the program's start and by what lists agents and models.
 */
export { detectOmpAccount, getSharedOmpModelCatalogProbe } from './ompModelCatalog';
export { OmpPtyManager } from './ompPtyManager';
export { OmpSdkManager } from './ompSdkManager';
