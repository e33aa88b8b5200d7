/**
 * What the dispatch of agent turns knows beside the rows of runs. `SubstrateDispatchFacade` is its only user;
 * everybody else asks the facade.
 *
 * Start with laneTable.ts: which runtime manager serves which lane.
 *   laneWiring.ts       which events of a lane are told on
 *   liveTerminals.ts    the terminals that live, and the ids under which they are called
 *   unsettledSpawns.ts  the agents that work right now
 */
export { FALLBACK_LANE, type LaneManager, LaneTable, type RunRuntime, resolveLaneManager } from './laneTable';
export { LANE_WIRING } from './laneWiring';
export { LiveTerminals, type TerminalIds, terminalAddresses } from './liveTerminals';
export { UnsettledSpawns } from './unsettledSpawns';
