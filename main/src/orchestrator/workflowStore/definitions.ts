/*
 * Resolves what a workflow runs now, and writes the columns that decide it: its own definition,
 * its tuning level and its runtime mix. The writers look the row up through `requireWorkflow` and
 * throw a refusal ahead of their own update when the change does not fit. Saving or resetting a
 * definition also records its text as a revision in the same transaction, so the row and its
 * history move together. The level ties in with the definition: saving one selects 'custom', and
 * resetting leaves 'custom' again.
 */
import {
  isRuntimeMix,
  isTuningLevel,
  resolveEffectiveDefinition,
  serializeDefinition,
  type TuningLevel,
} from '../../../../shared/tuning';
import type { DatabaseLike } from '../../../../shared/types/seams';
import type { Workflow } from '../../../../shared/types/workflowRows';
import {
  hasCustomSpecSlot,
  isHalvoranWorkflowName,
  type WorkflowDefinition,
} from '../../../../shared/types/workflows';
import { statement } from '../../database/statement';
import { computeSpecHash } from '../specHash';
import { refusal, type WorkflowRefusalCode } from './refusal';
import { requireWorkflow } from './workflows';

/** What the workflow runs now, before its runtime mix decides whose agents do it. */
export function effectiveDefinitionOf(workflow: Workflow): WorkflowDefinition | null {
  return resolveEffectiveDefinition(workflow.name, workflow.spec_json, workflow.tuning_level);
}

/** The level whose variants a launch draws from; null for workflows without levels. */
export function effectiveTuningLevel(workflow: Workflow, override?: TuningLevel | null): TuningLevel | null {
  // An override of null or undefined falls back to the stored level. With 'standard' stored, an
  // override of 'custom' gives 'custom' and none gives 'standard'. A workflow of the user's own
  // gives null even when an override is passed.
  return isHalvoranWorkflowName(workflow.name) ? (override ?? workflow.tuning_level) : null;
}

const insertRevision = statement<[workflowId: string, hash: string, specJson: string]>(
  'INSERT OR IGNORE INTO workflow_revisions (workflow_id, spec_hash, spec_json) VALUES (?, ?, ?)',
);

/** Keeps the text for good. One that the workflow has had before adds nothing. */
export function recordRevision(db: DatabaseLike, workflowId: string, specJson: string): void {
  insertRevision(db).run(workflowId, computeSpecHash(specJson), specJson);
}

const fillSlot = statement<[specJson: string, id: string]>(
  `UPDATE workflows SET spec_json = ?, tuning_level = 'custom' WHERE id = ?`,
);

export function updateSpec(db: DatabaseLike, workflowId: string, definition: WorkflowDefinition): void {
  // Serialized once, so that the row and the revision hold the same string and the hash belongs to
  // what is stored.
  const specJson = serializeDefinition(definition);
  db.transaction(() => {
    // Throws for an unknown id, where the update would match no row and the revision would be
    // recorded regardless.
    requireWorkflow(db, workflowId, 'updateSpec');
    fillSlot(db).run(specJson, workflowId);
    recordRevision(db, workflowId, specJson);
  })();
}

/**
 * 'custom' has to go along with the definition, as it would point at an empty slot. A row at
 * 'custom' ends at 'standard'; one at another level keeps it.
 */
const emptySlot = statement<[id: string]>(`
  UPDATE workflows SET spec_json = '{}', tuning_level = iif(tuning_level = 'custom', 'standard', tuning_level)
  WHERE id = ?`);

export function resetSpec(db: DatabaseLike, workflowId: string): void {
  db.transaction(() => {
    if (!isHalvoranWorkflowName(requireWorkflow(db, workflowId, 'resetSpec').name)) {
      throw refusal('resetSpec', `cannot reset a custom workflow to default (${workflowId})`, 'not_built_in');
    }
    emptySlot(db).run(workflowId);
    // The same literal that `emptySlot` writes, so the history also shows the return to the
    // default.
    recordRevision(db, workflowId, '{}');
  })();
}

const writeLevel = statement<[level: string, id: string]>(
  'UPDATE workflows SET tuning_level = ? WHERE id = ?',
);

export function setTuningLevel(db: DatabaseLike, workflowId: string, level: unknown): void {
  const refuse = (reason: string, code?: WorkflowRefusalCode) => refusal('setTuningLevel', reason, code);
  // The level comes in unchecked, so it is tested before the row is read. Without a code, the
  // refusal counts as 'invalid_workflow'.
  if (!isTuningLevel(level)) throw refuse(`invalid tuning level '${level}' for workflow ${workflowId}`);
  const workflow = requireWorkflow(db, workflowId, 'setTuningLevel');
  if (!isHalvoranWorkflowName(workflow.name)) {
    throw refuse(`workflow ${workflowId} is not a built-in flow, so it has no tuning levels`, 'not_built_in');
  }
  // 'custom' runs the workflow's own definition, so one must be in the slot first. `updateSpec`
  // fills the slot and sets this level in one go.
  if (level === 'custom' && !hasCustomSpecSlot(workflow.spec_json)) {
    throw refuse(`workflow ${workflowId} has no definition of its own to run`);
  }
  writeLevel(db).run(level, workflowId);
}

const writeMix = statement<[mix: string, id: string]>('UPDATE workflows SET runtime_mix = ? WHERE id = ?');

export function setRuntimeMix(db: DatabaseLike, workflowId: string, mix: unknown): void {
  const refuse = (reason: string, code?: WorkflowRefusalCode) => refusal('setRuntimeMix', reason, code);
  if (!isRuntimeMix(mix)) throw refuse(`invalid runtime mix '${mix}' for workflow ${workflowId}`);
  if (!isHalvoranWorkflowName(requireWorkflow(db, workflowId, 'setRuntimeMix').name)) {
    throw refuse(
      `workflow ${workflowId} is not a built-in flow, so it has no runtime mix to route`,
      'not_built_in',
    );
  }
  writeMix(db).run(mix, workflowId);
}
