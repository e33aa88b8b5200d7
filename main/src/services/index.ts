/**
 * The long-lived services of the main process. The modules right here are the ones that everybody knows; what stands
 * behind them lives in a folder for each subject, which introduces itself.
 *
 *   Sessions    `SessionManager` first. sessions/ makes them for `TaskQueue` and `createQuickSessionCore`.
 *   Tabs        `PanelManager`, with terminals/ for those in which the user types
 *   Agents      `SubstrateDispatchFacade` finds the runtime manager for a turn. panels/ holds these managers,
 *               dispatch/ what the facade knows, chats/ what becomes of an agent's words
 *   Accounts    claudeAccount/, providerUsage/ and `ModelAvailabilityService`: who is signed in, and what is left
 *   Git         `WorktreeManager`, `GitDiffManager` and `GitStatusManager` on git/; fileWatch/ hears of changes
 *   Settings    `ConfigManager` on settings/; projectTrust/ for what a repository brings along
 *   Upkeep      backups/, updates/ and telemetry/
 *   Showing it  demo/ plays all of it without any agent tool
 *
 * The composition files beside the program's entry create the services. Nothing is imported through this file.
 */
export {};
