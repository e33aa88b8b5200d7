import type { TaskChangeErrorCode } from '../../../../shared/types/backlog';
import type { TrackerErrorCode } from '../../../../shared/types/trackerSync';
import type { WebTabRefusalCode } from '../../../../shared/types/webViewer';
import type { AgentOverrideErrorCode } from '../agents/agentDraft';
import type { ArtifactErrorCode } from '../artifactRouter';
import type { FeedbackErrorCode } from '../feedbackRouter';
import type { IdeaBusyError } from '../ideaBusy';
import type { ReviewItemErrorCode } from '../inbox/reviewItemChanges';
import type { RunLaunchErrorCode } from '../runLauncher';
import type { WorkflowRefusalCode } from '../workflowStore/refusal';
import type { ReapRefusalCode } from './contracts/monitorReap';

/**
 * Every kind of refusal that the page is told, in `data.reason` of the error. A new one does not compile until
 * `renderer/src/data/refusals.ts` says what it means to a person.
 */
export type RefusalReason =
  | ArtifactErrorCode
  | FeedbackErrorCode
  | TaskChangeErrorCode
  | RunLaunchErrorCode
  | IdeaBusyError['code']
  | ReviewItemErrorCode
  | AgentOverrideErrorCode
  | WorkflowRefusalCode
  | ReapRefusalCode
  | TrackerErrorCode
  | WebTabRefusalCode;
