/**
 * The tables of tracker sync. Every statement that writes to one of them stands here.
 *
 *   connections   a tracker's workspace and source, bound to a project
 *   links         which issue an item of the backlog is
 *   outbox        writes to trackers, stored before the first attempt
 *   conflicts     differences that wait for the user, and how earlier ones ended
 *   ledger        issues that were looked at and left out
 *
 * Rows keep the names of their columns. What their JSON columns hold is read by ../baseline.ts and the mappings.
 */
export * from './conflicts';
export * from './connections';
export * from './ledger';
export * from './links';
export * from './outbox';
