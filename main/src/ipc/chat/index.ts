/**
 * The way of a person's words to the agent of a chat, whichever it is and whatever it does at the moment.
 *
 * Start with chatInput.ts, what the page can ask for, and chats.ts: it knows every lane and picks the one of a chat.
 *   claudeChatLane.ts      Claude Code through its agent SDK
 *   fleetChatLane.ts       a worker of OMP's fleet
 *   structuredChatLane.ts  Codex, OMP and pi: one message is one turn, and what comes in between waits
 *   launchTurn.ts          what their managers are given with a turn
 *   terminalChats.ts       agents in a terminal, which are typed to at any time
 *   terminalFailure.ts     what the session shows when its terminal does not start
 *   briefings.ts           what agents are told about their place
 *   chatServices.ts        the lane, the manager and the settings of a chat
 *   laneManagers.ts        which service runs which lane
 *   blockedRuns.ts         who waits for a person
 *   attachmentFiles.ts     what people paste
 *   sessionConversation.ts what a chat holds, as the page asks for it
 *   chatOutput.ts          keeps what agents say, agentExit.ts lets their sessions rest
 *
 * Imported by the request handlers beside it and by the composition.
 */
export { type ChatServices, laneOfPanel, requireManager, selectedModel } from './chatServices';
export { type Chats, createChats } from './chats';
