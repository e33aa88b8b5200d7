/** What the user has said about the issues of an item, just before the item goes. */
import type { BacklogEntityType, TaskChangedEvent } from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import {
  type EntityTrackerLink,
  type RemovalRuling,
  TRACKER_PROVIDERS,
} from '../../../../shared/types/trackerSync';
import { statement } from '../../database/statement';
import { removalWriteBackAction } from './capabilities';
import { AWAITING_ADOPTION } from './issueImport';
import {
  type ConnectionRow,
  effectiveStatusSyncMode,
  getConnection,
  hasActiveLinkedDescendant,
  liftVerdicts,
  markOrphaned,
} from './store';
import { enqueueRemovalWriteBack, liveLinksForEntity, type WriteBackDeps } from './writeBack';

/** The dialog's answer and the removal follow each other at once, unless the removal was refused. */
const RULING_LIFETIME_MS = 10 * 60_000;

interface StagedRuling extends RemovalRuling {
  until: number;
  /** Whose removal spends it. */
  root: string;
}

export class RemovalRulings {
  private readonly staged = new Map<string, StagedRuling>();

  constructor(private readonly deps: WriteBackDeps) {}

  /** Also for all that a deletion takes along: when its events come, nobody can tell any more what belonged to whom. */
  stage(entityType: BacklogEntityType, entityId: string, { cancelRemote }: RemovalRuling): void {
    const root = rulingKey(entityType, entityId);
    const ruling = { cancelRemote, root, until: Date.now() + RULING_LIFETIME_MS };
    this.spend(root);
    this.staged.set(root, ruling);
    for (const { type, id } of takenAlong(this.deps.db, entityType, entityId))
      this.staged.set(rulingKey(type, id), ruling);
  }

  clear(): void {
    this.staged.clear();
  }

  /** Comes before the write-back of the same event, which knows nothing of rulings. */
  handleTaskChanged({ action, actor, task }: TaskChangedEvent): void {
    const isDeleted = action === 'deleted';
    const isArchived = task.archived_at !== null && !TRACKER_PROVIDERS.some((provider) => provider === actor);
    if (!isDeleted && !isArchived) return;
    const key = rulingKey(task.type, task.id);
    const ruling = this.staged.get(key);
    const isItsOwn = ruling?.root === key;
    const applies = ruling !== undefined && ruling.until > Date.now() && (isDeleted || isItsOwn);
    // What is only archived keeps its issue, unless somebody has said otherwise.
    if (isDeleted || applies) this.unlink(task.type, task.id, applies && ruling.cancelRemote);
    if (isItsOwn) this.spend(key);
  }

  private unlink(entityType: BacklogEntityType, entityId: string, cancelRemote: boolean): void {
    const { db } = this.deps;
    for (const link of liveLinksForEntity(db, entityType, entityId)) {
      const connection = cancelRemote && getConnection(db, link.connection_id);
      if (connection) enqueueRemovalWriteBack(this.deps, connection, link);
      markOrphaned(db, link.id);
    }
    // An issue that was held back for this item's sake can come in by itself now.
    liftVerdicts(db, AWAITING_ADOPTION, entityType, entityId);
  }

  private spend(root: string): void {
    for (const [key, ruling] of this.staged) if (ruling.root === root) this.staged.delete(key);
  }
}

function rulingKey(entityType: BacklogEntityType, entityId: string): string {
  return `${entityType}:${entityId}`;
}

const descendants = statement<[{ id: string }], { type: BacklogEntityType; id: string }>(`
  SELECT 'epic' AS type, id FROM epics WHERE originating_idea_id = @id
  UNION ALL
  SELECT 'task', id FROM tasks
  WHERE parent_epic_id = @id OR originating_idea_id = @id
    OR parent_epic_id IN (SELECT id FROM epics WHERE originating_idea_id = @id)`);

function takenAlong(db: DatabaseLike, entityType: BacklogEntityType, entityId: string) {
  return entityType === 'task' ? [] : descendants(db).all({ id: entityId });
}

/** For whoever is about to remove the item. */
export function linksForEntity(
  db: DatabaseLike,
  entityType: BacklogEntityType,
  entityId: string,
): EntityTrackerLink[] {
  return liveLinksForEntity(db, entityType, entityId).flatMap((link) => {
    const connection = getConnection(db, link.connection_id);
    if (!connection || connection.status === 'disconnected') return [];
    return {
      connectionId: link.connection_id,
      provider: link.provider,
      identifier: link.external_identifier ?? link.external_id,
      url: link.external_url,
      removalAction: possibleRemoval(connection),
    };
  });
}

/** As `enqueueRemovalWriteBack` acts. Without the sync of states nobody could send a cancellation. */
function possibleRemoval(connection: ConnectionRow): EntityTrackerLink['removalAction'] {
  const action = removalWriteBackAction(connection.provider, connection.archive_sync_mode);
  return action === 'cancel' && effectiveStatusSyncMode(connection) === 'off' ? null : action;
}

export function hasLinkedDescendants(
  db: DatabaseLike,
  entityType: BacklogEntityType,
  entityId: string,
): boolean {
  return hasActiveLinkedDescendant(db, entityType, entityId);
}
