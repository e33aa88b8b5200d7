/**
 * What all agent runtimes have in common.
 *
 * Start with AbstractCliManager.ts, the base of every runtime manager; cliContract.ts holds the records and
 * events that its callers know.
 *   cliVersionProbe.ts     whether an installed tool runs, and which version it is
 *   failureTexts.ts        what the user reads when a tool is missing or dies
 *   turnLaneManager.ts     agents that are spoken to over their streams
 *   terminalLaneManager.ts agents on their own screens
 *     replKeyboard.ts        types messages there
 *     terminalActivity.ts    tells when they work
 *     windowTitles.ts        how they name their windows, by which some tell that they ask something
 *   warmChildren.ts        processes that rest between two turns of their conversation
 *     restingProcesses.ts    how long, and how many of them
 *     warmSwitch.ts          whether they may, and how many
 *     optionsFingerprint.ts  whether what they were started with still holds
 *
 * Imported by the lanes beside this folder and by whoever spawns agents.
 */
export * from './AbstractCliManager';
export { describeMissingInterpreter, probeCliVersion, type VersionProbe } from './cliVersionProbe';
export { agentSearchPath } from './spawnPath';
