/** How values of another computer are put to the backlog's writer. */
import {
  BACKLOG_CATEGORIES,
  BACKLOG_PRIORITIES,
  type BacklogEntityType,
  IDEA_SCOPES,
  REMOTE_ACTOR,
  TASK_EXECUTORS,
  TaskChangeError,
} from '../../../../shared/types/backlog';
import type {
  CreateEntity,
  EntityFields,
  RemoteEnvelope,
  UpdateEntity,
} from '../../orchestrator/backlog/changes';
import { errorMessage } from '../../utils/errorMessage';
import { normalizeDependsOn, type SyncedField } from './projection';
import type { WaitReason } from './store';

type Values = Partial<Record<string, unknown>>;

const isText = (value: unknown) => typeof value === 'string';
const isTextOrNull = (value: unknown) => value === null || typeof value === 'string';
const isOneOf = (values: readonly unknown[]) => (value: unknown) => values.includes(value);

const IS_VALID: Record<SyncedField, (value: unknown) => boolean> = {
  title: isText,
  summary: isTextOrNull,
  body: isTextOrNull,
  repo: isTextOrNull,
  archived_at: isTextOrNull,
  approved_at: isTextOrNull,
  decomposed_at: isTextOrNull,
  parent_epic_id: isTextOrNull,
  originating_idea_id: isTextOrNull,
  created_at: isTextOrNull,
  priority: isOneOf(BACKLOG_PRIORITIES),
  category: isOneOf(BACKLOG_CATEGORIES),
  scope: isOneOf([null, ...IDEA_SCOPES]),
  executor: isOneOf(TASK_EXECUTORS),
  sort_order: (value) => value === null || Number.isFinite(value),
  stage: isText,
  depends_on: (value) => normalizeDependsOn(value) !== null,
};

/** False for what only newer programs write. It waits until this one has been updated. */
export function validValue(field: string, value: unknown): boolean {
  return IS_VALID[field as SyncedField]?.(value) ?? false;
}

/**
 * Fields that the writer takes in one change. It refuses a change as a whole, and a task that is being worked on may
 * get a new title but no new place.
 */
export const WRITTEN_TOGETHER: readonly (readonly SyncedField[])[] = [
  [
    ...(['title', 'summary', 'body', 'priority', 'category', 'repo', 'scope', 'executor'] as const),
    ...(['sort_order', 'approved_at', 'decomposed_at'] as const),
  ],
  ['parent_epic_id', 'originating_idea_id'],
  ['stage'],
  ['archived_at'],
];

/** Stages and dependencies have their own way. A field that is not given stays out of the change. */
export function changeOf(values: Values): Pick<
  UpdateEntity,
  'fields' | 'parentEpicId' | 'originatingIdeaId'
> & {
  remote: RemoteEnvelope;
} {
  const pick = (names: Record<string, string>) =>
    Object.fromEntries(
      Object.entries(names).flatMap(([field, name]) => (field in values ? [[name, values[field]]] : [])),
    );
  return {
    fields: pick(CONTENT) as EntityFields,
    ...pick({ parent_epic_id: 'parentEpicId', originating_idea_id: 'originatingIdeaId' }),
    remote: pick({ approved_at: 'approvedAt', decomposed_at: 'decomposedAt', archived_at: 'archivedAt' }),
  };
}

const CONTENT = {
  title: 'title',
  summary: 'summary',
  body: 'body',
  priority: 'priority',
  category: 'category',
  repo: 'repo',
  scope: 'scope',
  executor: 'executor',
  sort_order: 'sortOrder',
};

/** An entity keeps its id, ref and birthday on every computer. */
export function creationOf(
  { entityType, entityId, ref }: { entityType: BacklogEntityType; entityId: string; ref: string },
  values: Values,
  initialStageId: string | null,
): CreateEntity {
  const { remote, ...change } = changeOf(values);
  const createdAt =
    typeof values['created_at'] === 'string' ? values['created_at'] : new Date().toISOString();
  const identity = { id: entityId, ref, createdAt };
  return {
    ...change,
    ...{ actor: REMOTE_ACTOR, entityType, initialStageId },
    remote: { ...remote, ...identity },
  };
}

/** What a refusal of the writer means for a value: to wait, or null to try again at once. */
export function reasonFor(error: unknown): { reason: WaitReason; detail: string } | null {
  if (!(error instanceof TaskChangeError)) return { reason: 'error', detail: errorMessage(error) };
  const { code, message } = error;
  if (code === 'concurrency') return null;
  if (code === 'active_runs') return { reason: 'deferred', detail: message };
  if (code === 'forbidden_stage' || code === 'not_found') return { reason: 'unsupported', detail: message };
  return { reason: 'error', detail: `${code}: ${message}` };
}
