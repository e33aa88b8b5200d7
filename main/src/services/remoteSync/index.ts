/**
 * Keeps a project's backlog equal on all of the user's computers, through the sync service of the cloud.
 *
 * Start with remoteSyncService.ts, which decides when a project is synced; remoteSyncEngine.ts does one pass.
 *   merge             what becomes of two edits of the same
 *   remoteApplier     how what came in reaches the backlog, with writerChange and dependencyArbiter
 *   pushOperations    what was done here and is to be told; deleteHold keeps back too many deletions
 *   conflicts         what a person has to decide, with conflictRecords for those that this computer finds
 *   trackerClaims     which computer runs a tracker connection
 *   projection        what of an idea, epic or task travels, in values that mean the same everywhere
 *   hlc, canonical    how all computers order edits and compare values
 *   fingerprint       by what two computers find that they have the same project
 *   syncHttpClient    the service, request by request
 *   store/            what this computer remembers
 */
export { RemoteSyncService } from './remoteSyncService';
