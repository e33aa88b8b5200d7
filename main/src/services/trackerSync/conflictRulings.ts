/** What the user decides about differences that wait. */
import type { DatabaseLike } from '../../../../shared/types/seams';
import type {
  ConflictChoice,
  ConflictField,
  ConflictSummary,
  TrackerChange,
} from '../../../../shared/types/trackerSync';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import type { EntityContent } from '../../orchestrator/backlog/changes';
import { findEntityById } from '../../orchestrator/backlog/entityTable';
import { composeBaselineJson } from './baseline';
import { isCategory } from './categoryMapping';
import { readConflictRemoteState } from './conflicts';
import { joinBody, splitBody } from './issueTexts';
import { change } from './linkedIssue';
import { isPriority } from './priorityMapping';
import {
  type ConflictRow,
  type ConnectionRow,
  effectiveStatusSyncMode,
  getConflict,
  getConnection,
  getLinkById,
  type LinkRow,
  listLinks,
  listOpenConflicts,
  markOrphaned,
  resolveConflict,
  updateBaseline,
} from './store';
import type { SyncContext } from './syncContext';

/**
 * A ruling on a field stamps the tracker's value into the link's baseline, then either changes the
 * item here or hands the link to one of these callbacks, and the conflict is closed last. The
 * callbacks only queue, so a ruling in favour of our value does not wait for the tracker.
 */
export interface RulingDeps extends Pick<SyncContext, 'db' | 'router'> {
  /** Queue what brings the tracker to our value. */
  enqueueStageWriteBack: (connection: ConnectionRow, link: LinkRow, stageId: string | null) => void;
  /**
   * It is given no field, so what has to be sent must be worked out from the connection and the
   * link. That is why it gets the link as stamped.
   */
  enqueueContentWriteBack: (connection: ConnectionRow, link: LinkRow) => void;
}

/** The open ones, oldest first. */
export function listConflictSummaries(db: DatabaseLike, connectionId: string): ConflictSummary[] {
  // Read once and keyed by id, so that the list does not need a query for each conflict. A
  // conflict without a link, or whose item cannot be found, is still listed, with null for its ref
  // and title.
  const links = new Map(listLinks(db, connectionId).map((link) => [link.id, link]));
  return listOpenConflicts(db, connectionId).map((conflict) => {
    const link = links.get(conflict.link_id ?? -1);
    const entity = link && findEntityById(db, link.entity_id, link.entity_type)?.row;
    return {
      id: conflict.id,
      connectionId,
      kind: conflict.kind,
      field: conflict.field,
      localValue: conflict.local_value,
      remoteValue: conflict.remote_value,
      createdAt: conflict.created_at,
      entityRef: entity?.ref ?? null,
      entityTitle: entity?.title ?? null,
    };
  });
}

/** Answers what to announce; null when there was nothing left to decide. */
export async function resolveConflictChoice(
  deps: RulingDeps,
  conflictId: number,
  choice: ConflictChoice,
): Promise<TrackerChange | null> {
  const { db } = deps;
  const conflict = getConflict(db, conflictId);
  const connection = conflict && getConnection(db, conflict.connection_id);
  // An unknown conflict, one without its connection and one already decided all end here, so a
  // second answer to the same question changes nothing.
  if (!connection || conflict.state !== 'open') return null;
  const link = conflict.link_id === null ? null : getLinkById(db, conflict.link_id);
  if (link && conflict.kind === 'remote_deleted') {
    if (choice === 'remote') await change({ ...deps, connection }, link, { archived: true });
    // Reached whether the item was archived or kept. If archiving throws, the link stays as it was
    // and the conflict stays open.
    markOrphaned(db, link.id); // no issue is left to keep the item equal with
  } else if (link && choice === 'remote') {
    await applyRemoteFieldValue(deps, connection, conflict, link);
  } else if (link) {
    acceptLocalFieldValue(deps, connection, conflict, link);
  }
  // Comes last, so that a change that failed leaves the question open. A conflict whose link is
  // gone is closed too, without effect on either side.
  resolveConflict(db, conflictId, choice === 'remote' ? 'manual-remote' : 'manual-local');
  return { projectId: connection.project_id, connectionId: connection.id, kind: 'conflicts' };
}

