/**
 * The terminals in which the user types: tabs of a session, and shells in the worktree of a run.
 *
 * Start with terminalPanelManager.ts; runShellManager.ts is its simpler sibling.
 *   shellOps.ts       what the page may do with both
 *   shellProcess.ts   starts the user's shell and finds out where it works
 *   typedCommands.ts  makes command lines of key presses
 *
 * The terminals of agents are not here; each runtime has its own.
 */
export { RunShellManager } from './runShellManager';
export { createShellOps, findRunWorktree } from './shellOps';
export { INITIAL_SIZE, type OwnedShell, type PseudoTerminal, type SpawnTerminal } from './shellProcess';
export { TerminalPanelManager, terminalPanelManager } from './terminalPanelManager';
