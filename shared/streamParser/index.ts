/**
 * From what an agent says to what the chat shows and the database keeps.
 *
 *   frame -> typedEventNarrowing.ts -> eventRouter.ts -> rawEventsSink.ts      one row per event
 *                                                     -> messageProjection.ts  the messages of the chat
 *
 * Start with claudeStreamEvent.ts, the frames of Claude Code. Codex and OMP report their turns in the words
 * of agentStreamEvent.ts, which agentStreamAdapter.ts translates.
 *
 * The main process and the page both import it; it touches no file, process or database of its own.
 */
export * from './agentStreamAdapter';
export * from './agentStreamEvent';
export * from './backgroundTasks';
export * from './claudeStreamEvent';
export * from './eventRouter';
export * from './eventTypes';
export * from './messageProjection';
export * from './outputProjection';
export * from './plan';
export * from './rawEventsSink';
export * from './reasonOfFailure';
export * from './typedEventNarrowing';