/** The note comes before the change, which would otherwise go back to the tracker. */
async function applyRemoteFieldValue(
  deps: RulingDeps,
  connection: ConnectionRow,
  conflict: ConflictRow,
  link: LinkRow,
): Promise<void> {
  stampRemoteValue(deps.db, conflict, link);
  // For a stage, a null value means that there is nothing to move the item to, and `wanted` is
  // false: the stamp stays, the item keeps its stage, and the caller still closes the conflict.
  // The other fields give an object, which may hold no fields.
  const wanted =
    conflict.field === 'stage'
      ? conflict.remote_value !== null && { stageId: conflict.remote_value }
      : { fields: remoteFields(deps.db, conflict, link) };
  if (!wanted) return;
  try {
    await change({ ...deps, connection }, link, wanted);
  } catch (error) {
    // `link` was read before the stamp and still holds the earlier baseline. Without this step the
    // tracker's value would count as known although the item never took it.
    updateBaseline(deps.db, link.id, link.baseline_json ?? '{}');
    throw error;
  }
}

/**
 * Stamps first and queues second, so that the write starts from what the tracker says now. With
 * status sync off, a stage is only stamped and nothing is sent.
 */
function acceptLocalFieldValue(
  { db, enqueueStageWriteBack, enqueueContentWriteBack }: RulingDeps,
  connection: ConnectionRow,
  conflict: ConflictRow,
  link: LinkRow,
): void {
  stampRemoteValue(db, conflict, link);
  // The stamp went to the database, not into `link`, so the row is read again.
  const stamped = getLinkById(db, link.id) ?? link;
  if (conflict.field !== 'stage') enqueueContentWriteBack(connection, stamped);
  else if (effectiveStatusSyncMode(connection) !== 'off') {
    // The item may have moved on while the question stood.
    const stageId = findEntityById(db, link.entity_id, link.entity_type)?.row.stage_id ?? null;
    enqueueStageWriteBack(connection, stamped, stageId);
  }
}

/** Whatever was decided, the tracker's value is known from now on and is no change any more. */
function stampRemoteValue(db: DatabaseLike, conflict: ConflictRow, link: LinkRow): void {
  const { field, remote_value, payload_json } = conflict;
  if (field === null) return;
  // The `remote_value` of a stage conflict is a stage of ours, so the tracker's own state comes
  // from the payload. Other fields are taken as they stand: a title conflict with 'B' stamps {
  // title: 'B' }.
  const changes = field === 'stage' ? remoteStateIn(payload_json) : { [field]: remote_value };
  updateBaseline(db, link.id, composeBaselineJson(link.baseline_json, changes));
}

function remoteStateIn(payloadJson: string | null) {
  const state = readConflictRemoteState(payloadJson);
  return state ? { stateId: state.stateId, lastWrittenGroup: state.group ?? undefined } : {};
}

/**
 * Turns the tracker's side into fields of an item. A blank title gives no field, so it cannot wipe
 * the item's own. Priority and category come from `remoteLocal` in the payload, which was
 * translated when the conflict was found, and are dropped if they are no value of ours.
 */
function remoteFields(db: DatabaseLike, { field, ...conflict }: ConflictRow, link: LinkRow): EntityContent {
  const { remote_value, payload_json } = conflict;
  const payload = parsedJson(payload_json);
  const { remoteLocal } = isRecord(payload) ? payload : {};
  switch (field as Exclude<ConflictField, 'stage'>) {
    case 'title':
      return remote_value?.trim() ? { title: remote_value } : {};
    case 'description': {
      // The description replaces only the text. The footer is split from the body as it is now and
      // joined on again, and an empty result is stored as null.
      const body = findEntityById(db, link.entity_id, link.entity_type)?.row.body ?? null;
      return { body: joinBody(remote_value, splitBody(body).footer) || null };
    }
    case 'priority':
      return isPriority(remoteLocal) ? { priority: remoteLocal } : {};
    case 'category':
      return isCategory(remoteLocal) ? { category: remoteLocal } : {};
  }
}
