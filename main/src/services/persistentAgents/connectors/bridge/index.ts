/**
 * Reaches agents through the relay of the cloud.
 *
 * Start with wiring.ts, which puts the parts together.
 *   bridgeConnector   what the rest of the program asks for: connect, pull, send, repair, disconnect
 *   runtime           whether the Bridge can be used now; every request asks there first
 *   relayClient       the relay, request by request, with relayProtocol and requestBudget
 *   doorbell          rings when something waits, so that nobody has to poll for it
 *   remote, inbound   what a connection remembers, and how a page of the relay becomes messages
 *   copy              what people read about it
 */
export { wireBridgeConnector } from './wiring';
