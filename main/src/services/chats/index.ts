/**
 * What becomes of the turns of chats and of the words in them, once an agent has put them out.
 *
 * Start with chatTurns.ts: what a turn does to its tab, its session and the history of changes.
 *   terminalTurns.ts   the same for agents that live in a terminal
 *   sessionOutput.ts   reads the stored pieces of output
 *   contextUsage.ts    how full the agent's context is, by those pieces
 *   pacedOutput.ts     what the page hears of it, and how often
 *   transcript.ts      the conversation, page by page
 *
 * How a person's words reach the agent stands in ipc/chat. Import each module by its own path: `SessionManager`
 * reads output with one of them, and others need `SessionManager`.
 */
export {};
