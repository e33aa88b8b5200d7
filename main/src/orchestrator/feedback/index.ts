/**
 * What people write beside the documents and prototypes of a run. `FeedbackRouter`, beside this folder, is the only
 * writer.
 *
 *   feedbackOps.ts          what can be asked for, and what is refused
 *   anchors.ts              which place a comment holds on to
 *   comments.ts             comments, and their table
 *   documentBatches.ts      comments on a text, sent to be worked in
 *   designBatches.ts        comments on a page, on their way to the agent that made it
 *   sendFeedbackHandler.ts  a person asks for changes at a gate; start reading here
 *   revisionWorker.ts       the text is written anew, with revisedBody.ts and revisionQuery.ts
 *
 * Modules of the orchestration core import single files; the composition imports this one.
 */
export type { RevisionQuestion } from './revisionPrompt';
export { makeRevisionQuery } from './revisionQuery';
export { runRevisionBatch } from './revisionWorker';
