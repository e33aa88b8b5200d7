/**
 * Workflows that an agent of Claude Code runs by itself, within its own session. They are none of ours: we only
 * watch them.
 */

/** The `source` of the inbox items that tell of their end. */
export const DYNAMIC_WORKFLOW_REVIEW_SOURCE = 'dynamic_workflow';

export interface DynamicWorkflowRunState {
  /** Claude Code's own id, "wf_…". */
  wfRunId: string;
  /** The id of the background task; equal to `wfRunId` where only the files told of the workflow. */
  taskId: string;
  /** The run whose agent started it. */
  runId: string;
  sessionId: string;
  /** Empty for workflow runs, which have no session row. */
  sessionName: string;
  projectId: number;
  name: string;
  description?: string;
  phases: DynamicWorkflowPhase[];
  status: 'running' | 'completed' | 'failed';
  /** In the order in which they began. */
  agents: DynamicWorkflowAgentState[];
  summary?: string;
  totals?: DynamicWorkflowTotals;
  completedAt?: string;
}

export interface DynamicWorkflowPhase {
  title: string;
  detail?: string;
}

export interface DynamicWorkflowAgentState {
  agentId: string;
  status: 'running' | 'done';
  model?: string;
  /** Sums over everything that the agent has done. */
  inputTokens?: number;
  outputTokens?: number;
  cacheReadInputTokens?: number;
  cacheCreationInputTokens?: number;
  startedAt?: string;
  lastActivityAt?: string;
  /** How its task begins. */
  promptExcerpt?: string;
}

export interface DynamicWorkflowTotals {
  agentCount?: number;
  totalTokens?: number;
  totalToolCalls?: number;
  durationMs?: number;
}

/** A change carries the whole state, which takes the place of the one before. */
export type DynamicWorkflowChangedEvent =
  { kind: 'changed'; run: DynamicWorkflowRunState } | { kind: 'removed'; wfRunId: string };
