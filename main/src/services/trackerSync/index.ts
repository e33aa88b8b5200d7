/**
 * Keeps a project's backlog and its outside issue trackers equal.
 *
 *   trackerSyncService.ts   when each connection does what; start here
 *   connectionPass.ts    one pass: what waits goes out, then what has changed comes in; syncLog.ts tells of it
 *   connecting.ts        how connections begin, change and end; trackerAccess.ts has their keys and folders
 *   workspaceRecovery.ts when a folder holds another workspace than the one that was connected
 *   renamedIssues.ts     when the same workspace gives its issues other ids
 *   trackerClients.ts    a line for each tracker that there is a client for
 *   removalRulings.ts    what the user says about the issue of an item that goes
 *
 *   inboundSync.ts       what has changed there comes in; issueImport.ts for new issues, linkedIssue.ts for known ones
 *   issueMerge.ts        decides what becomes of a field that either side has changed
 *   deletionSweep.ts     issues that are gone, or that no listing of changes has told of
 *   conflictRulings.ts   the user's answers to what conflicts.ts keeps for them
 *
 *   writeBack.ts         records what has changed here; outboxWorker.ts sends it, with remoteWrites.ts for texts and
 *                        new issues, and sendFailure.ts for what the tracker does not take
 *   claimGate.ts         which of the user's computers runs a connection
 *
 *   store/               the tables; baseline.ts reads what links and connections remember
 *   adapterTypes.ts      what a tracker's client does; capabilities.ts, what each tracker can
 *   linearAdapter.ts, planeAdapter.ts, dartAdapter.ts   clients; planeDescription.ts turns Plane's HTML into our
 *                        Markdown, dartScope.ts finds spaces in the titles of Dart's boards
 *   trackerHttp.ts       requests of the clients that go over the net
 *   beadsTool.ts         runs the tool that the client of beads goes through; beadsCommands.ts has its commands
 *   stateMapping, priorityMapping, categoryMapping   our words and the tracker's
 *   fieldComparison.ts   whether a field has changed, for all that ask
 *   issueTexts.ts        footers and marks in texts that travel; clientKeys.ts, the keys in them
 *
 * Backlog changes go through the backlog writer, with the tracker's name as actor.
 */
export { initializeBeadsWorkspace } from './beadsTool';
export { createAdapterFactory } from './trackerClients';
export { TrackerSyncService } from './trackerSyncService';
