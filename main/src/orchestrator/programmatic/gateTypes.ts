/** What the gates of a run are asked. Each waits for a person and knows nothing of the walk. */
import type { WorkflowStep } from '../../../../shared/types/workflows';
import type { PendingBlockingRow } from '../reviewItemListing';
import type {
  GateContext,
  SystemicPauseInfo,
  SystemicPauseVerdict,
  WalkGateVerdict,
} from './controllerTypes';

export type PendingBlockingItem = PendingBlockingRow;

export interface HumanGate {
  resolve(request: HumanGateRequest): Promise<WalkGateVerdict>;
}

export interface HumanGateRequest extends Pick<GateContext, 'reviewReportedSinceMs' | 'failure'> {
  runId: string;
  projectId: number;
  step: WorkflowStep;
  signal?: AbortSignal;
  /** Hears that the question stands. Nobody waits for it. */
  onOpened?: (snapshot: GateOpenedSnapshot) => unknown;
}

export interface GateOpenedSnapshot {
  reviewItemId: string;
  title: string;
  body: string;
  /** It stood there already, from before a restart. */
  resumed: boolean;
}

export interface BlockingItemsGate {
  /** Comes back when no blocking item of the run is open any more. */
  awaitClear(wait: { runId: string; projectId: number; signal?: AbortSignal }): Promise<'proceed' | 'abort'>;
  listPendingBlockingItems(runId: string): PendingBlockingItem[];
}

export interface SystemicPauseGate {
  awaitClear(request: SystemicPauseRequest): Promise<SystemicPauseVerdict>;
}

export interface SystemicPauseRequest {
  runId: string;
  projectId: number;
  step: WorkflowStep;
  error?: string;
  info?: SystemicPauseInfo;
  signal?: AbortSignal;
}
