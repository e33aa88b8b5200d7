/*
 * Stores the variants of a workflow: copies of its definition that carry their own label, weight,
 * status and agent settings. A variant is created from what the workflow runs at some level, and
 * that level is kept on the row to say which experiments it concerns. Updates, status changes and
 * archiving all pass through `changeVariant`, which writes the row and reconciles the experiments
 * of that level in one transaction; deletion does the same by itself. Lookups and checks come
 * ahead of these writes, so a refused call changes nothing.
 */
import { randomBytes } from 'node:crypto';
import {
  isTuningLevel,
  resolveEffectiveDefinition,
  serializeDefinition,
  type TuningLevel,
} from '../../../../shared/tuning';
import type { DatabaseLike } from '../../../../shared/types/seams';
import type { VariantStatus, WorkflowVariantRow } from '../../../../shared/types/workflowRows';
import { isHalvoranWorkflowName, QUICK_WORKFLOW_NAME } from '../../../../shared/types/workflows';
import { givenColumns } from '../../database/givenColumns';
import { statement } from '../../database/statement';
import { refusal } from './refusal';
import type { RotationStore } from './rotationStore';
import { requireWorkflow } from './workflows';

const byId = statement<[id: string], WorkflowVariantRow>('SELECT * FROM workflow_variants WHERE id = ?');

/**
 * The id breaks ties between equal creation times, so the order stays the same from call to call.
 */
const ofWorkflow = statement<[workflowId: string], WorkflowVariantRow>(
  'SELECT * FROM workflow_variants WHERE workflow_id = ? ORDER BY created_at DESC, id DESC',
);

export function selectVariant(db: DatabaseLike, variantId: string): WorkflowVariantRow | null {
  return byId(db).get(variantId) ?? null;
}

/** Newest first. */
export function selectVariants(
  db: DatabaseLike,
  workflowId: string,
  includeArchived: boolean,
): WorkflowVariantRow[] {
  const variants = ofWorkflow(db).all(workflowId);
  return includeArchived ? variants : variants.filter((variant) => variant.archived_at === null);
}

/**
 * RETURNING hands back the row as stored, with the columns that are not listed here filled by the
 * table's defaults.
 */
const insert = statement<(string | null)[], WorkflowVariantRow>(`
  INSERT INTO workflow_variants (id, workflow_id, label, spec_json, tuning_level) VALUES (?, ?, ?, ?, ?)
  RETURNING *`);

/** A draft with what the workflow runs at the level, or at its own one. */
export function createVariantFromCurrent(
  db: DatabaseLike,
  workflowId: string,
  label: string,
  level?: TuningLevel,
): WorkflowVariantRow {
  const refuse = (reason: string) => refusal('createVariantFromCurrent', reason);
  const workflow = requireWorkflow(db, workflowId, 'createVariantFromCurrent');
  if (workflow.name === QUICK_WORKFLOW_NAME) throw refuse('quick sessions have no steps to vary');
  const hasLevels = isHalvoranWorkflowName(workflow.name);
  // Refused instead of ignored, since the caller would otherwise get a variant of something other
  // than the level asked for.
  if (level !== undefined && !hasLevels) throw refuse(`workflow ${workflowId} has no tuning levels`);
  if (level !== undefined && !isTuningLevel(level)) throw refuse(`invalid tuning level '${level}'`);
  checkLabel(db, 'createVariantFromCurrent', workflowId, label);

  // A workflow without levels still has a stored one, 'custom' when it was made by
  // `createCustomWorkflow`. It serves to resolve the definition here but does not reach the
  // variant.
  const effectiveLevel = level ?? workflow.tuning_level;
  const definition = resolveEffectiveDefinition(workflow.name, workflow.spec_json, effectiveLevel);
  if (!definition) throw refuse(`workflow ${workflowId} holds no definition that could be copied`);
  const id = `wfv_${randomBytes(8).toString('hex')}`;
  // Null puts the variant in the one pool of a workflow without levels, matching what
  // `effectiveTuningLevel` gives for its launches. For a built-in workflow at 'standard', a call
  // with 'custom' files the variant under 'custom' and leaves the workflow where it is.
  const poolLevel = hasLevels ? effectiveLevel : null;
  const created = insert(db).get(id, workflowId, label, serializeDefinition(definition), poolLevel);
  if (!created) throw refuse(`"${label}" was not stored`);
  return created;
}

/** An absent field stays as it is; null clears. */
export interface VariantPatch {
  specJson?: string;
  agentOverridesJson?: string | null;
  model?: string | null;
  executionModel?: WorkflowVariantRow['execution_model'];
  agentProvider?: WorkflowVariantRow['agent_provider'];
  agentRuntime?: WorkflowVariantRow['agent_runtime'];
  weight?: number;
  label?: string;
}

/**
 * Column names end up in the text of the update, so they come from this fixed list. The
 * `satisfies` clause makes a name that is not on the row type fail to compile.
 */
const PATCHED_COLUMNS = [
  'spec_json',
  'agent_overrides_json',
  'model',
  'execution_model',
  'agent_provider',
  'agent_runtime',
  'weight',
  'label',
] as const satisfies readonly (keyof WorkflowVariantRow)[];

