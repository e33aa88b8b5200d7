/**
 * How agents call back: over one local socket they report, ask and look things up, and gates of terminals ask for
 * leave. Who calls follows from the run whose secret a process holds, never from what it says.
 *
 * Start with agentRequests.ts, which tells what can be asked.
 *   toolRegistry.ts          where each feature registers its own tools
 *   toolCalls.ts             lists and calls them; callerResolver.ts finds out for whom
 *   answerPages.ts           cuts answers that an agent would not get whole
 *   shellApprovalHandler.ts  decides about tool calls of agents in terminals
 *   orchSocketServer.ts      the socket, with agentConnection.ts for each process; frames.ts says what they speak
 *   mcpServerLifecycle.ts    how all of this is doing
 *   bridge/                  the script that agents start; bundled by itself, it reaches the rest over the socket
 *
 * Features import toolRegistry.ts, agentCaller.ts and answerPages.ts directly; the composition imports this file.
 */
export type { AgentRequestsDeps, TerminalListeners, TerminalNotice } from './agentRequests';
export { makeAgentRequests } from './agentRequests';
export { McpServerLifecycle } from './mcpServerLifecycle';
export { OrchSocketServer } from './orchSocketServer';
export { PROTOTYPE_FOLDER, registerRunTool } from './runTool';
export { missingAgentTools } from './toolRegistry';
