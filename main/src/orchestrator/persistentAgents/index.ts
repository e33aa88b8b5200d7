/**
 * Outside agents that the user connects once and then talks to in one lasting thread: what is kept of them, and what
 * a way to reach them has to offer.
 *
 * Start with store.ts, the only writer, whose methods each hand over to the module of their subject.
 *   connector.ts    what each way of reaching agents implements
 *   rows.ts         the stored rows and their meaning
 *   views.ts        what people see of them
 *   errors.ts       refusals, which callers tell apart by name
 *   connections.ts, swaps.ts, messages.ts, inbound.ts, credentials.ts, directory.ts
 *
 * Imported by the services that speak to agents, and by the RPC router.
 */
export type { NewConnection, RevokeAttempt } from './connections';
export type * from './connector';
export type { ForgetResult } from './credentials';
export * from './errors';
export type { SendSettlement } from './messages';
export * from './rows';
export { PersistentAgentStore } from './store';
export * from './views';
