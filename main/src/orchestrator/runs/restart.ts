import type { DatabaseLike } from '../../../../shared/types/seams';
import type { WorkflowRunRow } from '../../../../shared/types/workflowRows';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import { statement } from '../../database/statement';
import type { LaunchOptions } from '../runLauncher';
import { resolveRunFrozenSpec } from '../specHash';
import { selectVariant } from '../workflowStore';
import { parseSeedIds } from './seedBlocks';

/** What makes a new run do the same again: the steps that the old one had, and what it was given to work on. */
export function restartOptions(db: DatabaseLike, run: WorkflowRunRow): LaunchOptions {
  const frozen = run.spec_hash ? resolveRunFrozenSpec(db, run.id) : null;
  const variant = run.variant_id ? selectVariant(db, run.variant_id) : null; // may be deleted by now
  return withoutAbsent<LaunchOptions>({
    baseline: variant ? undefined : true,
    requestedVariantId: variant?.id,
    ideaIds: parseSeedIds(run.seed_idea_ids, () => {}),
    seedPrompt: run.seed_prompt ?? undefined,
    frozenSpec: frozen
      ? { specJson: frozen.specJson, tuningLevel: run.tuning_level, runtimeMix: run.runtime_mix }
      : undefined,
  });
}

const tasksOf = statement<[batchId: string], { id: string }>(
  'SELECT task_id AS id FROM sprint_batch_tasks WHERE batch_id = ? ORDER BY id',
);

export function restartTaskIds(db: DatabaseLike, { batch_id }: WorkflowRunRow): string[] | undefined {
  return batch_id
    ? tasksOf(db)
        .all(batch_id)
        .map(({ id }) => id)
    : undefined;
}

/** An empty list stays one: somebody had chosen no findings. */
export function restartFindingIds({ seed_finding_ids }: WorkflowRunRow): string[] | undefined {
  const ids = parsedJson(seed_finding_ids);
  return Array.isArray(ids) ? ids.filter((id): id is string => typeof id === 'string') : undefined;
}
