/*
 * Takes the values that wait in the inbox of each entity's sync state and writes them into the
 * backlog through the router. A round first changes refs, then creates and updates entities with
 * parents first, then sets the dependencies between tasks, and last carries out deletions with
 * children first. What has been written is agreed in the state; what cannot be written stays in
 * the inbox, so that a later round meets it again. The router is awaited and others may write
 * meanwhile, so rows and states are read anew at each step instead of being carried along.
 */
import { type BacklogEntityType, REMOTE_ACTOR, STAGE_POSITIONS } from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { collectBelow } from '../../orchestrator/backlog/deletion';
import { findEntityById } from '../../orchestrator/backlog/entityTable';
import { idOfRef, mintRef } from '../../orchestrator/backlog/refs';
import type { TaskChangeRouter } from '../../orchestrator/taskChangeRouter';
import { Breaths } from '../../utils/workSlices';
import { isSameValue } from './canonical';
import { ConflictFiler } from './conflictRecords';
import { DependencyArbiter } from './dependencyArbiter';
import { agree, beginFromRow, isEdited } from './merge';
import {
  APPLY_ORDER,
  type Dependency,
  type EntityProjection,
  normalizeDependsOn,
  ROLLUP_STAGE_KEY,
  readEntityProjection,
  stageIdForKey,
} from './projection';
import {
  deleteEntity,
  deleteTombstone,
  getEntity,
  type InboxField,
  isDeletedHere,
  listRefChanges,
  listWaiting,
  putEntity,
  type SyncEntityState,
  type WaitingEntity,
  type WaitReason,
} from './store';
import { changeOf, creationOf, reasonFor, validValue, WRITTEN_TOGETHER } from './writerChange';

export interface RemoteApplierDeps {
  db: DatabaseLike;
  router: TaskChangeRouter;
  deviceId: string;
  now: () => number;
  /** A fresh stamp of this computer's clock. */
  stampNow: () => string;
}

/** Somebody else has written the entity between our look and our change. */
const MOST_ATTEMPTS = 3;

/**
 * Writes what came in into the backlog, through its writer like everybody else. A value that cannot be written yet
 * waits with a reason and fails nothing.
 */
export class RemoteApplier {
  /**
   * The arbiter gets the same filer, so its records and those of deletions take one way.
   */
  readonly filer: ConflictFiler;
  private readonly arbiter: DependencyArbiter;

  constructor(private readonly deps: RemoteApplierDeps) {
    this.filer = new ConflictFiler(deps);
    this.arbiter = new DependencyArbiter({ ...deps, filer: this.filer });
  }

  /**
   * Between entities the loop gives way to other work, so the list in `waiting` may be out of date
   * by the time an entity has its turn. The steps below use it only to know whom to look at and
   * read the state itself again.
   */
  async applyInbox(projectId: number): Promise<void> {
    const { db } = this.deps;
    const breaths = new Breaths();
    await this.applyRefs(projectId);
    await breaths.take();
    const waiting = listWaiting(db, projectId);
    if (waiting.length === 0) return;
    await breaths.take();
    // Entities about to be deleted get no new field values; they are dealt with in the last loop.
    const living = waiting.filter(({ isLeaving }) => !isLeaving);
    for (const type of APPLY_ORDER) {
      for (const entity of living.filter(({ entityType }) => entityType === type)) {
        await this.applyFields(entity);
        await breaths.take();
      }
    }
    // A second walk, because a task may depend on one that the first walk creates only after it.
    for (const entity of living) {
      if (entity.entityType === 'task') await this.applyDependencies(entity);
      await breaths.take();
    }
    for (const type of APPLY_ORDER.toReversed()) {
      for (const { entityId } of waiting.filter((one) => one.entityType === type && one.isLeaving)) {
        // The deletion may have been settled since the list was made, so only a state that still
        // has `pendingDelete` counts.
        const state = getEntity(db, type, entityId);
        if (state?.pendingDelete) await this.applyDeletion(state);
        await breaths.take();
      }
    }
  }

