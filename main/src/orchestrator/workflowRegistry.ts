/**
 * The workflows of every project and the runs that begin from them. Nothing else writes the tables of workflows,
 * revisions and variants, and nothing else creates a run, except a restart that copies one.
 *
 * Refusals are plain errors that begin with "WorkflowRegistry." and the operation; see workflowStore/refusal.ts.
 */
import type { RuntimeMix, TuningLevel } from '../../../shared/tuning';
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import type {
  VariantStatus,
  Workflow,
  WorkflowRunRow,
  WorkflowVariantRow,
} from '../../../shared/types/workflowRows';
import type { WorkflowDefinition } from '../../../shared/types/workflows';
import { type CreatedRun, createRun, type RunCreationSettings, type RunOptions } from './runs/runCreation';
import * as store from './workflowStore';

export class WorkflowRegistry {
  constructor(
    private readonly db: DatabaseLike,
    private readonly logger: LoggerLike,
    /** Without settings, launches fall back on the environment and on fixed choices. */
    private readonly settings: RunCreationSettings = {},
    private readonly rotations: store.RotationStore = store.NO_ROTATIONS,
  ) {}

  getById(workflowId: string): Workflow | null {
    return store.selectWorkflow(this.db, workflowId);
  }

  /** The built-in workflows and the user's own that the project has. */
  listByProject(projectId: number, includeArchived = true): Workflow[] {
    return store.selectWorkflowsOfProject(this.db, projectId, includeArchived);
  }

  /** What the workflow runs at its level. */
  getEffectiveDefinition(workflowId: string): WorkflowDefinition | null {
    const workflow = this.getById(workflowId);
    return workflow && store.effectiveDefinitionOf(workflow);
  }

  /** The level whose variants a launch draws from; null for workflows without levels. */
  resolveEffectiveTuningLevel(workflowId: string, override?: TuningLevel | null): TuningLevel | null {
    const workflow = this.getById(workflowId);
    return workflow && store.effectiveTuningLevel(workflow, override);
  }

  /** A project's own copies of built-in workflows, from before every project shared one. */
  seed(projectId: number, builtIns: readonly store.BuiltInWorkflow[]): void {
    store.seedBuiltIns(this.db, builtIns, projectId);
  }

  /** Called before each listing; whatever users set stays. */
  ensureGlobalBuiltIns(builtIns: readonly store.BuiltInWorkflow[]): void {
    store.seedBuiltIns(this.db, builtIns);
  }

  /** Answers the id of the workflow on whose runs the project's chats hang. */
  ensureQuickWorkflow(projectId: number): string {
    return store.ensureQuickWorkflow(this.db, projectId);
  }

  createCustom(given: store.NewWorkflow): Workflow {
    return store.createCustomWorkflow(this.db, given);
  }

  /** The workflow then runs this definition, until it is reset or set to another level. */
  updateSpec(workflowId: string, definition: WorkflowDefinition): void {
    store.updateSpec(this.db, workflowId, definition);
  }

  resetSpec(workflowId: string): void {
    store.resetSpec(this.db, workflowId);
  }

  recordRevision(workflowId: string, specJson: string): void {
    store.recordRevision(this.db, workflowId, specJson);
  }

  setTuningLevel(workflowId: string, level: TuningLevel): void {
    store.setTuningLevel(this.db, workflowId, level);
  }

  setRuntimeMix(workflowId: string, mix: RuntimeMix): void {
    store.setRuntimeMix(this.db, workflowId, mix);
  }

  archiveWorkflow(workflowId: string): void {
    store.setWorkflowArchived(this.db, workflowId, true);
  }

  unarchiveWorkflow(workflowId: string): void {
    store.setWorkflowArchived(this.db, workflowId, false);
  }

  deleteWorkflow(workflowId: string): void {
    store.deleteWorkflow(this.db, workflowId);
  }

  getVariantById(variantId: string): WorkflowVariantRow | null {
    return store.selectVariant(this.db, variantId);
  }

  listVariants(workflowId: string, { includeArchived = false } = {}): WorkflowVariantRow[] {
    return store.selectVariants(this.db, workflowId, includeArchived);
  }

  createVariantFromCurrent(workflowId: string, label: string, level?: TuningLevel): WorkflowVariantRow {
    return store.createVariantFromCurrent(this.db, workflowId, label, level);
  }

  updateVariant(variantId: string, patch: store.VariantPatch): void {
    store.updateVariant(this.db, this.rotations, variantId, patch);
  }

  setVariantStatus(variantId: string, status: VariantStatus): void {
    store.setVariantStatus(this.db, this.rotations, variantId, status);
  }

  setVariantArchived(variantId: string, archived: boolean): void {
    store.setVariantArchived(this.db, this.rotations, variantId, archived);
  }

  deleteVariant(variantId: string): void {
    store.deleteVariant(this.db, this.rotations, variantId);
  }

  getBaselineRotation(workflowId: string): store.BaselineRotation | null {
    return store.selectBaselineRotation(this.db, workflowId);
  }

  setBaselineRotation(workflowId: string, patch: Partial<store.BaselineRotation>): void {
    store.setBaselineRotation(this.db, this.rotations, workflowId, patch);
  }

  getRunById(runId: string): WorkflowRunRow | null {
    return store.selectRun(this.db, runId);
  }

  /** Substrate and permission mode as asked for; what is neither is passed over. */
  createRun(
    workflowId: string,
    substrate: string | null | undefined,
    sessionId: string,
    requestedPermissionMode?: string | null,
    options?: RunOptions,
  ): CreatedRun {
    const { db, settings, rotations } = this;
    const created = createRun(
      { db, settings, rotations },
      workflowId,
      substrate,
      sessionId,
      requestedPermissionMode,
      options,
    );
    this.logger.info('[WorkflowRegistry] run created', { workflowId, sessionId, ...created });
    return created;
  }
}
