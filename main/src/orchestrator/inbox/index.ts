/**
 * What waits for a person: the items of the inbox, the tool calls that need leave, and the questions of agents.
 *
 * Start with the routers beside this folder: `ReviewItemRouter`, `ApprovalRouter`, `QuestionRouter`, and
 * `resolveReviewItem` for what a decision brings about. These are their parts:
 *   reviewItemTable.ts     the items, with reviewItemChanges.ts for what can be done with them
 *   inboxList.ts           what a person finds there; findings.ts is what agents read of it
 *   answeredElsewhere.ts   items that cannot simply be settled; batchVerdicts.ts those with several verdicts
 *   runGates.ts            why only one agent of a run stands before a person; askBook.ts holds who waits
 *   gateRunStatus.ts       the status of a run meanwhile
 *   approvalTable.ts, questionTable.ts         the calls and questions themselves
 *   approvalRecovery.ts, questionRecovery.ts   what becomes of them after a restart
 *   bashRules.ts           which command lines the permission rules cover; readOnlyCommands.ts those that do no harm
 *   agentTools.ts          what agents are offered; questionTool.ts lets them ask
 *
 * Modules of the orchestration core import single files; the composition imports this one.
 */
export { registerFindingTools } from './agentTools';
export { maybeResumeRun } from './gateRunStatus';
export { registerQuestionTool } from './questionTool';
