/**
 * Carries what people and their outside agents say to each other, and looks after the connections it goes over.
 *
 * Start with createPersistentAgents.ts, which puts the parts together.
 *   persistentAgentsService   what the page asks for
 *   connectionService    connects agents, tests, repairs and ends connections; connectionSwitch moves an agent
 *   inboundPump          brings in what agents say; its timer is the clock of all the others
 *   outboxWorker         delivers what people write
 *   registry             the ways of reaching agents; connectorWiring is what each of them gets of the program
 *   connectorCalls       how everybody here speaks to a connector, with tokenBuckets for the pace
 *   connectors/          one folder for each way
 *
 * Imported by its composition. What is stored is written by orchestrator/persistentAgents/ alone.
 */
export { isBridgeKilled, isPersistentAgentsKilled } from './agentSwitches';
export type { ConnectorWiring, ConnectorWiringContext, WireConnectors } from './connectorWiring';
export { createPersistentAgents } from './createPersistentAgents';
