/**
 * How sessions come into being, and how their rows are read.
 *
 * Start with sessionJob.ts: a wish for a session becomes a worktree, a row and a tab. `TaskQueue` beside this folder
 * runs it, `createQuickSessionCore` makes the sessions that nobody waits for, and `SessionManager` keeps them all.
 *   sessionNames.ts       names out of a prompt; quickSessionNames.ts has some where there is none
 *   ideaSession.ts        the one session of an idea; ideaLinks.ts says which ideas may have one
 *   sessionRecord.ts      a stored row in the words of the page
 *
 * Import each module by its own path: the services beside this folder use some and are used by others.
 */
export {};
