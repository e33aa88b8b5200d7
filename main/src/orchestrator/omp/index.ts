/**
 * OMP's fleet: workers that OMP's own extension starts and herds.
 *
 * Looking and commanding are kept apart. `FleetRegistryReader` reads the file in which the fleet is written down.
 * Commands go through ompCommandAdapters.ts over ompBridge.ts, only for whoever may, and each leaves a record.
 * `OmpSessionManager` lets a person talk with one worker as with any other agent.
 *
 * Imported by the composition and the RPC routers.
 */
export { FleetRegistryReader } from './fleetRegistryReader';
export { OmpBridgeHttpClient, resolveOmpBridgeCommandConfig } from './ompBridge';
export { OmpBridgeCommandAdapter, OmpCommandStub, OmpSupervisedAdapter } from './ompCommandAdapters';
export { resolveOmpPrincipal } from './ompPrincipal';
export { OmpSessionManager } from './ompSessionManager';
