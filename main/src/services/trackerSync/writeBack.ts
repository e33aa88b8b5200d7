/**
 * Turns changes of the backlog into writes that wait for their tracker. Nothing here talks to a tracker: a write that is
 * recorded survives a crash, and the outbox worker sends it. What no pass could ever send is not recorded, since a
 * waiting write holds up everything that comes in for its issue.
 */
import {
  type BacklogEntityType,
  type BacklogTaskItem,
  REMOTE_ACTOR,
  STAGE_POSITIONS,
  type TaskChangedEvent,
} from '../../../../shared/types/backlog';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { TRACKER_PROVIDERS } from '../../../../shared/types/trackerSync';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { statement } from '../../database/statement';
import { type EntityRow, findEntityById } from '../../orchestrator/backlog/entityTable';
import { errorMessage } from '../../utils/errorMessage';
import { parseBaseline, parseStamps, wasCompared } from './baseline';
import { guardedUpdatesUnavailable, PROVIDER_CAPABILITIES, removalWriteBackAction } from './capabilities';
import { mintClientKey } from './clientKeys';
import { agreesWithRemote, CONTENT_FIELDS, fieldMappingsOf, type LocalContent } from './fieldComparison';
import { splitBody } from './issueTexts';
import {
  isWriteBackGroup,
  resolveStageIds,
  stageIdToWriteBackGroup,
  type WriteBackGroup,
} from './stateMapping';
import {
  type ConnectionRow,
  effectiveStatusSyncMode,
  enqueueOutbox,
  findCreateRow,
  getConnection,
  getLinkByEntity,
  getLinkByExternal,
  hasOpenConflictForLink,
  type LinkRow,
  listConnections,
  listLinks,
  listUnresolvedOutbox,
  type OutboxKind,
  type OutboxRow,
  parkAsAmbiguous,
  resolveOutbox,
  reviveLink,
  STATE_WRITE_KINDS,
  supersedeQueuedStateWrites,
  supersedeQueuedWrites,
} from './store';

export interface WriteBackDeps {
  db: DatabaseLike;
  /** Why a connection waits for another computer, or null. */
  holdReason?: (connection: ConnectionRow) => string | null;
  logger?: LoggerLike;
}

export interface LinkedPair {
  link: LinkRow;
  connection: ConnectionRow;
}

export const ARCHIVE_ISSUE_PAYLOAD_JSON = '{}';
const ARCHIVE_SUPERSEDES: readonly OutboxKind[] = [...STATE_WRITE_KINDS, 'update_content', 'archive_issue'];

export interface WriteBackListener {
  handleTaskChanged(event: TaskChangedEvent): void;
  dispose(): void;
}

/** Hears of each stored change. Its failures stay here: the change itself has succeeded. */
export function createWriteBackListener(deps: WriteBackDeps): WriteBackListener {
  let isDisposed = false;
  return {
    handleTaskChanged(event) {
      if (isDisposed) return;
      try {
        route(deps, event);
      } catch (error) {
        const reason = { error: errorMessage(error) };
        deps.logger?.error('[trackerSync/writeBack] failed to route entity change', reason);
      }
    },
    dispose() {
      isDisposed = true;
    },
  };
}

function route(deps: WriteBackDeps, event: TaskChangedEvent): void {
  const { action, actor, task } = event;
  if (action === 'deleted' || !isShared(task)) return;
  if (task.archived_at === null) takeBackRemovals(deps.db, task.type, task.id);
  if (action === 'created') reviveLinks(deps.db, task.type, task.id);
  if (task.type === 'idea' && action === 'created') pushIdea(deps, actor, task);
  if (task.type === 'task') mirrorTask(deps, actor, task);
  for (const pair of resolveAllLinked(deps.db, task.type, task.id)) {
    if (task.archived_at === null) {
      writeStage(deps, pair, task.stage_id, action === 'stageMoved');
      if (task.type === 'task') closeParent(deps, pair, task);
      if (differs(pair, task)) enqueueContentWrite(deps, pair);
    } else if (actor !== pair.connection.provider) {
      archive(deps, pair);
    }
  }
}

