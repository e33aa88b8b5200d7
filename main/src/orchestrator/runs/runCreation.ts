/**
 * Creates runs: settles everything that a run keeps for life, refuses what cannot be before anything is written,
 * and stores the run together with the definition that it executes.
 *
 *   ../launchResolution.ts  permissions, provider, runtime, model
 *   runGraph.ts             the definition
 *   runLeader.ts            who walks it
 */
import { randomUUID } from 'node:crypto';
import type { CliSubstrate, ExecutionModel } from '../../../../shared/types/executionModel';
import { BASELINE_VARIANT_SENTINEL } from '../../../../shared/types/experiments';
import type { PermissionMode } from '../../../../shared/types/permissionMode';
import type { DatabaseLike } from '../../../../shared/types/seams';
import type { VerificationType } from '../../../../shared/types/visualVerification';
import { QUICK_WORKFLOW_NAME } from '../../../../shared/types/workflows';
import { type LaunchChoices, type LaunchSettings, resolveLaunch } from '../launchResolution';
import { computeSpecHash } from '../specHash';
import { resolveVisualVerification } from '../visualVerificationResolver';
import {
  insertRun,
  type NewRun,
  type RotationStore,
  recordRevision,
  requireWorkflow,
} from '../workflowStore';
import { refusal } from '../workflowStore/refusal';
import { evalDefault, type RunGraphChoices, resolveRunGraph } from './runGraph';
import { assertLeadable, executionModelUnder } from './runLeader';

export interface RunCreationSettings extends LaunchSettings {
  getVisualVerifyConfig?(): { enabled: boolean; defaultType: VerificationType };
}

export interface RunCreationDeps {
  db: DatabaseLike;
  settings: RunCreationSettings;
  rotations: RotationStore;
}

export interface RunOptions extends LaunchChoices, RunGraphChoices {
  /** A workflow that every project has runs in this one. */
  projectId?: number;
  /** Absent leaves it to the level of the workflow, and that to the settings. */
  requestedEvalEnabled?: boolean;
  requestedVerifyEnabled?: boolean;
  /** What the project itself says about verification. */
  projectVerifyConfig?: { enabled?: boolean | null; defaultType?: string | null } | null;
  variantLabel?: string | null;
  /** The draw that chose the variant, or the workflow itself. */
  rotationExperimentId?: string | null;
  experimentId?: string | null;
  experimentArm?: 'A' | 'B' | null;
}

/** As stored, which need not be what was asked for. */
export interface CreatedRun {
  runId: string;
  permissionMode: PermissionMode;
  substrate: CliSubstrate;
  executionModel: ExecutionModel;
}

export function createRun(
  { db, settings, rotations }: RunCreationDeps,
  workflowId: string,
  requestedSubstrate: string | null | undefined,
  sessionId: string,
  requestedPermissionMode?: string | null,
  options: RunOptions = {},
): CreatedRun {
  const workflow = requireWorkflow(db, workflowId, 'createRun');
  if (!sessionId) throw refusal('createRun', 'sessionId is required (run cannot be session-less)');
  const projectId = options.projectId ?? workflow.project_id;
  if (projectId === null) throw refusal('createRun', `a run of ${workflowId} needs a project`);

  const launch = resolveLaunch({
    workflow,
    substrate: requestedSubstrate,
    permissionMode: requestedPermissionMode,
    choices: options,
    settings,
    env: process.env,
  });
  const graph = resolveRunGraph(db, workflow, options);
  const { specJson, level, mix } = graph;
  const executionModel = executionModelUnder(mix, launch, options.requestedExecutionModel);
  if (executionModel === 'orchestrated' && workflow.name !== QUICK_WORKFLOW_NAME) {
    assertLeadable(launch.provider, db, { projectId, workflowName: workflow.name, specJson });
  }
  const isGraded = options.requestedEvalEnabled ?? evalDefault(workflow, graph, options);
  const verification = resolveVisualVerification({
    requestedEnabled: options.requestedVerifyEnabled,
    projectConfigEnabled: options.projectVerifyConfig?.enabled,
    globalDefaultEnabled: settings.getVisualVerifyConfig?.().enabled,
    projectConfigDefaultType: options.projectVerifyConfig?.defaultType,
    globalDefaultType: settings.getVisualVerifyConfig?.().defaultType,
  });

  const runId = randomUUID().replaceAll('-', '');
  const run: Omit<NewRun, 'rotation_experiment_id'> = {
    id: runId,
    workflow_id: workflowId,
    project_id: projectId,
    permission_mode_snapshot: launch.permissionMode,
    substrate: launch.substrate,
    agent_provider: launch.provider,
    agent_runtime: launch.runtime,
    execution_model: executionModel,
    model: launch.model,
    eval_enabled: isGraded === undefined ? null : isGraded ? 1 : 0,
    verify_enabled: verification.enabled ? 1 : 0,
    verify_type: verification.type,
    verify_chain: verification.enabled ? JSON.stringify(verification.chain) : null,
    session_id: sessionId,
    spec_hash: computeSpecHash(specJson),
    experiment_id: options.experimentId ?? null,
    experiment_arm: options.experimentArm ?? null,
    variant_id: options.variantId ?? null,
    variant_label: options.variantLabel ?? null,
    tuning_level: level,
    runtime_mix: mix,
  };
  db.transaction(() => {
    // The draw lies behind an await of the launch; its experiment may be over by now.
    const rotationId = options.rotationExperimentId
      ? rotations.revalidateRotationAttribution(
          db,
          workflowId,
          level,
          options.rotationExperimentId,
          options.variantId ?? BASELINE_VARIANT_SENTINEL,
        )
      : null;
    insertRun(db, { ...run, rotation_experiment_id: rotationId });
    recordRevision(db, workflowId, specJson);
  })();
  const { permissionMode, substrate } = launch;
  return { runId, permissionMode, substrate, executionModel };
}
