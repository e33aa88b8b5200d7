import type { TaskChangeErrorCode } from '../../../../shared/types/backlog';
import type { AgentOverrideErrorCode } from '../agents/agentDraft';
import type { ReviewItemErrorCode } from '../inbox/reviewItemChanges';
import type { WorkflowRefusalCode } from '../workflowStore/refusal';

/**
 * Every kind of refusal that the page is told, in `data.reason` of the error. A new one does not compile until
 * `renderer/src/data/refusals.ts` says what it means to a person.
 */
export type RefusalReason =
  TaskChangeErrorCode | ReviewItemErrorCode | AgentOverrideErrorCode | WorkflowRefusalCode;