/** Drafts of a plan and the copies of an experiment are nobody's business outside. */
function isShared(
  item: Pick<EntityRow, 'experiment_id'> & { type: BacklogEntityType; approved_at?: string | null },
) {
  return !item.experiment_id && (item.type === 'idea' || Boolean(item.approved_at));
}

/** The live links of an item whose connection runs. Each tracker has one issue of it at most. */
export function resolveAllLinked(
  db: DatabaseLike,
  entityType: BacklogEntityType,
  entityId: string,
): LinkedPair[] {
  return liveLinksForEntity(db, entityType, entityId).flatMap((link) => {
    const connection = getConnection(db, link.connection_id);
    return connection?.status === 'active' ? [{ link, connection }] : [];
  });
}

/** Also those of a connection that is paused. */
export function liveLinksForEntity(
  db: DatabaseLike,
  entityType: BacklogEntityType,
  entityId: string,
): LinkRow[] {
  return linksOf(db, entityType, entityId).filter(({ orphaned_at }) => orphaned_at === null);
}

function linksOf(db: DatabaseLike, entityType: BacklogEntityType, entityId: string): LinkRow[] {
  return TRACKER_PROVIDERS.flatMap((provider) => getLinkByEntity(db, entityType, entityId, provider) ?? []);
}

// ---- states

/** A move that was taken back takes the write that waited for it along. */
function writeStage(
  { db }: WriteBackDeps,
  { connection, link }: LinkedPair,
  stageId: string,
  hasMoved: boolean,
): void {
  const group = stageIdToWriteBackGroup(stageId, resolveStageIds(db, connection.project_id));
  const { pending, sent } = stateWrites(db, connection.id, link.external_id);
  const known = sent ? readDesiredGroup(sent.payload_json) : parseStamps(link.baseline_json).lastWrittenGroup;
  if (group !== null && group !== known) enqueueGroupWriteBack({ db }, connection, link, group, true);
  else if (hasMoved) for (const row of pending) settleTakenBack(db, row);
}

/** `sent` may have arrived already, so the issue is going to be in its state. */
function stateWrites(db: DatabaseLike, connectionId: string, externalId: string) {
  const rows = listUnresolvedOutbox(db, connectionId).filter(
    (row) => row.external_id === externalId && STATE_WRITE_KINDS.includes(row.kind),
  );
  const pending = rows.filter(({ state }) => state === 'pending');
  return { pending, sent: rows.findLast(({ state }) => state !== 'pending') };
}

function settleTakenBack(db: DatabaseLike, { id }: OutboxRow): void {
  resolveOutbox(db, id, 'done', { lastError: 'superseded: the change was taken back before it was sent' });
}

/** For the user's word in a conflict about the stage. */
export function enqueueStageWriteBack(
  deps: WriteBackDeps,
  connection: ConnectionRow,
  link: LinkRow,
  stageId: string | null,
): void {
  const stageIds = resolveStageIds(deps.db, connection.project_id);
  const group = stageId === null ? null : stageIdToWriteBackGroup(stageId, stageIds);
  if (group !== null) enqueueGroupWriteBack(deps, connection, link, group);
}

/** False when nothing was recorded, because it could not be sent or waits already. */
export function enqueueGroupWriteBack(
  { db }: WriteBackDeps,
  connection: ConnectionRow,
  link: Pick<LinkRow, 'entity_type' | 'entity_id' | 'external_id'>,
  group: WriteBackGroup,
  isUnasked = false,
  kind: 'update_state' | 'close_parent' = 'update_state',
): boolean {
  if (effectiveStatusSyncMode(connection) === 'off') return false;
  if (guardedUpdatesUnavailable(connection.provider)) return false;
  const { external_id, entity_type, entity_id } = link;
  const { pending, sent } = stateWrites(db, connection.id, external_id);
  const latest = pending.at(-1) ?? (isUnasked ? undefined : sent);
  if (latest && readDesiredGroup(latest.payload_json) === group) return false;
  const row = enqueueOutbox(db, {
    ...{ connection_id: connection.id, kind, external_id, entity_type, entity_id },
    payload_json: JSON.stringify({ desiredGroup: group }),
  });
  supersedeQueuedStateWrites(db, connection.id, external_id, row.id);
  return true;
}

