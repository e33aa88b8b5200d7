/** What was changed on two computers at once, as a person sees it, and what their decision does. */
import { type BacklogEntityType, USER_ACTOR } from '../../../../shared/types/backlog';
import type {
  ConflictAction,
  ConflictActionKind,
  ConflictSideView,
  ConflictView,
} from '../../../../shared/types/remoteSync';
import type { ConflictRecord, ConflictSide } from '../../../../shared/types/remoteSyncWire';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { isRecord } from '../../../../shared/utils/isRecord';
import { readIfThere } from '../../database/olderSchema';
import { statement } from '../../database/statement';
import type { UpdateEntity } from '../../orchestrator/backlog/changes';
import { findEntityById } from '../../orchestrator/backlog/entityTable';
import type { TaskChangeRouter } from '../../orchestrator/taskChangeRouter';
import { errorMessage } from '../../utils/errorMessage';
import { isSameValue } from './canonical';
import { parseHlc } from './hlc';
import { readEntityProjection, stageIdForKey } from './projection';
import { appendLog, type ConflictRow, getConflict, listConflictRows, setPendingResolution } from './store';
import { changeOf, validValue } from './writerChange';

/**
 * Only limits what the resolved view lists. Nothing in this module deletes older conflicts.
 */
export const RESOLVED_CONFLICT_DAYS = 30;
const DAY_MS = 86_400_000;

export interface ConflictDeps {
  db: DatabaseLike;
  router: TaskChangeRouter;
  deviceId: string;
  /** The name of another computer, if it is known. */
  deviceName: (deviceId: string) => string | null;
  now: () => number;
}

export type Resolved = { ok: true; projectId: number } | { ok: false; message: string };

/**
 * Open conflicts are listed however old they are. The time limit counts only for resolved ones: 30
 * days are 2,592,000,000 ms before `deps.now()`.
 */
export function listConflictViews(
  deps: ConflictDeps,
  projectId: number,
  view: 'open' | 'resolved',
): ConflictView[] {
  const resolvedSince = deps.now() - RESOLVED_CONFLICT_DAYS * DAY_MS;
  const rows = listConflictRows(
    deps.db,
    projectId,
    view === 'open' ? { open: true } : { open: false, resolvedSince },
  );
  return rows.map((row) => toView(deps, projectId, row));
}

/**
 * Joins the record, which keeps the values from when the conflict was filed, with the entity as it
 * stands now. If the entity is gone, `live` and `local` are empty, and the type must come from the
 * row or from `entityTypeOf`.
 */
function toView(deps: ConflictDeps, projectId: number, row: ConflictRow): ConflictView {
  const { db } = deps;
  const { record } = row;
  const { id, entityId, entityRef, entityTitle, kind, field, extra, createdAt, resolution } = record;
  const live = findEntityById(db, entityId);
  const local = live && readEntityProjection(db, projectId, live.type, entityId);
  // Only here is there a present value to compare. In every other case `currentNow` is null and
  // `changedSince` false, so a null does not prove that the field is empty.
  const isOfField = kind === 'field' && field !== null && local !== null;
  const currentNow = isOfField ? local.fields[field] : null;
  return {
    ...{ id, projectId, entityId, entityRef, kind, field, extra, createdAt, resolution },
    entityType: live?.type ?? row.entityType ?? entityTypeOf(db, record),
    entityTitle: typeof entityTitle === 'string' ? entityTitle : null,
    current: sideView(deps, record.current),
    other: sideView(deps, record.other),
    resolvedAt: row.resolvedAt ?? record.resolvedAt,
    pendingResolution: row.pendingResolution,
    changedSince: isOfField && !isSameValue(currentNow, record.current.value),
    currentNow,
    actions: actionsFor(db, record),
  };
}

/** Ids of computers stay here; people know them by name. */
function sideView(
  { deviceId, deviceName }: ConflictDeps,
  { value, device, hlc }: ConflictSide,
): ConflictSideView {
  // A side without a device, or with one whose name is not known, becomes "another computer". A
  // stamp that is missing or cannot be parsed gives no time.
  const isHere = device === deviceId;
  const name = isHere ? 'this computer' : ((device && deviceName(device)) ?? 'another computer');
  return { value, device: name, at: parseHlc(hlc ?? '')?.ms ?? null };
}

const eventType = statement<[entityId: string], { type: BacklogEntityType }>(
  'SELECT entity_type AS type FROM entity_events WHERE entity_id = ? LIMIT 1',
);

/**
 * The last resort when neither a live entity nor the row tells the type. An event of the entity
 * decides first. Without one, the fields of the edit that met a deletion are looked at: `{ scope:
 * 'large' }` gives an idea, `{ executor: null }` a task, because the key counts and not its value.
 * Fields that fit neither give null, and `recreate` then refuses.
 */
