import { type BacklogEntityType, TASK_EXECUTORS, TaskChangeError } from '../../../../shared/types/backlog';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import type { EntityFields } from './changes';
import { type EntityRow, hasEntityColumn } from './entityTable';

/** The given fields as columns, without those that the type has no room for. */
export function contentColumns(type: BacklogEntityType, given: EntityFields): Partial<EntityRow> {
  const { title, summary, body, priority, category, repo, scope, executor } = given;
  if (executor !== undefined) refuseExecutor(type, executor);
  const columns: Partial<EntityRow> = {
    title,
    summary,
    body,
    priority: priority ?? undefined,
    category: category ?? undefined,
    repo,
    scope,
    executor,
    attachments: given.attachments?.length ? JSON.stringify(given.attachments) : given.attachments && null,
    sort_order: given.sortOrder,
    entry_stage_id: given.entryStageId,
  };
  const known = Object.entries(columns).filter(([column]) =>
    hasEntityColumn(type, column as keyof EntityRow),
  );
  return withoutAbsent(Object.fromEntries(known));
}

function refuseExecutor(type: BacklogEntityType, executor: string): void {
  if (type !== 'task')
    throw new TaskChangeError('invalid_executor', `only type='task' has an executor (got '${type}')`);
  if (!TASK_EXECUTORS.some((known) => known === executor))
    throw new TaskChangeError('invalid_executor', `"${executor}" cannot perform a task`);
}