export function readDesiredGroup(payloadJson: string): WriteBackGroup | null {
  const { desiredGroup } = parseJsonObject(payloadJson);
  return isWriteBackGroup(desiredGroup) ? desiredGroup : null;
}

/** Once the last task of an idea is finished, the idea's issue is closed as well. */
function closeParent(deps: WriteBackDeps, { connection, link }: LinkedPair, task: BacklogTaskItem): void {
  const { db } = deps;
  const closesItself = PROVIDER_CAPABILITIES[connection.provider].nativeParentAutoClose;
  const isFinished = task.stage_position >= STAGE_POSITIONS.done;
  if (!isFinished || !connection.mirror_subissues || closesItself || !link.external_parent_id) return;
  const parent = getLinkByExternal(db, connection.id, link.external_parent_id);
  if (!parent || parent.orphaned_at !== null || parent.entity_type !== 'idea') return;
  const tasks = tasksOfIdea(db).all({ ideaId: parent.entity_id });
  if (tasks.some(({ position }) => position < STAGE_POSITIONS.done)) return;
  const group = tasks.some(({ position }) => position === STAGE_POSITIONS.done) ? 'completed' : 'cancelled';
  if (parseStamps(parent.baseline_json).lastWrittenGroup === group) return;
  enqueueGroupWriteBack(deps, connection, parent, group, false, 'close_parent');
}

const tasksOfIdea = statement<[{ ideaId: string }], { id: string; position: number }>(`
  SELECT task.id, stage.position FROM tasks task JOIN board_stages stage ON stage.id = task.stage_id
  WHERE task.archived_at IS NULL AND task.approved_at IS NOT NULL AND task.experiment_id IS NULL
    AND (task.originating_idea_id = @ideaId
      OR task.parent_epic_id IN (SELECT id FROM epics WHERE originating_idea_id = @ideaId))
  ORDER BY task.created_at, task.id`);

// ---- new issues

function pushIdea(deps: WriteBackDeps, actor: string, idea: BacklogTaskItem): void {
  if (splitBody(idea.body).origin) return; // it came from a tracker
  const linked = liveLinksForEntity(deps.db, 'idea', idea.id).map(({ provider }) => provider);
  for (const connection of listConnections(deps.db, idea.project_id)) {
    if (!connection.push_target || linked.includes(connection.provider)) continue;
    // Another computer that runs the tracker files its own ideas.
    const isOwn = actor !== REMOTE_ACTOR && !deps.holdReason?.(connection);
    if (connection.status === 'active' || isOwn)
      file(deps, connection, actor, 'idea', idea.id, 'create_issue', {});
  }
}

function mirrorTask(
  deps: WriteBackDeps,
  actor: string,
  task: Pick<EntityRow, 'id' | 'title' | 'body' | 'priority' | 'category' | 'archived_at'> & {
    parent_epic_id?: string | null;
    originating_idea_id?: string | null;
  },
): void {
  const { db } = deps;
  if (task.archived_at !== null || splitBody(task.body).origin) return;
  const epic = task.parent_epic_id ? findEntityById(db, task.parent_epic_id, 'epic')?.row : undefined;
  const ideaId = epic?.originating_idea_id ?? task.originating_idea_id;
  if (!ideaId) return;
  for (const { connection, link } of resolveAllLinked(db, 'idea', ideaId)) {
    if (!connection.mirror_subissues || getLinkByEntity(db, 'task', task.id, connection.provider)) continue;
    if (findCreateRow(db, connection.id, task.id)) continue;
    const { title, body: description, priority, category } = task;
    const draft = { parentExternalId: link.external_id, title, description, priority, category };
    file(deps, connection, actor, 'task', task.id, 'create_sub_issue', draft);
  }
}