export function updateVariant(
  db: DatabaseLike,
  rotations: RotationStore,
  variantId: string,
  patch: VariantPatch,
): void {
  const variant = requireVariant(db, variantId, 'updateVariant');
  if (patch.weight !== undefined) checkWeight('updateVariant', patch.weight);
  // A label sent back unchanged skips the check, because `checkLabel` looks at all variants of the
  // workflow, this one included, and would refuse it as a duplicate of itself.
  if (patch.label !== undefined && patch.label !== variant.label) {
    checkLabel(db, 'updateVariant', variant.workflow_id, patch.label);
  }
  const { assignments, values } = givenColumns(PATCHED_COLUMNS, {
    spec_json: patch.specJson,
    agent_overrides_json: patch.agentOverridesJson,
    model: patch.model,
    execution_model: patch.executionModel,
    agent_provider: patch.agentProvider,
    agent_runtime: patch.agentRuntime,
    weight: patch.weight,
    label: patch.label,
  });
  // `TOUCHED` has no placeholder, so it can follow the assignments without shifting the values. It
  // also keeps the SET clause from being empty when the patch holds nothing.
  changeVariant(db, rotations, variant, [...assignments, TOUCHED], values);
}

export function setVariantStatus(
  db: DatabaseLike,
  rotations: RotationStore,
  variantId: string,
  status: VariantStatus,
): void {
  const variant = requireVariant(db, variantId, 'setVariantStatus');
  changeVariant(db, rotations, variant, ['status = ?', TOUCHED], [status]);
}

/** Keeps the status, so an active variant is drawn again once it is back. */
export function setVariantArchived(
  db: DatabaseLike,
  rotations: RotationStore,
  variantId: string,
  archived: boolean,
): void {
  // The operation name only shapes the message of the refusal, so that it names what the caller
  // asked for.
  const variant = requireVariant(db, variantId, archived ? 'archiveVariant' : 'unarchiveVariant');
  // Both forms are complete SQL without a placeholder, hence the empty list of values below.
  const stamp = archived ? "archived_at = datetime('now')" : 'archived_at = NULL';
  changeVariant(db, rotations, variant, [stamp, TOUCHED], []);
}

const runsOf = statement<[id: string], { count: number }>(
  'SELECT COUNT(*) AS count FROM workflow_runs WHERE variant_id = ?',
);
const remove = statement<[id: string]>('DELETE FROM workflow_variants WHERE id = ?');

/** Its runs would lose what they are compared by. */
export function deleteVariant(db: DatabaseLike, rotations: RotationStore, variantId: string): void {
  const variant = requireVariant(db, variantId, 'deleteVariant');
  // Archived or not makes no difference here: a single run is enough to keep the variant.
  const count = runsOf(db).get(variantId)?.count ?? 0;
  if (count > 0) {
    const history = `variant ${variantId} has run history (${count} run(s)); retire it instead of deleting`;
    throw refusal('deleteVariant', history, 'has_runs');
  }
  db.transaction(() => {
    remove(db).run(variantId);
    // Workflow and level come from the row read at the start, as the variant can no longer be
    // looked up after the delete.
    rotations.reconcileRotationExperiment(db, variant.workflow_id, variant.tuning_level);
  })();
}

/** Of a variant, or of the workflow among its variants. */
export function checkWeight(operation: string, weight: number): void {
  // `isInteger` also turns away NaN, Infinity and fractions such as 1.5. Zero passes.
  if (!Number.isInteger(weight) || weight < 0) {
    throw refusal(operation, 'weight must be a non-negative integer');
  }
}

const TOUCHED = "updated_at = datetime('now')";

/** Any change may move the variant into the draw or out of it, so the experiments of its level hear of each. */
function changeVariant(
  db: DatabaseLike,
  rotations: RotationStore,
  variant: WorkflowVariantRow,
  assignments: string[],
  values: unknown[],
): void {
  // The assignments become SQL text, so callers build them from fixed strings and pass anything
  // variable in `values`, in the order of the placeholders. The id is bound last, for the WHERE
  // clause: a status change gives `SET status = ?, updated_at = datetime('now') WHERE id = ?` with
  // the status and then the id.
  const update = db.prepare(`UPDATE workflow_variants SET ${assignments.join(', ')} WHERE id = ?`);
  // If the experiments cannot be reconciled, the error also undoes the change to the variant.
  db.transaction(() => {
    update.run(...values, variant.id);
    rotations.reconcileRotationExperiment(db, variant.workflow_id, variant.tuning_level);
  })();
}

function requireVariant(db: DatabaseLike, variantId: string, operation: string): WorkflowVariantRow {
  const variant = selectVariant(db, variantId);
  if (!variant) throw refusal(operation, `variant ${variantId} not found`, 'not_found');
  return variant;
}

/**
 * Archived variants count as well, so bringing one back cannot produce two with the same label.
 * The comparison is exact: 'Fast' and 'fast' may stand side by side, while a label of nothing but
 * spaces is refused.
 */
function checkLabel(db: DatabaseLike, operation: string, workflowId: string, label: string): void {
  if (!label.trim()) throw refusal(operation, 'a variant needs a label');
  if (selectVariants(db, workflowId, true).some((variant) => variant.label === label)) {
    throw refusal(operation, `a variant called '${label}' already exists`, 'already_exists');
  }
}
