/**
 * Says in a few words where each session stands, once it has gone quiet.
 *
 * Start with scheduler.ts: when a session is summarized, and what keeps it from being.
 *   turnSignals.ts       the agents' turns, which start and stop its clocks
 *   failedAttempts.ts    whom it leaves alone for a while
 *   segments.ts          how a conversation falls into sittings
 *   summarizer.ts        asks the model; summaryPrompt.ts is the question, summaryResponse.ts reads the answer
 *   transcriptIngest.ts  what was said in terminals
 *
 * The summaries lie in the database's sessionSummaries.ts. Imported by the composition.
 */
export { makeSessionSummaryScheduler, type SessionSummaryScheduler } from './scheduler';
export { makeSessionSummarizer } from './summarizer';
export { ingestTranscript } from './transcriptIngest';
export { wireSessionSummaryScheduler } from './turnSignals';