function file(
  { db }: WriteBackDeps,
  connection: ConnectionRow,
  actor: string,
  entityType: 'idea' | 'task',
  entityId: string,
  kind: 'create_issue' | 'create_sub_issue',
  payload: object,
): void {
  const row = enqueueOutbox(db, {
    ...{ connection_id: connection.id, kind, entity_type: entityType, entity_id: entityId },
    client_key: mintClientKey(db, connection, entityId),
    payload_json: JSON.stringify(payload),
  });
  // The computer that it was made on may have filed it, so its key is looked up before anything is sent.
  if (actor === REMOTE_ACTOR) parkAsAmbiguous(db, row.id, 'made on another computer');
}

// ---- texts

/** Whether the tracker lacks something that it takes. */
function differs({ connection, link }: LinkedPair, item: LocalContent): boolean {
  if (connection.content_sync_mode === 'off' || link.entity_type === 'epic') return false;
  const baseline = parseBaseline(link.baseline_json);
  if (!baseline || !wasCompared(baseline)) return false;
  const { contentWrite } = PROVIDER_CAPABILITIES[connection.provider];
  const mappings = fieldMappingsOf(connection, null);
  return CONTENT_FIELDS.some(
    (field) => contentWrite[field] && !agreesWithRemote(field, item, baseline, mappings),
  );
}

/** A row that has not been sent takes the text as it is then. One on its way has taken an older one. */
export function enqueueContentWrite({ db }: WriteBackDeps, { connection, link }: LinkedPair): boolean {
  if (guardedUpdatesUnavailable(connection.provider)) return false;
  const { entity_type, entity_id, external_id } = link;
  const waits = listUnresolvedOutbox(db, connection.id).some(
    (row) => row.external_id === external_id && row.kind === 'update_content' && row.state === 'pending',
  );
  if (waits) return false;
  const about = { connection_id: connection.id, entity_type, entity_id, external_id };
  const row = enqueueOutbox(db, { ...about, kind: 'update_content', payload_json: '{}' });
  const reason = 'superseded by a later text of the same issue';
  supersedeQueuedWrites(db, connection.id, external_id, row.id, ['update_content'], reason);
  return true;
}

/** For the user's word in a conflict about a text. */
export function enqueueContentWriteBack(deps: WriteBackDeps, connection: ConnectionRow, link: LinkRow): void {
  if (connection.content_sync_mode === 'off' || link.entity_type === 'epic') return;
  enqueueContentWrite(deps, { connection, link });
}

/** For what was edited while the connection took no texts. */
export function backfillContentWrites(deps: WriteBackDeps, connection: ConnectionRow): void {
  for (const link of listLinks(deps.db, connection.id, { activeOnly: true })) {
    const local = findEntityById(deps.db, link.entity_id, link.entity_type)?.row;
    if (local && local.archived_at === null && differs({ connection, link }, local)) {
      enqueueContentWrite(deps, { connection, link });
    }
  }
}

// ---- what happened while nobody could write

/** After an item has got its issue: everything in which the two differ, and the tasks that hang on it. */
export function writeWhatDiffers(deps: WriteBackDeps, connection: ConnectionRow, link: LinkRow): void {
  const { db } = deps;
  const local = findEntityById(db, link.entity_id, link.entity_type)?.row;
  if (!local || local.archived_at !== null) return;
  writeStage(deps, { connection, link }, local.stage_id, false);
  if (differs({ connection, link }, local)) enqueueContentWrite(deps, { connection, link });
  if (link.entity_type === 'idea') mirrorTasksOf(deps, link.entity_id);
}

function mirrorTasksOf(deps: WriteBackDeps, ideaId: string): void {
  for (const { id } of tasksOfIdea(deps.db).all({ ideaId })) {
    const task = findEntityById(deps.db, id, 'task')?.row;
    if (task) mirrorTask(deps, 'orchestrator', task);
  }
}

const lastMove = statement<[type: string, id: string], { at: string }>(`
  SELECT created_at AS at FROM entity_events
  WHERE entity_type = ? AND entity_id = ? AND changes_json LIKE '%"stage_id"%' ORDER BY seq DESC LIMIT 1`);

