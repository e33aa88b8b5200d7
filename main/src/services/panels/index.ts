/**
 * The runtime managers: each of them runs one kind of agent in the tabs of sessions.
 *
 * Start with cli/, what all of them have in common.
 *   claude/                Claude Code, through its SDK and in its own terminal
 *   codex/                 Codex, through its interface for programs
 *   ai/                    carries a chat from turn to turn, whichever manager runs it
 *   logPanel/              the output of a project's own script, which is no agent
 *   laneSeams.ts           what some lanes offer beyond the rest
 *   floodWatch.ts          ends agents that write without end, and keeps the rest of the program going meanwhile
 *   agentModelContext.ts   the model that an agent is started with
 *   agentInstructions.ts   what it is told beside its own instructions
 *
 * Import each folder by its own path.
 */
export {};
