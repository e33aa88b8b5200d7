import {
  type BacklogEntityType,
  REMOTE_ACTOR,
  TASK_EXECUTORS,
  TaskChangeError,
} from '../../../../shared/types/backlog';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import type { CreateEntity, EntityFields } from './changes';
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

/** Another computer of the user's may have stored one long ago, and has to be followed. */
export function refuseBlankTitle(title: string | undefined, actor: string): void {
  if (title?.trim() === '' && actor !== REMOTE_ACTOR)
    throw new TaskChangeError('empty_title', 'nothing stands on the board without a title');
}

/** What only tasks have. Whoever says it of something else would believe that it was kept. */
export function refuseOfOthers(
  type: BacklogEntityType,
  { dependsOn = [], files = [] }: Pick<CreateEntity, 'dependsOn' | 'files'>,
): void {
  if (type === 'task') return;
  if (dependsOn.length > 0)
    throw new TaskChangeError('invalid_dependency', `only a task can wait for others, not an ${type}`);
  if (files.length > 0) throw new TaskChangeError('invalid_file', `only a task has files, not an ${type}`);
}

function refuseExecutor(type: BacklogEntityType, executor: string): void {
  if (type !== 'task')
    throw new TaskChangeError('invalid_executor', `only type='task' has an executor (got '${type}')`);
  if (!TASK_EXECUTORS.some((known) => known === executor))
    throw new TaskChangeError('invalid_executor', `"${executor}" cannot perform a task`);
}
