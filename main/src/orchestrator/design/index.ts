/**
 * Design Mode: a person shapes the design of an idea with an agent, which makes a prototype and a spec for it.
 *
 *   designSessionLaunch.ts   a run hands its idea over to a design session
 *   agentTools.ts            what the agent of the session reads and reports
 *   specDrafts.ts            the specs that it writes
 *   designFeedbackOutbox.ts  brings a person's comments to it, in the words of revisionTurn.ts
 *   designHandoff.ts         the person approves; start reading here
 *   approvedDesigns.ts       what was approved, with flowDesignBinding.ts for the designs of runs
 *
 * Modules of the orchestration core import single files; the composition imports this one.
 */
export { registerDesignTools } from './agentTools';
export { DesignFeedbackOutbox } from './designFeedbackOutbox';
export { DesignHandoffService, recoverDesignHandoffs } from './designHandoff';
export { bindApprovedDesignsForRun } from './flowDesignBinding';