  /** The service has given other names to what two computers had called the same. */
  private async applyRefs(projectId: number): Promise<void> {
    const { db, router } = this.deps;
    let renames = listRefChanges(db, projectId);
    // Drops renames whose new name is held by an entity that keeps it, until a round drops none.
    // Say A is to get the name of B, and B that of C, which stays. The first round drops B,
    // because C is not moving; the second drops A, because B no longer moves; the third finds
    // nothing to drop. If C were moving as well, all three would remain. Starting from -1 makes
    // the loop run at least once.
    for (let count = -1; count !== renames.length; ) {
      count = renames.length;
      const moving = new Set(renames.map(({ entityId }) => entityId));
      renames = renames.filter(({ entityType, newRef }) => {
        const holder = idOfRef(db, projectId, entityType, newRef);
        return holder === null || moving.has(holder);
      });
    }
    // They go in one call, since one entity may take the name that another gives up in the same
    // step.
    if (renames.length > 0) await router.applyRemoteRefRenames(projectId, renames, { recordAliases: true });
  }

  /**
   * Creates the entity if it has no row here, then writes the fields that differ. When `edit`
   * finds that somebody else was faster, both are read again, at most three times; after that the
   * values stay in the inbox.
   */
  private async applyFields(given: WaitingEntity): Promise<void> {
    const { entityType, entityId, projectId } = given;
    for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
      const state = getEntity(this.deps.db, entityType, entityId);
      if (!state || Object.keys(state.inbox).length === 0) return;
      const local =
        readEntityProjection(this.deps.db, projectId, entityType, entityId) ?? (await this.create(state));
      if (!local || (await this.edit(local))) return;
    }
  }

  /** Null while it has to wait. */
  private async create(state: SyncEntityState): Promise<EntityProjection | null> {
    const { db, router } = this.deps;
    const { entityType, entityId, projectId, ref, inbox } = state;
    // What a person has deleted here, maybe this moment, is not brought back by a change from elsewhere.
    if (isDeletedHere(db, entityType, entityId)) return null;
    // The name must be free before the row is made. The copy of an experiment is renamed at once;
    // for any other holder the creation waits.
    const holder = idOfRef(db, projectId, entityType, ref);
    if (holder && !(await this.renameCopy(projectId, entityType, holder))) return null;
    // Only values that can be written now go into the new row. A `parent_epic_id` whose epic has
    // come in but is not made yet is left out and stays in the inbox, while one whose epic is
    // nowhere becomes null.
    const values = Object.fromEntries(
      Object.entries(inbox).flatMap(([field, { value }]) =>
        validValue(field, value) && !this.waitsForTarget(field, value)
          ? [[field, this.presentOrNull(field, value)]]
          : [],
      ),
    );
    // The key "6" is looked up as position 6 of the default board. The rollup key is no number and
    // gives null, as does a position this board lacks.
    const stage = typeof values['stage'] === 'string' ? stageIdForKey(db, projectId, values['stage']) : null;
    const creation = creationOf(state, values, stage);
    // What still waits would go back as an edit, were the program ended between the two.
    const alongside = () => {
      const local = readEntityProjection(db, projectId, entityType, entityId)!;
      this.change(state, (fresh) => {
        beginFromRow(fresh, local);
        for (const [field, { value }] of Object.entries(fresh.inbox)) {
          // Fields that were left out or came out differently in the row are not agreed, so they
          // go on waiting.
          if (isSameValue(local.fields[field], value)) agree(fresh, field);
        }
      });
    };
    try {
      await router.applyChange(projectId, { ...creation, remote: { ...creation.remote, alongside } });
    } catch (error) {
      // Even an error without a known reason only makes this entity wait, so that the others still
      // get their turn.
      const waiting = reasonFor(error) ?? { reason: 'pending' as const };
      this.change(state, (fresh) => markWaiting(fresh, Object.keys(inbox), waiting));
      return null;
    }
    return readEntityProjection(db, projectId, entityType, entityId);
  }

  /** The copies of an experiment are never sent, so they give way at once. Everything else does when it is. */
  private async renameCopy(
    projectId: number,
    entityType: BacklogEntityType,
    entityId: string,
  ): Promise<boolean> {
    const { db, router } = this.deps;
    if (!findEntityById(db, entityId, entityType)?.row.experiment_id) return false;
    // The copy gets a newly minted name, and the entity that came in can take the old one.
    const newRef = mintRef(db, projectId, entityType);
    await router.applyRemoteRefRenames(projectId, [{ entityType, entityId, newRef }]);
    return true;
  }

  /** False when somebody else wrote the entity meanwhile, and it has to be looked at again. */
  private async edit(local: EntityProjection): Promise<boolean> {
    const { db } = this.deps;
    const state = getEntity(db, local.entityType, local.entityId)!;
    const wanted: Record<string, InboxField> = {};
    const taken: string[] = [];
    const refused: string[] = [];
    for (const [field, waiting] of Object.entries(state.inbox)) {
      // The order of these checks matters. A `created_at` that is already equal is agreed, and
      // only a different one is refused. A field edited here is left alone, so that the value from
      // elsewhere does not overwrite an edit that was not sent yet.
      if (isSameValue(local.fields[field], waiting.value)) taken.push(field);
      else if (field === 'depends_on')
        continue; // its turn comes once all tasks are there
      else if (!validValue(field, waiting.value) || field === 'created_at') refused.push(field);
      else if (isEdited(state, local, field) || this.waitsForTarget(field, waiting.value)) continue;
      else wanted[field] = waiting;
    }
    if (taken.length + refused.length > 0) {
      this.change(state, (fresh) => {
        for (const field of taken) agree(fresh, field);
        markWaiting(fresh, refused, { reason: 'unsupported' });
      });
    }
    for (const group of WRITTEN_TOGETHER) {
      const together = group.filter((field) => wanted[field]);
      // `write` reads the row again for each group, because the group before it may have raised
      // the version.
      if (together.length > 0 && !(await this.write(state, together, wanted))) return false;
    }
    return true;
  }

  /**
   * Writes one group of fields in one change. True means that the group is written or has been
   * marked as waiting; false asks for a fresh look at the entity.
   */
  private async write(
    state: SyncEntityState,
    together: readonly string[],
    wanted: Record<string, InboxField>,
  ): Promise<boolean> {
    const { db, router } = this.deps;
    const { entityType, entityId, projectId } = state;
    const value = (field: string) => this.presentOrNull(field, wanted[field]!.value);
    const stageKey = together[0] === 'stage' ? String(value('stage')) : null;
    const isRollup = stageKey === ROLLUP_STAGE_KEY && entityType === 'epic';
    // The rollup key names no position. The epic is put at the ready position first, and
    // `recomputeEpicStage` then moves it to where its own tasks here place it.
    const position = isRollup ? String(STAGE_POSITIONS.readyForDevelopment) : stageKey;
    // Three outcomes: undefined when the group has no stage, null when this board has none at that
    // position, otherwise the id. Only null makes the group wait as unsupported.
    const stageId = position === null ? undefined : stageIdForKey(db, projectId, position);
    const row = findEntityById(db, entityId, entityType)?.row;
    if (stageId === null || !row) {
      const detail = row ? `no stage "${stageKey}" on this board` : 'it is gone';
      this.change(state, (fresh) => markWaiting(fresh, together, { reason: 'unsupported', detail }));
      return true;
    }
    const values = Object.fromEntries(
      together.filter((field) => field !== 'stage').map((field) => [field, value(field)]),
    );
    try {
      await router.applyChange(projectId, {
        ...{ actor: REMOTE_ACTOR, entityType, taskId: entityId, expectedVersion: row.version },
        ...(stageId === undefined ? changeOf(values) : { stageId }),
      });
      if (isRollup) await router.recomputeEpicStage(entityId);
      this.change(state, (fresh) => {
        // While the writer was at work a newer value may have come in. If version 7 was written
        // and the inbox now holds 8, the field is not agreed and 8 waits for its turn.
        for (const field of together) if (fresh.inbox[field]?.v === wanted[field]?.v) agree(fresh, field);
      });
      return true;
    } catch (error) {
      // An error that has no reason to wait for is taken as a foreign write and leads to another
      // attempt.
      const waiting = reasonFor(error);
      if (waiting) this.change(state, (fresh) => markWaiting(fresh, together, waiting));
      return waiting !== null;
    }
  }

  /**
   * Replaces the whole list of a task's dependencies, once the tasks in it are there. A list that
   * is equal already is only agreed, and one edited here is left as it is.
   */
  private async applyDependencies(given: WaitingEntity): Promise<void> {
    const { db, router } = this.deps;
    const { entityId, projectId } = given;
    const state = getEntity(db, 'task', entityId);
    const local = readEntityProjection(db, projectId, 'task', entityId);
    const waiting = state?.inbox['depends_on'];
    if (!state || !local || !waiting) return;
    const value = normalizeDependsOn(waiting.value);
    if (!value) {
      this.change(state, (fresh) => markWaiting(fresh, ['depends_on'], { reason: 'unsupported' }));
      return;
    }
    if (!isSameValue(local.fields['depends_on'], value)) {
      if (isEdited(state, local, 'depends_on')) return;
      // One expected task holds back the whole list. Written without it, the list would be agreed
      // and that dependency lost.
      if (value.some(({ id }) => this.isExpected('task', id))) return;
      // A dependency on the task itself, or on a task that is nowhere, is dropped.
      const wanted = value.filter(({ id }) => id !== entityId && findEntityById(db, id, 'task'));
      try {
        const dependsOn = await this.withoutCircles(
          state,
          local.fields['depends_on'] as Dependency[],
          wanted,
          waiting.hlc,
        );
        // Read only now, because the arbiter was awaited and the row may have changed since.
        const { version } = findEntityById(db, entityId, 'task')!.row;
        const change = {
          actor: REMOTE_ACTOR,
          entityType: 'task',
          taskId: entityId,
          expectedVersion: version,
        } as const;
        await router.applyChange(projectId, { ...change, remote: { dependsOn } });
      } catch (error) {
        const refusal = reasonFor(error) ?? { reason: 'pending' as const };
        this.change(state, (fresh) => markWaiting(fresh, ['depends_on'], refusal));
        return;
      }
    }
    this.change(state, (fresh) => agree(fresh, 'depends_on'));
  }

  /**
   * Only new blocking dependencies have to ask the arbiter. With b standing as blocking and b, c
   * (both blocking) and d (related) wanted, b and d are kept at once and c only if `makeWay`
   * allows it.
   */
  private async withoutCircles(
    state: SyncEntityState,
    standing: readonly Dependency[],
    wanted: readonly Dependency[],
    hlc: string,
  ): Promise<{ taskId: string; kind: Dependency['kind'] }[]> {
    const blocks = new Set(standing.filter(({ kind }) => kind === 'blocking').map(({ id }) => id));
    const kept: { taskId: string; kind: Dependency['kind'] }[] = [];
    for (const { id, kind } of wanted) {
      const isFine =
        kind === 'related' || blocks.has(id) || (await this.arbiter.makeWay(state.projectId, state, id, hlc));
      if (isFine) kept.push({ taskId: id, kind });
    }
    return kept;
  }

  /** Records come first: afterwards nothing tells what the entity was. */
  private async applyDeletion(state: SyncEntityState): Promise<void> {
    const { db, router } = this.deps;
    const { entityType, entityId, projectId } = state;
    const local = readEntityProjection(db, projectId, entityType, entityId);
    // If the row is gone already, only the sync state and the tombstone are left to clear.
    if (local) {
      const blocker = router.remoteRetireBlocker(entityType, entityId);
      // While the router names a blocker, nothing is filed or deleted, and the deletion stays in
      // the state with that text as its detail.
      if (blocker) return this.defer(state, { reason: 'deferred', detail: blocker });
      this.fileWhatIsLost(state, local);
      const request = { actor: REMOTE_ACTOR, taskId: entityId, entityType, remote: { detachChildren: true } };
      try {
        await router.applyDelete(projectId, request);
      } catch (error) {
        return this.defer(state, reasonFor(error) ?? { reason: 'pending' });
      }
    }
    this.forget(entityType, entityId);
  }

  private defer(state: SyncEntityState, pendingDelete: { reason: WaitReason; detail?: string }): void {
    this.change(state, (fresh) => {
      fresh.pendingDelete = pendingDelete;
    });
  }

  private fileWhatIsLost(state: SyncEntityState, local: EntityProjection): void {
    const { db, stampNow } = this.deps;
    // Only edits that were not sent yet would be lost here. One that no push has noted has no time
    // in `dirty` and gets a fresh stamp.
    const edited = Object.keys(local.fields).filter((field) => isEdited(state, local, field));
    const lost = edited.map((field) => {
      const hlc = state.dirty[field]?.hlc ?? stampNow();
      return [field, { value: local.fields[field], hlc }] as const;
    });
    this.filer.fileLostValues(state, Object.fromEntries(lost), local.fields['title']);
    // Everything below is narrowed to direct children. Of an idea with an epic, a task that names
    // only the epic is left out.
    const children = collectBelow(db, state.entityId)
      .filter(({ row }) => [row.parent_epic_id, row.originating_idea_id].includes(state.entityId))
      .map(({ type, row }) => ({ id: row.id, ref: row.ref, type }));
    this.filer.fileOrphans(state, children, local.fields['title']);
  }

  /** State and tombstone go together, or the deletion would travel back as one made here. */
  forget(entityType: BacklogEntityType, entityId: string): void {
    const { db } = this.deps;
    db.transaction(() => {
      deleteEntity(db, entityType, entityId);
      deleteTombstone(db, entityType, entityId);
    })();
  }

  private waitsForTarget(field: string, value: unknown): boolean {
    const type = TARGET_OF[field];
    return type !== undefined && typeof value === 'string' && this.isExpected(type, value);
  }

  /** Something that is nowhere any more is no parent. */
  private presentOrNull(field: string, value: unknown): unknown {
    const type = TARGET_OF[field];
    if (type === undefined || typeof value !== 'string') return value;
    return findEntityById(this.deps.db, value, type) ? value : null;
  }

  /** It has come in and is not made yet, or was deleted here and the others don't know it. */
  private isExpected(type: BacklogEntityType, id: string): boolean {
    const { db } = this.deps;
    if (findEntityById(db, id, type)) return false;
    const state = getEntity(db, type, id);
    return state !== null && !state.pendingDelete;
  }

  /** A person may have edited the entity while the writer was at work, so the newest state is read for each change. */
  private change({ entityType, entityId }: SyncEntityState, change: (fresh: SyncEntityState) => void): void {
    const fresh = getEntity(this.deps.db, entityType, entityId);
    if (!fresh) return;
    change(fresh);
    putEntity(this.deps.db, fresh);
  }
}

/**
 * Fields that hold the id of one other entity. `depends_on` holds a list and is handled by
 * `applyDependencies`.
 */
const TARGET_OF: Partial<Record<string, BacklogEntityType>> = {
  parent_epic_id: 'epic',
  originating_idea_id: 'idea',
};

function markWaiting(
  state: SyncEntityState,
  fields: readonly string[],
  { reason, detail }: { reason: WaitReason; detail?: string },
): void {
  for (const field of fields) {
    const waiting = state.inbox[field];
    // The field may have been settled since the caller looked.
    if (!waiting) continue;
    waiting.reason = reason;
    if (detail) waiting.detail = detail;
    else delete waiting.detail;
  }
}