/** For a connection that runs again. Not after a pause in which another computer ran it. */
export function queueMissedWrites(deps: WriteBackDeps, connection: ConnectionRow): void {
  const { db } = deps;
  for (const link of listLinks(db, connection.id, { activeOnly: true })) {
    const local = findEntityById(db, link.entity_id, link.entity_type)?.row;
    if (!local || local.archived_at !== null || hasOpenConflictForLink(db, link.id)) continue;
    const movedAt = lastMove(db).get(link.entity_type, link.entity_id)?.at;
    if (movedAt && isLater(movedAt, link.updated_at))
      writeStage(deps, { connection, link }, local.stage_id, false);
    if (differs({ connection, link }, local)) enqueueContentWrite(deps, { connection, link });
    if (link.entity_type === 'idea') mirrorTasksOf(deps, link.entity_id);
  }
}

/** The two tables write the same time in different forms. */
function isLater(one: string, other: string): boolean {
  const comparable = (time: string) => time.slice(0, 19).replace('T', ' ');
  return comparable(one) > comparable(other);
}

// ---- removal

function archive(deps: WriteBackDeps, pair: LinkedPair): void {
  const { provider, archive_sync_mode } = pair.connection;
  const isPossible = archive_sync_mode !== 'off' && PROVIDER_CAPABILITIES[provider].archive !== 'none';
  const isDone = parseStamps(pair.link.baseline_json).archivedWrittenAt !== undefined;
  if (isPossible && !isDone) enqueueArchiveWrite(deps, pair);
}

/** Answers whether a row was recorded. */
export function enqueueArchiveWrite({ db }: WriteBackDeps, { connection, link }: LinkedPair): boolean {
  if (guardedUpdatesUnavailable(connection.provider)) return false;
  const { entity_type, entity_id, external_id } = link;
  const waits = listUnresolvedOutbox(db, connection.id).some(
    (row) => row.external_id === external_id && row.kind === 'archive_issue',
  );
  if (waits) return false;
  const about = { connection_id: connection.id, entity_type, entity_id, external_id };
  const row = enqueueOutbox(db, {
    ...about,
    kind: 'archive_issue',
    payload_json: ARCHIVE_ISSUE_PAYLOAD_JSON,
  });
  const reason = 'superseded by a remote archive of the same issue';
  supersedeQueuedWrites(db, connection.id, external_id, row.id, ARCHIVE_SUPERSEDES, reason);
  return true;
}

/** When the user wants the issue gone along with its item. False when the tracker cannot be told. */
export function enqueueRemovalWriteBack(
  deps: WriteBackDeps,
  connection: ConnectionRow,
  link: LinkRow,
): boolean {
  return removalWriteBackAction(connection.provider, connection.archive_sync_mode) === 'archive'
    ? enqueueArchiveWrite(deps, { connection, link })
    : enqueueGroupWriteBack(deps, connection, link, 'cancelled');
}

/** An item that was deleted here and comes back from another computer has its issue already. */
function reviveLinks(db: DatabaseLike, entityType: BacklogEntityType, entityId: string): void {
  for (const { id, connection_id, orphaned_at } of linksOf(db, entityType, entityId)) {
    const isConnected = getConnection(db, connection_id)?.status !== 'disconnected';
    if (orphaned_at !== null && isConnected) reviveLink(db, id);
  }
}

/** An item that comes back from the archive before its tracker has heard of that keeps its issue. */
function takeBackRemovals(db: DatabaseLike, entityType: BacklogEntityType, entityId: string): void {
  for (const link of linksOf(db, entityType, entityId)) {
    const isOrphaned = link.orphaned_at !== null;
    const waiting = listUnresolvedOutbox(db, link.connection_id).filter(
      (row) =>
        row.external_id === link.external_id &&
        row.state === 'pending' &&
        (row.kind === 'archive_issue' || (isOrphaned && readDesiredGroup(row.payload_json) === 'cancelled')),
    );
    for (const row of waiting) settleTakenBack(db, row);
    if (isOrphaned && waiting.length > 0) reviveLink(db, link.id);
  }
}

/** A damaged text reads as an empty record; the next pass writes it anew. */
export function parseJsonObject(raw: string | null): Record<string, unknown> {
  const value = parsedJson(raw);
  return isRecord(value) ? value : {};
}
