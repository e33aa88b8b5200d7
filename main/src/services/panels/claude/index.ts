/**
 * Claude Code: through its agent SDK, in its own terminal, and asked for a single answer.
 *
 * Start with claudeCodeManager.ts, which takes every turn, and agentTurns.ts, which has it from then on.
 *   What a process is started with
 *     spawnComposer.ts         puts together everything that holds for the whole life of a process
 *     spawnIdentity.ts         for whom it works
 *     agentSettings.ts         what the user, the project and the session have chosen
 *     mcpServers.ts            the tool servers, among them the system's own
 *     sdkOptions.ts            the rest of the SDK's options
 *     sdkQuery.ts              finds the executable, and loads the SDK when it is first needed
 *   What it may do
 *     agentGates.ts            puts its tool calls under the permissions of its session
 *     toolPermissions.ts       who decides about a call: a rule, the agent itself or a person
 *     sessionPermissions.ts    what the database says of the session behind a run
 *     openAsks.ts              what a process has asked of people
 *   What it says
 *     agentMessageReader.ts    stores its messages and finds where a turn may end
 *     turnBoundary.ts          whether a result ends the turn
 *     agentMessages.ts         what the lane reads in a message
 *     backgroundTasks.ts       what the agent still has under way
 *     modelFallback.ts         the same turn once more when the account has lost a model
 *   How it lives on
 *     sdkRun.ts                what is known of a process and of its turn, and what it is doing
 *     warmSessions.ts          whether a resting process can take the next turn
 *     runResources.ts          what the agents of a run share
 *     streamingPromptInput.ts  the messages of a person on their way to it
 *     panelInputQueue.ts       what a person types in the meantime
 *   interactiveClaudeManager.ts  the same agent in its own terminal
 *     terminal/                    what it is started with, how it is typed to, and what becomes of its words
 *     transcript/                  reads along in the conversation that the agent keeps
 *     interactiveSettingsWriter.ts the scripts that it starts as its hooks; they are in orchestrator/shellHooks
 *   claudeCollaborators.ts    what other parts of the program do for it
 *   agentOverlayWriter.ts, workflowBundleWriter.ts, workflowBundleInstall.ts
 *                              the agents and commands that Claude Code finds in a worktree
 *   claudePanelManager.ts      the chats of the page, in whichever runtime they are
 *   oneShotQuery.ts            one question, one answer
 *
 * Imported by the program's start, by the services that ask Claude something and by the other lanes.
 */
export { ClaudeCodeManager, SdkSessionTerminalError } from './claudeCodeManager';
export type { ClaudeCollaborators } from './claudeCollaborators';
export { ClaudePanelManager } from './claudePanelManager';
export {
  askClaudeOnce,
  askClaudeWithoutTools,
  type OneShotAnswer,
  OneShotFailure,
  type OneShotQuestion,
} from './oneShotQuery';
export { findClaudeExecutable, loadSdkQuery, resolveClaudeExecutablePath, type SdkQuery } from './sdkQuery';
