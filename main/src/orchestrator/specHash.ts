/**
 * The definition that a run started with. Workflows are edited while runs of them are under way, and a variant or a
 * tuning level gives a run steps that stand on no workflow; so each run names its text by its hash, and
 * `workflow_revisions` keeps every text that ever ran.
 */
import { createHash } from 'node:crypto';
import type { DatabaseLike } from '../../../shared/types/seams';
import { resolveWorkflowDefinition, type WorkflowDefinition } from '../../../shared/types/workflows';
import { readIfThere } from '../database/olderSchema';
import { statement } from '../database/statement';

export interface FrozenSpec {
  workflowName: string;
  specJson: string;
}

/** Of the exact text: one blank more is another definition. No text counts as "{}", an empty one as itself. */
export function computeSpecHash(specJson: string | null | undefined): string {
  return createHash('sha256')
    .update(specJson ?? '{}', 'utf8')
    .digest('hex');
}

const liveSpec = statement<[runId: string], FrozenSpec>(`
  SELECT workflows.name AS workflowName, workflows.spec_json AS specJson
  FROM workflow_runs JOIN workflows ON workflows.id = workflow_runs.workflow_id
  WHERE workflow_runs.id = ?`);

const frozenText = statement<[runId: string], { specJson: string }>(`
  SELECT workflow_revisions.spec_json AS specJson
  FROM workflow_runs JOIN workflow_revisions
    ON workflow_revisions.workflow_id = workflow_runs.workflow_id
    AND workflow_revisions.spec_hash = workflow_runs.spec_hash
  WHERE workflow_runs.id = ?`);

/**
 * What the run executes, for `resolveWorkflowDefinition`; the workflow's present text for runs from before texts
 * were kept. Null when there is no such run.
 */
export function resolveRunFrozenSpec(db: DatabaseLike, runId: string): FrozenSpec | null {
  const live = readIfThere(() => liveSpec(db).get(runId));
  if (!live) return null;
  const frozen = readIfThere(() => frozenText(db).get(runId));
  return { ...live, ...frozen };
}

/** The steps of a run, as it started with them. Null when there is no such run, or nobody can read its text. */
export function readRunDefinition(db: DatabaseLike, runId: string): WorkflowDefinition | null {
  const spec = resolveRunFrozenSpec(db, runId);
  return spec && resolveWorkflowDefinition(spec.workflowName, spec.specJson);
}