function entityTypeOf(db: DatabaseLike, { entityId, kind, other }: ConflictRecord): BacklogEntityType | null {
  const known = readIfThere(() => eventType(db).get(entityId));
  if (known) return known.type;
  if (kind !== 'delete_vs_edit' || !isRecord(other.value)) return null;
  const has = (...fields: string[]) => fields.some((field) => field in (other.value as object));
  if (has('executor', 'parent_epic_id', 'depends_on')) return 'task';
  return has('scope', 'decomposed_at') ? 'idea' : null;
}

/** The text that tells the service what was decided. */
const RESOLUTION: Record<ConflictActionKind, string> = {
  keep: 'keep_current',
  use_other: 'use_other',
  merge: 'merged',
  recreate: 'recreated',
  move: 'moved',
  delete_children: 'children_deleted',
  swap: 'swapped',
};

/**
 * Texts in which both versions can stand one below the other. Each must also be in `SETTABLE`,
 * which is checked first.
 */
const MERGEABLE = ['summary', 'body'];
/**
 * Each name needs a case in `fieldIntoChange`, or a person would be offered a choice that ends in
 * its default error. `depends_on` has none, so a field conflict about it can only be kept.
 */
const SETTABLE = [
  ...['title', 'summary', 'body', 'repo', 'priority', 'category', 'scope', 'executor', 'sort_order'],
  ...['stage', 'archived_at', 'parent_epic_id', 'originating_idea_id'],
];

/**
 * Serves both the view and `resolveConflict`, so a choice that has become impossible since it was
 * shown is refused. `carryOut` relies on this check where it asserts that `field` and the edges
 * are present.
 */
function actionsFor(db: DatabaseLike, record: ConflictRecord): ConflictActionKind[] {
  const { kind, field, entityId } = record;
  switch (kind) {
    case 'field': {
      if (!field || !SETTABLE.includes(field) || !findEntityById(db, entityId)) return ['keep'];
      return MERGEABLE.includes(field) ? ['keep', 'use_other', 'merge'] : ['keep', 'use_other'];
    }
    case 'delete_vs_edit':
      return ['keep', 'recreate'];
    case 'orphaned':
      return childrenIn(record).length > 0 ? ['keep', 'move', 'delete_children'] : ['keep'];
    case 'dependency_edge':
      return edgesIn(db, record) ? ['keep', 'swap'] : ['keep'];
    default:
      return ['keep']; // newer programs know more kinds
  }
}

interface Edge {
  taskId: string;
  dependsOnId: string;
}

/**
 * Gives both edges or nothing, since a swap removes one and adds the other. Each edge must be well
 * formed, and all tasks that they name must still exist as tasks.
 */
function edgesIn(db: DatabaseLike, { extra }: ConflictRecord): { removed: Edge; kept: Edge } | null {
  const toEdge = (value: unknown): Edge | null => {
    const { taskId, dependsOnId } = isRecord(value) ? value : {};
    if (typeof taskId !== 'string' || typeof dependsOnId !== 'string') return null;
    return [taskId, dependsOnId].every((id) => findEntityById(db, id, 'task'))
      ? { taskId, dependsOnId }
      : null;
  };
  const [removed, kept] = [toEdge(extra?.['removedEdge']), toEdge(extra?.['keptEdge'])];
  return removed && kept ? { removed, kept } : null;
}

/**
 * A damaged entry is passed over without losing the others: `[{ id: 'a' }, { id: 3 }, 'b']` gives
 * `['a']`.
 */
function childrenIn({ extra }: ConflictRecord): string[] {
  const children = extra?.['children'];
  if (!Array.isArray(children)) return [];
  return children.flatMap((child) =>
    isRecord(child) && typeof child['id'] === 'string' ? [child['id']] : [],
  );
}

/** The decision is carried out like any edit of a person. The next pass tells the service. */
export async function resolveConflict(
  deps: ConflictDeps,
  conflictId: string,
  action: ConflictAction,
): Promise<Resolved> {
  const { db } = deps;
  const row = getConflict(db, conflictId);
  if (!row || row.resolvedAt !== null) return { ok: false, message: 'That conflict is already resolved' };
  const { projectId, record } = row;
  // The decision was already carried out and only waits to be told. A second call succeeds without
  // doing the edits again, whatever action it brings.
  if (row.pendingResolution) return { ok: true, projectId };
  if (!actionsFor(db, record).includes(action.kind))
    return { ok: false, message: `“${action.kind}” does not apply to this conflict` };
  try {
    await carryOut(deps, projectId, row, action);
  } catch (error) {
    // The conflict stays open with no pending resolution, so the person can decide again. Edits
    // that were made before the error remain, which is why moving and deleting children skip those
    // that are gone.
    return { ok: false, message: errorMessage(error) };
  }
  const resolution = RESOLUTION[action.kind];
  // Comes after the edits, because a pending resolution stops any further attempt. Set earlier, it
  // would report a decision that a failed edit never carried out.
  setPendingResolution(db, conflictId, resolution);
  appendLog(db, projectId, `conflict ${record.entityRef ?? record.entityId} resolved: ${resolution}`);
  return { ok: true, projectId };
}

