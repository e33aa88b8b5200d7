/**
 * Follows the workflows that an agent of Claude Code runs within its own session, which the program neither starts
 * nor steers.
 *
 * Start with dynamicWorkflowTracker.ts, which keeps one state for each of them.
 *   dynamicWorkflowDetector.ts  notices a launch in what the agent says
 *   workflowScriptWatcher.ts    notices it on the disk, for agents in terminals
 *   scriptMeta.ts               what a workflow's script says about itself
 *   journalTailer.ts            what its agents do, with agentTranscript.ts
 *   workflowNotices.ts          tells a person of its end
 */
export { DynamicWorkflowDetector } from './dynamicWorkflowDetector';
export {
  type DynamicWorkflowRunContext,
  DynamicWorkflowTracker,
  dynamicWorkflowEvents,
} from './dynamicWorkflowTracker';
export { JournalTailer, readCompletionRecord } from './journalTailer';
export { parseScriptMeta } from './scriptMeta';
