/**
 * Runs the script of a project and shows what it prints in a tab of a session.
 *
 * Start with logsManager.ts.
 *   logsPanel.ts               what the tab shows, kept in memory and written now and then
 *   scriptExecutionTracker.ts  which script runs: there is one in the whole application
 */
export { LogsManager, logsManager } from './logsManager';
export { type RunningScript, ScriptExecutionTracker, scriptExecutionTracker } from './scriptExecutionTracker';