async function carryOut(
  deps: ConflictDeps,
  projectId: number,
  row: ConflictRow,
  action: ConflictAction,
): Promise<void> {
  const { db, router } = deps;
  const { record } = row;
  const { entityId } = record;
  const edit = (taskId: string, change: Partial<UpdateEntity>) =>
    router.applyChange(projectId, { actor: USER_ACTOR, taskId, ...change });
  switch (action.kind) {
    case 'keep':
      return;
    case 'use_other':
      await edit(entityId, fieldIntoChange(db, projectId, record.field!, record.other.value));
      return;
    case 'merge': {
      // Starts from the value of now and not from `record.current`, so text written since the
      // conflict was filed is kept. Empty texts and values that are no strings drop out: "A" and
      // "B" are joined by a line of dashes, while "A" and "" give just "A".
      const { currentNow } = toView(deps, projectId, row);
      const texts = [currentNow, record.other.value].filter((text) => typeof text === 'string' && text);
      await edit(entityId, fieldIntoChange(db, projectId, record.field!, texts.join('\n\n---\n\n')));
      return;
    }
    case 'recreate':
      return recreate(deps, projectId, toView(deps, projectId, row));
    case 'move':
      for (const child of childrenIn(record)) {
        if (findEntityById(db, child)) await edit(child, { parentEpicId: action.parentId });
      }
      return;
    case 'delete_children':
      for (const child of childrenIn(record)) {
        // Looked up anew before each deletion, as a child may have vanished while an earlier one
        // was being deleted.
        if (findEntityById(db, child))
          await router.applyDelete(projectId, { actor: USER_ACTOR, taskId: child });
      }
      return;
    case 'swap': {
      const { removed, kept } = edgesIn(db, record)!;
      const { taskId, dependsOnId: dependsOnTaskId } = kept;
      // The kept edge must go before the other is added, since both together could close a circle.
      // If A waits for B was kept and B waits for A removed, A is freed first and then B is made
      // to wait.
      await router.applyChange(projectId, { actor: USER_ACTOR, taskId, dependsOnTaskId, removed: true });
      await edit(removed.taskId, { dependsOn: [removed.dependsOnId] });
    }
  }
}

/**
 * Makes a new entity from the values of the other side. No old id is handed over, so a line at the
 * end of the body names what it was made from.
 */
async function recreate({ db, router }: ConflictDeps, projectId: number, view: ConflictView): Promise<void> {
  const { entityType, entityRef, entityId, other } = view;
  if (!entityType) throw new Error('Nothing tells any more what it was');
  const lost = Object.entries(isRecord(other.value) ? other.value : {});
  // A value that does not pass is left out, so that one bad field does not prevent the rest from
  // being restored.
  const values = Object.fromEntries(lost.filter(([field, value]) => validValue(field, value)));
  const { fields, parentEpicId, originatingIdeaId } = changeOf(values);
  // A parent or idea that no longer exists is dropped, and the entity is recreated without that
  // link.
  const isThere = (id: string | null | undefined) => (id && findEntityById(db, id) ? id : undefined);
  const origin = `Recreated from ${entityRef ?? entityId}`;
  await router.applyChange(projectId, {
    ...{ actor: USER_ACTOR, entityType, parentEpicId: isThere(parentEpicId) },
    originatingIdeaId: isThere(originatingIdeaId) ?? null,
    fields: { ...fields, body: fields?.body ? `${fields.body}\n\n${origin}` : origin },
  });
}

/** As a person sets the field. */
function fieldIntoChange(
  db: DatabaseLike,
  projectId: number,
  field: string,
  value: unknown,
): Partial<UpdateEntity> {
  // Anything but a string counts as null here. That clears a text or a link, but makes a title or
  // a stage fail.
  const text = typeof value === 'string' ? value : null;
  switch (field) {
    case 'title':
      if (!text?.trim()) throw new Error('A title cannot be empty');
      return { fields: { title: text } };
    case 'summary':
    case 'body':
    case 'repo':
      return { fields: { [field]: text } };
    case 'priority':
    case 'category':
    case 'scope':
    case 'executor':
      return { fields: { [field]: value } };
    case 'sort_order':
      return { fields: { sortOrder: typeof value === 'number' ? value : null } };
    case 'stage': {
      // A stage travels as a key and must be turned into the id that it has on this board. A
      // missing value is looked up as an empty key, which finds no stage and ends in the error.
      const stageId = stageIdForKey(db, projectId, text ?? '');
      if (!stageId) throw new Error('That stage does not exist on this board');
      return { stageId };
    }
    case 'archived_at':
      // Only whether there is a time is handed on, not the time itself.
      return { archived: value !== null };
    case 'parent_epic_id':
      return { parentEpicId: text };
    case 'originating_idea_id':
      return { originatingIdeaId: text };
    default:
      throw new Error(`“${field}” cannot be set from a conflict`);
  }
}
