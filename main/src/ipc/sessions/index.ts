/**
 * How sessions begin and end at the wish of the page. What happens in between stands in session.ts and sessionOps.ts
 * beside this folder.
 *
 *   quickSession.ts      begins one with the first message; ideaSession.ts opens the one of an idea
 *   mainRepoSession.ts   the session in the project's own checkout
 *   sessionAgents.ts     stops the agents of a session
 *   sessionArchive.ts    puts it away and clears up behind it
 *
 * Import each module by its own path.
 */
export {};
