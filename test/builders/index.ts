/**
 * What tests start from. Everything built here goes away with its test.
 *
 * backlog.ts, panelRegistry.ts and agentSocket.ts are imported by their own paths: they bring half of the main
 * process along, and each test file loads anew whatever it imports.
 */
export { useAwkwardGitSettings } from './awkwardGitSettings';
export { eventually } from './eventually';
export { type GitProject, gitProject } from './gitProject';
export { insertFullRow } from './insertFullRow';
export { insertRow } from './insertRow';
export { insertRun } from './insertRun';
export { isRunning } from './isRunning';
export { migratedDatabase, migratedDatabaseService } from './migratedDatabase';
export { type OlderDatabase, olderDatabase, olderRun } from './olderDatabase';
export { type ProjectWithSession, projectWithSession } from './projectWithSession';
export { type RecordingLogger, recordingLogger } from './recordingLogger';
export { temporaryFolder } from './temporaryFolder';
