/** Workflows, their variants and their runs as the database holds them; the page reads the same records. */
import type { AgentProvider, WorkflowLaunchableRuntime } from '../agents';
import type { RuntimeMix, TuningLevel } from '../tuning';
import type { RunStatus } from '../workflows/runStateMachine';
import type { CliSubstrate, ExecutionModel } from './executionModel';
import type { PermissionMode } from './permissionMode';

/** A row of `workflows`. */
export interface Workflow {
  id: string;
  /** Null for a workflow that every project has. */
  project_id: number | null;
  name: string;
  /** The slot for a definition of the user's own; "{}" when empty. */
  spec_json: string;
  /** The document that an agent leading a run follows. Workflows of the user's own have none. */
  workflow_path: string | null;
  /** "default" means that the workflow leaves it to the settings. */
  permission_mode: PermissionMode;
  created_at: string;
  archived_at: string | null;
  /** Means nothing for workflows of the user's own. */
  tuning_level: TuningLevel;
  /** Null reads as "claude". */
  runtime_mix: RuntimeMix | null;
}

export const VARIANT_STATUSES = ['draft', 'active', 'paused', 'retired'] as const;
/** Only "active" ones are drawn at random; each can be asked for by name. */
export type VariantStatus = (typeof VARIANT_STATUSES)[number];

/** A row of `workflow_variants`: another way to run a workflow, to be compared with it. */
export interface WorkflowVariantRow {
  id: string;
  workflow_id: string;
  label: string;
  /** A definition as it was when the variant was made or last changed. */
  spec_json: string;
  /** By agent key, {systemPrompt?, model?}. */
  agent_overrides_json: string | null;
  /** Null, here and below, leaves the choice to the launch. */
  model: string | null;
  execution_model: ExecutionModel | null;
  agent_provider: AgentProvider | null;
  agent_runtime: WorkflowLaunchableRuntime | null;
  /** How often the variant is drawn, relative to the others of its level. */
  weight: number;
  status: VariantStatus;
  archived_at: string | null;
  /** The level whose launches draw the variant; null for workflows without levels. */
  tuning_level: TuningLevel | null;
  created_at: string;
  updated_at: string;
}

/** A row of `workflow_runs`. Texts ending in "_json" and lists of ids are JSON. */
export interface WorkflowRunRow {
  /** 32 hexadecimal digits. */
  id: string;
  workflow_id: string;
  project_id: number;
  status: RunStatus;
  /** Null for one that has not moved yet. */
  status_since: string | null;

  // Settled when the run is created, and never worked out again.
  permission_mode_snapshot: PermissionMode;
  substrate: CliSubstrate;
  agent_provider: AgentProvider;
  agent_runtime: WorkflowLaunchableRuntime;
  /** Changes once at most, when one agent takes over a run that we drove step by step. */
  execution_model: ExecutionModel;
  model: string | null;
  /** Null leaves it to the settings whether the run is graded. */
  eval_enabled: 0 | 1 | null;
  verify_enabled: 0 | 1;
  verify_type: string | null;
  verify_chain: string | null;
  session_id: string | null;
  /** Of the definition that the run executes. */
  spec_hash: string | null;
  experiment_id: string | null;
  experiment_arm: 'A' | 'B' | null;
  variant_id: string | null;
  /** Kept for when the variant is renamed or gone. */
  variant_label: string | null;
  rotation_experiment_id: string | null;
  tuning_level: TuningLevel | null;
  runtime_mix: RuntimeMix | null;

  // Where it works, and on what.
  worktree_path: string | null;
  branch_name: string | null;
  base_branch: string | null;
  base_sha: string | null;
  task_id: string | null;
  batch_id: string | null;
  seed_idea_id: string | null;
  seed_idea_ids: string | null;
  seed_finding_ids: string | null;
  seed_prompt: string | null;
  steps_snapshot_json: string | null;
  policy_json: string | null;
  host_id: string | null;

  // How far it has come.
  current_step_id: string | null;
  claude_session_id: string | null;
  agent_target_overrides_json: string | null;
  plan_approved_at: string | null;
  gate_reached_at: string | null;
  handed_over_at: string | null;
  stuck_at: string | null;
  stuck_reason: string | null;
  /** Milliseconds since 1970. */
  stuck_detected_at: number | null;
  error_message: string | null;
  outcome: string | null;
  merge_sha: string | null;
  merge_back_state: string | null;
  merge_back_sha: string | null;
  rail_dismissed_at: string | null;
  created_at: string;
  updated_at: string;
  started_at: string | null;
  ended_at: string | null;
}
