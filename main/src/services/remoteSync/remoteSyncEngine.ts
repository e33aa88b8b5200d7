/*
 * Runs a project's sync pass: a batch left unanswered goes out again first, then pulled changes
 * land in per-entity states and are applied, then local differences are pushed in rounds, and
 * conflicts are exchanged last. A state holds agreed values (base), stamped edits from here
 * (dirty), values waiting to be applied (inbox) and a pendingDelete mark, and the methods move
 * values between these through the store. One clock, corrected to the service's time, stamps edits
 * both in passes and outside them. Further entry points note an edit at once, confirm or undo held
 * deletions, resume after a rewind and compare checksums.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type BacklogEntityType, REMOTE_ACTOR } from '../../../../shared/types/backlog';
import {
  type PushAnswer,
  type PushBatch,
  type PushOp,
  SYNC_LIMITS,
  type WireClaim,
  type WireEntity,
} from '../../../../shared/types/remoteSyncWire';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { findEntityById } from '../../orchestrator/backlog/entityTable';
import type { TaskChangeRouter } from '../../orchestrator/taskChangeRouter';
import { errorMessage } from '../../utils/errorMessage';
import { Breaths } from '../../utils/workSlices';
import { isSameValue, projectionHash, type SyncedState } from './canonical';
import { judgeDeletions } from './deleteHold';
import { HlcClock } from './hlc';
import { newState, settleFields, takeIn } from './merge';
import {
  type Dependency,
  type EntityProjection,
  isSyncedEntityType,
  projectionInPortions,
  readEntityProjection,
  SYNCED_FIELDS,
} from './projection';
import { type EditTimes, inBatches, isSendable, opFor, withHeldDependencies } from './pushOperations';
import { RemoteApplier } from './remoteApplier';
import * as store from './store';
import { type SyncHttpClient, SyncHttpError } from './syncHttpClient';

export interface RemoteSyncEngineDeps {
  db: DatabaseLike;
  router: TaskChangeRouter;
  client: SyncHttpClient;
  /** Of the device as which this computer syncs. It is part of every stamp. */
  deviceId: string;
  /**
   * In milliseconds, Date.now by default. It stays uncorrected for lastSyncAt and the deletion
   * window; the correction for the service's clock is added for stamps.
   */
  now?: () => number;
  /** Where values are kept that a restored service has replaced. */
  restoreExportDir?: string;
  /** Shows something to the person, in the inbox. */
  onFinding?: (projectId: number, title: string, body: string) => void;
}

export type PauseReason = 'rewound' | 'upgrade_required' | 'revoked' | 'storage_full';

/**
 * A skipped project caused no request at all. The pushed count is of operations, so an entity that
 * goes up in two rounds counts twice, and a batch left over from an earlier pass is included.
 */
export type PassOutcome =
  | { status: 'ok'; pushed: number; claims: WireClaim[] }
  | { status: 'skipped' }
  | { status: 'paused'; reason: PauseReason }
  | { status: 'failed'; error: Error };

/** Taken in at once, and meanwhile nobody else has a turn. */
const PAGE_ITEMS = 50;
/**
 * With 50 items asked for per page, this bounds one pull at 500,000 items. The loop then ends
 * without an error, and the cursor saved with the last page tells where it stopped.
 */
const MOST_PAGES = 10_000;
/** What one round of sending brings back can be sent in the next. */
const MOST_ROUNDS = 100;
/** Marks a project whose service was restored until everything of that is done, whatever happens meanwhile. */
const RESTORING = 'restoring';

/**
 * Built in syncProject after the check for a remote id, so the steps below need not check again
 * that the project is linked.
 */
interface LinkedProject {
  projectId: number;
  remoteId: string;
}

/**
 * One pass makes a project's backlog equal to what the service has, in both directions. merge.ts says what becomes of
 * two edits of the same; everything that must outlive a crash is in the store before the next step begins.
 */
export class RemoteSyncEngine {
  private readonly clock: HlcClock;
  private readonly applier: RemoteApplier;
  private readonly now: () => number;
  /** By how much the service's clock is ahead. A computer that is an hour late would lose every disagreement. */
  private aheadMs = 0;
  /** Too large for the service, by entity and time of its last change, so that a person is told once. */
  private readonly toldTooLarge = new Set<string>();

  constructor(private readonly deps: RemoteSyncEngineDeps) {
    const { db, deviceId, now = Date.now } = deps;
    this.now = now;
    const last = store.getDevice(db)?.lastHlc ?? null;
    // The function reads aheadMs at each call, so a correction by adjustClock takes effect with
    // the next stamp. Starting from the stored last stamp keeps new stamps from falling behind
    // those given before a restart.
    this.clock = new HlcClock(deviceId, { now: () => now() + this.aheadMs, last });
    // The applier draws its stamps from the same clock, so that there is a single order for
    // everything stamped on this device.
    this.applier = new RemoteApplier({ ...deps, now, stampNow: () => this.clock.next() });
  }

  async syncProject(projectId: number): Promise<PassOutcome> {
    const { db } = this.deps;
    const project = store.getProject(db, projectId);
    // Of the stored statuses, just 'rewound' blocks a pass, until resumeAfterRewind changes it.
    // After 'error' or 'storage_full' the next call tries again.
    if (!project?.remoteProjectId || project.status === 'rewound') return { status: 'skipped' };
    const linked = { projectId, remoteId: project.remoteProjectId };
    try {
      // Its answer was lost, or never given.
      const leftover = store.getFrozenBatch(db, projectId);
      // Has to come before send, which freezes batches of its own, while the store hands back a
      // single frozen batch for a project. It goes out with its old batchId.
      if (leftover) await this.push(linked, leftover);
      const claims = await this.receive(linked);
      // A leftover of 3 operations and 5 sent now make 8.
      const pushed = (leftover?.ops.length ?? 0) + (await this.send(linked));
      await this.uploadConflicts(projectId, linked.remoteId);
      const lastSyncAt = new Date(this.now()).toISOString();
      store.updateProject(db, projectId, { status: 'active', statusDetail: null, lastSyncAt });
      return { status: 'ok', pushed, claims };
    } catch (error) {
      return this.handleFailure(projectId, error);
    } finally {
      // Also after a failure, since stamps may have been seen or given out before the pass broke
      // off.
      this.persistClock();
    }
  }

  // ---- what others have done

  private async receive(linked: LinkedProject): Promise<WireClaim[]> {
    const { db, client } = this.deps;
    const { projectId, remoteId } = linked;
    const { epoch, body } = await client.head();
    this.adjustClock(body.now);
    const maxSeq = body.projects[remoteId];
    // The answer is about another account, whose epoch says nothing about this project.
    if (maxSeq === undefined)
      throw new SyncHttpError(404, 'project_missing', 'The service does not list it.');
    const { epoch: known, cursor, resetNextPull } = store.getProject(db, projectId)!;
    // Two signs of a restored service: another epoch than the stored one, or fewer changes than
    // were already fetched, such as maxSeq 90 against a cursor of 120. A project without a stored
    // epoch has nothing to compare, so for it the cursor alone decides.
    const isRestored = (known !== null && known !== epoch) || maxSeq < cursor;
    if (isRestored) {
      await this.forgetVersions(projectId);
      const seen = new Set<string>();
      await this.pullAll(projectId, remoteId, 0, true, seen);
      // Must run before applyInbox below, which writes the service's values into the backlog: by
      // then the values they replace have to be exported.
      await this.followRestored(projectId, seen);
    } else {
      await this.pullAll(projectId, remoteId, cursor, resetNextPull);
    }
    // Applies what waits in the inbox, including values stored by an earlier pass that broke off
    // before this step.
    await this.applier.applyInbox(projectId);
    if (known !== epoch) store.updateProject(db, projectId, { epoch });
    return body.claims;
  }

  /** Answers how many items came. Each page is taken in as a whole or not at all. */
  async pullAll(
    projectId: number,
    remoteId: string,
    cursor: number,
    reset: boolean,
    seen?: Set<string>,
  ): Promise<number> {
    const { db, client } = this.deps;
    let since = cursor;
    let count = 0;
    for (let page = 0; page < MOST_PAGES; page++) {
      // The reset is asked for with the first page alone, and its flag is cleared in the
      // transaction that stores that page. If the request fails, the flag stays set for the next
      // pass.
      const isReset = reset && page === 0;
      const request = { since, limit: PAGE_ITEMS, reset: isReset };
      const { body } = await client.pull(remoteId, request);
      // The cursor is stored together with the items it covers, so a crash can neither skip a page
      // nor leave half of one. The callback contains no await; the request is finished before it
      // begins.
      db.transaction(() => {
        for (const item of body.items) this.takeItem(projectId, item);
        for (const record of body.conflicts) store.upsertServerConflict(db, projectId, record);
        store.updateProject(db, projectId, {
          cursor: body.nextSince,
          ...(isReset && { resetNextPull: false }),
        });
      })();
      for (const { entityId } of body.items) seen?.add(entityId);
      count += body.items.length;
      since = body.nextSince;
      if (!body.hasMore) break;
    }
    return count;
  }

  private takeItem(projectId: number, item: WireEntity): void {
    const { db } = this.deps;
    const { entityType, entityId } = item;
    // The cursor still moves past items of a type that is not synced here, so they are not fetched
    // again by an ordinary pull.
    if (!isSyncedEntityType(entityType)) return;
    const known = store.getEntity(db, entityType, entityId);
    // A deletion of something that has neither a state nor a row here needs no record.
    if (item.deleted && !known && !readEntityProjection(db, projectId, entityType, entityId)) return;
    // A hybrid logical clock has to see the stamps of others, so that an edit made here afterwards
    // is stamped later than the values it was based on.
    for (const { hlc } of Object.values(item.fields)) this.clock.see(hlc);
    const state = known ?? newState(projectId, item);
    // Changes the state in memory alone. The backlog itself is not touched until applyInbox runs.
    takeIn(state, item);
    store.putEntity(db, state);
  }

  // ---- what was done here

  private async send(linked: LinkedProject): Promise<number> {
    let sent = 0;
    // Each round compares the backlog with the states afresh. The usual end is a round that finds
    // nothing: round 1 sends 3 operations, their answers are settled and applied, and round 2
    // comes out empty.
    for (let round = 0; round < MOST_ROUNDS; round++) {
      const ops = await this.operations(linked.projectId);
      if (ops.length === 0) break;
      for (const batch of inBatches(ops)) {
        // The batches go one after another, because each is frozen until its answer is settled. An
        // error leaves the remaining ones unsent, and a later pass works them out again.
        await this.push(linked, { batchId: randomUUID(), ops: batch });
        sent += batch.length;
      }
      await this.applier.applyInbox(linked.projectId);
    }
    return sent;
  }

  private async operations(projectId: number): Promise<PushOp[]> {
    const { db, deviceId } = this.deps;
    const times = { clock: this.clock, deviceId, aheadMs: this.aheadMs };
    const ops: PushOp[] = [];
    const breaths = new Breaths();
    for (const portion of projectionInPortions(db, projectId)) {
      // Read again for each portion, since the await at the end of the loop lets deletions happen
      // in between.
      const leaving = new Set(store.listTombstones(db, projectId).map(({ entityId }) => entityId));
      for (const local of portion) {
        const op = this.operationFor(local, leaving, times);
        if (!op) continue;
        // An operation that is too large is left out and does not stop the others. Its entity is
        // looked at again in every round.
        if (isSendable(op)) ops.push(op);
        else this.tellTooLarge(projectId, local.ref, `${local.entityId} ${local.updatedAt}`);
      }
      await breaths.take();
    }
    // Tells deletions what goes up in this very round. Something created now has no state until
    // its answer is settled, and without this set its tombstone would be taken for one that nobody
    // needs.
    const sent = new Set(ops.map(({ entityId }) => entityId));
    return [...ops, ...this.deletions(projectId, store.countEntities(db, projectId), sent)];
  }

  /** Null when the service knows it as it is here. */
  private operationFor(
    local: EntityProjection,
    leaving: ReadonlySet<string>,
    times: EditTimes,
  ): PushOp | null {
    const { db } = this.deps;
    const state = store.getEntity(db, local.entityType, local.entityId);
    if (!state) return opFor(local, null, times);
    // It is marked as deleted at the service, so edits made here are not sent until that mark is
    // gone.
    if (state.pendingDelete) return null;
    // opFor gets the state itself and can change its dirty stamps. Comparing the text before and
    // after finds such changes, and storing them lets a repeated attempt keep the same stamps
    // without a write for every unchanged entity.
    const stamps = JSON.stringify(state.dirty);
    const op = opFor(withHeldDependencies(local, state, leaving), state, times);
    if (JSON.stringify(state.dirty) !== stamps) store.putEntity(db, state);
    return op;
  }

  /**
   * The version holds the time of the last change, so another edit that is still too large is
   * reported anew. The set lives in memory, so a restart also reports again.
   */
  private tellTooLarge(projectId: number, ref: string, version: string): void {
    if (this.toldTooLarge.has(version)) return;
    this.toldTooLarge.add(version);
    store.appendLog(this.deps.db, projectId, `${ref} is too large to be synced`);
    const body = `${ref} is larger than ${SYNC_LIMITS.maxEntityFieldsBytes / 1024} KB, so your other computers do not get its newest text. Shorten it or split it up.`;
    this.deps.onFinding?.(projectId, `${ref} is too large to be synced`, body);
  }

  /** In the order in which they were made, children first. */
  private deletions(projectId: number, synced: number, sent: ReadonlySet<string>): PushOp[] {
    const { db } = this.deps;
    // The filter also tidies up: a tombstone without a state is removed on the way. One whose
    // creation is in this round stays but is not sent yet; a later round finds its state and sends
    // it.
    const waiting = store.listTombstones(db, projectId).filter(({ entityType, entityId }) => {
      const state = store.getEntity(db, entityType, entityId);
      // Nobody else ever knew it, unless it was deleted while its creation was on its way.
      if (!state && !sent.has(entityId)) store.deleteTombstone(db, entityType, entityId);
      return state !== null && !state.pendingDelete;
    });
    const allowed = this.applyDeleteHold(projectId, waiting.length, synced);
    // With 5 waiting and 3 allowed, the first 3 go out and the other 2 keep their tombstones for a
    // later round.
    return waiting
      .slice(0, allowed)
      .map(({ entityType, entityId }) => ({ entityType, entityId, kind: 'delete' }));
  }

  /**
   * Runs even when nothing is waiting, so that the stored hold follows the present number. The log
   * gets a line when the held number rises from 0, not when it grows from 12 to 15.
   */
  private applyDeleteHold(projectId: number, pending: number, synced: number): number {
    const { db } = this.deps;
    const { deleteHold: known } = store.getProject(db, projectId)!;
    const { hold, allowed, limit } = judgeDeletions(known, { pending, synced, now: this.now() });
    if (!isSameValue(hold, known)) store.updateProject(db, projectId, { deleteHold: hold });
    if (hold.held > 0 && known.held === 0) {
      const line = `holding ${hold.held} deletions for confirmation (limit ${limit} an hour)`;
      store.appendLog(db, projectId, line);
    }
    return allowed;
  }

  private async push({ projectId, remoteId }: LinkedProject, batch: PushBatch): Promise<void> {
    const { db, client } = this.deps;
    store.freezeBatch(db, projectId, batch); // before it leaves: it is sent again unchanged until it is answered
    try {
      const { body } = await client.push(remoteId, batch);
      this.adjustClock(body.now);
      // Settling and dropping the batch belong together. If the batch went first, a crash would
      // lose the answer; if it stayed after settling, it would be sent again and its deletions
      // counted twice in the window.
      db.transaction(() => {
        this.settle(projectId, batch.ops, body);
        store.deleteFrozenBatch(db, projectId);
      })();
    } catch (error) {
      // Refused for good, it was never taken. The next pass makes a new one.
      const isRefused = error instanceof SyncHttpError && error.kind === 'terminal' && error.status !== 404;
      // After other errors, a 404 among them, the batch stays frozen and the next pass begins by
      // sending it again.
      if (isRefused) store.deleteFrozenBatch(db, projectId);
      throw error;
    }
  }

  private settle(projectId: number, ops: readonly PushOp[], { results, conflicts }: PushAnswer): void {
    const { db } = this.deps;
    // Results are matched by entity id, not by position. An operation without a result is treated
    // as 'noop' with no fields.
    const answers = new Map(results.map((result) => [result.entityId, result]));
    for (const op of ops) {
      const { entityType, entityId } = op;
      const { status, fields, entity } = answers.get(entityId) ?? {
        status: 'noop',
        fields: {},
        entity: null,
      };
      const known = store.getEntity(db, entityType, entityId);
      if (op.kind === 'delete') {
        // Before forget, because the values to be filed are in this state.
        if (known) this.fileUnseen(known, entity);
        this.applier.forget(entityType, entityId);
      } else if (status === 'unknown') {
        // Without a state, operationFor makes an operation for the whole entity in the next round.
        store.deleteEntity(db, entityType, entityId); // goes up again as a new one
      } else {
        const state = known ?? newState(projectId, { entityType, entityId, ref: op.ref ?? '' });
        settleFields(state, op.fields, fields);
        for (const { hlc } of Object.values(fields)) this.clock.see(hlc);
        if (entity) takeIn(state, entity);
        // An earlier pendingDelete with its own reason is kept.
        if (status === 'deleted') state.pendingDelete ??= { reason: 'pending' };
        store.putEntity(db, state);
      }
    }
    for (const record of conflicts) store.upsertServerConflict(db, projectId, record);
    const deleted = ops.filter(({ kind }) => kind === 'delete').length;
    if (deleted === 0) return;
    const { deleteHold } = store.getProject(db, projectId)!;
    // Adds one time for each deletion in the batch, whatever its result: 3 deletions add the
    // present time three times. judgeDeletions gets this window as part of the known hold.
    const window = [...deleteHold.window, ...Array<number>(deleted).fill(this.now())];
    store.updateProject(db, projectId, { deleteHold: { ...deleteHold, window } });
  }

  /** Others had changed it before it was deleted here, and nobody here has seen that. */
  private fileUnseen(state: store.SyncEntityState, entity: WireEntity | null): void {
    // Taken in as not deleted, so that its newer fields reach the inbox as values. This changed
    // state is used for filing and is not stored.
    if (entity) takeIn(state, { ...entity, deleted: false });
    const title = state.inbox['title'] ?? state.base['title'];
    this.applier.filer.fileLostValues(state, state.inbox, title?.value);
  }

  /** For a person's edit, at once: afterwards nothing tells when it was made. */
  noteLocalChange(projectId: number, entityType: BacklogEntityType, entityId: string): void {
    const { db } = this.deps;
    if (!store.getProject(db, projectId)?.remoteProjectId) return;
    const state = store.getEntity(db, entityType, entityId);
    const local = state && readEntityProjection(db, projectId, entityType, entityId);
    if (!local) return;
    let hasChanged = false;
    for (const field of SYNCED_FIELDS[entityType]) {
      const value = local.fields[field];
      // A value equal to the agreed one or to the one already stamped is no new edit. With base
      // 'A' and dirty 'B', saving 'B' again keeps the old stamp, while 'C' gets a new one.
      const isKnown = [state.base[field], state.dirty[field]].some(
        (known) => known && isSameValue(known.value, value),
      );
      if (isKnown) continue;
      state.dirty[field] = { value, hlc: this.clock.next() };
      hasChanged = true;
    }
    if (!hasChanged) return;
    store.putEntity(db, state);
    // No pass is running that would store the clock at its end, so a restart could otherwise give
    // out an earlier stamp.
    this.persistClock();
  }

  // ---- deletions that wait for a person

  approveHeldDeletes(projectId: number): void {
    const { db } = this.deps;
    const hold = store.getProject(db, projectId)?.deleteHold;
    if (!hold || hold.held === 0) return;
    store.updateProject(db, projectId, { deleteHold: { ...hold, approveNext: true } });
    store.appendLog(db, projectId, `${hold.held} held deletions confirmed`);
  }

  /** Makes again what was deleted here, as it was last agreed on. Answers how many there were. */
  async restoreHeldDeletes(projectId: number): Promise<number> {
    const { db } = this.deps;
    const restored = new Set<string>();
    db.transaction(() => {
      for (const state of store.eachEntity(db, projectId)) {
        const fields = SYNCED_FIELDS[state.entityType];
        // Leaves out what the service has deleted too, and what lacks a complete set of agreed
        // values from which it could be made again.
        if (state.pendingDelete || !store.hasKnownBase(state, fields)) continue;
        if (readEntityProjection(db, projectId, state.entityType, state.entityId)) continue;
        for (const field of fields) {
          const agreed = state.base[field];
          if (!agreed) continue;
          // An agreed value without a stamp gets one now, which is why the clock is stored after
          // the transaction.
          const hlc = agreed.hlc || this.clock.next();
          // What others have changed meanwhile waits there already, and is newer.
          state.inbox[field] ??= { value: agreed.value, v: agreed.v, hlc, reason: 'pending' };
          delete state.base[field];
        }
        // Edits that were not yet agreed on when the entity was deleted are dropped here; it comes
        // back with the agreed values and whatever waits in the inbox.
        store.putEntity(db, { ...state, dirty: {} });
        store.deleteTombstone(db, state.entityType, state.entityId);
        restored.add(state.entityId);
      }
      const hold = store.getProject(db, projectId)?.deleteHold;
      if (hold) store.updateProject(db, projectId, { deleteHold: { ...hold, held: 0, approveNext: false } });
    })();
    this.persistClock();
    // The values are already stored in the inbox, so if this is interrupted, the next pass applies
    // them.
    await this.applier.applyInbox(projectId);
    // After applyInbox, because a dependency needs the restored task to exist again.
    await this.restoreDependencies(projectId, restored);
    store.appendLog(db, projectId, `restored ${restored.size} held deletions`);
    return restored.size;
  }

  /** Whoever waited for what has come back waits again. */
  private async restoreDependencies(projectId: number, restored: ReadonlySet<string>): Promise<void> {
    const { db, router } = this.deps;
    const breaths = new Breaths();
    for (const state of store.eachEntity(db, projectId)) {
      await breaths.take();
      const local = readEntityProjection(db, projectId, state.entityType, state.entityId);
      const whole = local && withHeldDependencies(local, state, restored);
      if (!whole || isSameValue(whole.fields['depends_on'], local.fields['depends_on'])) continue;
      const dependsOn = (whole.fields['depends_on'] as Dependency[]).map(({ id, kind }) => ({
        taskId: id,
        kind,
      }));
      // Nothing is awaited between reading the entity and this call, so the version expected is
      // the one the dependencies were compared with.
      const { version: expectedVersion } = findEntityById(db, state.entityId, 'task')!.row;
      const change = { actor: REMOTE_ACTOR, entityType: 'task', taskId: state.entityId } as const;
      await router.applyChange(projectId, { ...change, expectedVersion, remote: { dependsOn } });
    }
  }

  // ---- a database or a service that went back in time

  /** The database here is older than what was synced; the next pass fetches what it lacks. */
  resumeAfterRewind(projectId: number): void {
    // Touches only a rewound project. The cursor stays as it is, and the flag makes the first page
    // of the next pull ask for a reset.
    const { db } = this.deps;
    if (store.getProject(db, projectId)?.status !== 'rewound') return;
    store.updateProject(db, projectId, { status: 'pending', statusDetail: null, resetNextPull: true });
  }

  private async forgetVersions(projectId: number): Promise<void> {
    const { db } = this.deps;
    // Stored before anything else: should the pass break off, the next one finds an epoch that
    // differs from the service's and starts the restore again from cursor 0.
    store.updateProject(db, projectId, { epoch: RESTORING, cursor: 0, resetNextPull: true });
    store.forgetConflictSeqs(db, projectId);
    const breaths = new Breaths();
    for (const { entityType, entityId } of store.eachEntity(db, projectId)) {
      // Read again, because the await below lets other work change or remove an entity while the
      // loop runs.
      const state = store.getEntity(db, entityType, entityId);
      if (!state) continue;
      for (const agreed of Object.values(state.base)) agreed.v = -1;
      // Inbox and pendingDelete came from the service as it was before and no longer count. Agreed
      // values and edits from here stay.
      store.putEntity(db, { ...state, inbox: {}, pendingDelete: null });
      await breaths.take();
    }
  }

  /** Its values replace those of this computer, which are kept in a file before anything is written. */
  private async followRestored(projectId: number, seen: ReadonlySet<string>): Promise<void> {
    const { db } = this.deps;
    const discarded: unknown[] = [];
    const replaced: store.SyncEntityState[] = [];
    for (const state of store.eachEntity(db, projectId)) {
      const { entityType, entityId, ref } = state;
      const local = readEntityProjection(db, projectId, entityType, entityId);
      if (!seen.has(entityId)) {
        // Done at once, before the export, since no value of this computer is given up by it.
        store.deleteEntity(db, entityType, entityId); // goes up again as a new one
      } else if (local && state.pendingDelete) {
        discarded.push({ entityType, entityId, ref, deleted: true, fields: local.fields });
      } else if (local) {
        // Fields that the projection here does not have are left out, as there is no value here to
        // lose.
        const differing = Object.entries(state.inbox).filter(
          ([field, { value }]) => field in local.fields && !isSameValue(local.fields[field], value),
        );
        for (const [field] of differing) {
          discarded.push({ entityType, entityId, ref, field, value: local.fields[field] });
          // Makes the value here look agreed, so that it is not sent as an edit against the
          // restored one. With 'B' here and 'A' in the inbox, 'B' is exported and becomes the
          // base, and applyInbox then brings 'A'.
          state.base[field] = { value: local.fields[field], v: 0, hlc: '' };
        }
        if (differing.length > 0) replaced.push(state);
      }
    }
    // If the export throws, the changed states below are not stored and the values here are not
    // overwritten. The marker set by forgetVersions makes the next pass do it all again.
    if (discarded.length > 0) await this.exportDiscarded(projectId, discarded);
    for (const state of replaced) store.putEntity(db, state);
  }

  private async exportDiscarded(projectId: number, discarded: readonly unknown[]): Promise<void> {
    const { db, restoreExportDir, onFinding } = this.deps;
    let where = 'not written (no export directory configured)';
    if (restoreExportDir) {
      await mkdir(restoreExportDir, { recursive: true });
      // Colons and dots become hyphens, because Windows does not allow a colon in a file name.
      const time = new Date(this.now()).toISOString().replace(/[:.]/g, '-');
      where = join(restoreExportDir, `sync-restore-${time}.json`);
      await writeFile(where, JSON.stringify({ projectId, discarded }, null, 2));
    }
    const { length } = discarded;
    store.appendLog(db, projectId, `server restore discarded ${length} local values: ${where}`);
    onFinding?.(
      projectId,
      'Sync server was restored',
      `The sync server was restored from a backup, so its state replaced this machine's for ${length} value(s). The values this machine had are saved in ${where}.`,
    );
  }

  // ---- conflicts

  async uploadConflicts(projectId: number, remoteId: string): Promise<void> {
    const { db, client } = this.deps;
    // Uploads come before resolutions. A resolution that arrived before its conflict could be
    // answered with 404, which the second loop takes to mean that the service has forgotten it.
    for (const record of store.listPendingUploads(db, projectId)) {
      const { id, kind, entityId, entityRef, entityTitle, field, current, other, extra } = record;
      const payload = { entityRef, entityTitle, field, current, other, extra };
      // The limit is in bytes, so the UTF-8 length is measured: 'é' counts as 2, though it is one
      // character.
      if (Buffer.byteLength(JSON.stringify(payload)) > SYNC_LIMITS.maxConflictPayloadBytes) {
        store.keepConflictHere(db, id);
        continue;
      }
      const { body } = await client.fileConflict(remoteId, { id, kind, entityId, payload });
      store.upsertServerConflict(db, projectId, body.conflict);
    }
    for (const { id, resolution } of store.listPendingResolutions(db, projectId)) {
      try {
        const { body } = await client.resolveConflict(remoteId, id, resolution);
        // The answer is stored and the waiting resolution cleared together. A crash before that
        // leaves it waiting, and it is sent again.
        db.transaction(() => {
          store.upsertServerConflict(db, projectId, body.conflict);
          store.setPendingResolution(db, id, null);
        })();
      } catch (error) {
        if (!(error instanceof SyncHttpError && error.status === 404)) throw error;
        store.closeConflictLocally(db, id, resolution); // the service has forgotten it long ago
      }
    }
  }

  // ---- whether all hold the same

  /** What the service should have, with fields that only newer programs know. */
  async syncedState(projectId: number): Promise<SyncedState[]> {
    const { db } = this.deps;
    const states: SyncedState[] = [];
    const breaths = new Breaths();
    for (const portion of projectionInPortions(db, projectId)) {
      for (const { entityType, entityId, fields } of portion) {
        const state = store.getEntity(db, entityType, entityId);
        // Something never synced is left out, since the service cannot have it yet.
        if (!state) continue;
        const { ref, base } = state;
        const agreed = Object.entries(base).map(([field, { value }]) => [field, value]);
        // The values here come last and win. Base { title: 'A', x: 1 } with { title: 'B' } here
        // gives { title: 'B', x: 1 }, so an edit not yet sent already counts.
        states.push({ entityId, entityType, ref, fields: { ...Object.fromEntries(agreed), ...fields } });
      }
      await breaths.take();
    }
    return states;
  }

  /** `isUnchanged` tells whether nothing was edited since the call: what was read before and after would not fit. */
  async checksum(projectId: number, isUnchanged = () => true): Promise<string> {
    const { db, client } = this.deps;
    const project = store.getProject(db, projectId);
    // Answers 'skipped' without a link and 'edited' after a change during hashing, both without a
    // request. Otherwise the answer is the service's own status.
    if (!project?.remoteProjectId) return 'skipped';
    const hash = await projectionHash(await this.syncedState(projectId));
    if (!isUnchanged()) return 'edited';
    return (await client.checksum(project.remoteProjectId, { atSeq: project.cursor, hash })).body.status;
  }

  /**
   * Turns an error into an outcome, so that one failing project does not throw at the caller, and
   * records it in the log.
   */
  private handleFailure(projectId: number, error: unknown): PassOutcome {
    const { db } = this.deps;
    const fail = (status: store.SyncProjectStatus, statusDetail: string) =>
      store.updateProject(db, projectId, { status, statusDetail });
    if (!(error instanceof SyncHttpError)) {
      const message = errorMessage(error);
      store.appendLog(db, projectId, `sync failed: ${message}`);
      fail('error', message);
      return { status: 'failed', error: error instanceof Error ? error : new Error(message) };
    }
    const { kind, status, code } = error;
    store.appendLog(db, projectId, `sync failed: ${status} ${code}`);
    const pause = (reason: Exclude<PauseReason, 'revoked'>): PassOutcome => {
      fail(reason, code);
      return { status: 'paused', reason };
    };
    if (kind === 'rewound' || kind === 'upgrade_required') return pause(kind);
    // The stored status stays as it was; the log line and the outcome are all that tell of it.
    if (kind === 'revoked') return { status: 'paused', reason: 'revoked' };
    // HTTP 507 means insufficient storage. It is looked for by number, after the kinds that have a
    // pause of their own.
    if (status === 507) return pause('storage_full');
    fail('error', `${status} ${code}`);
    return { status: 'failed', error };
  }

  /**
   * A service time 30 seconds later than the time here gives 30000, and a computer that is ahead
   * gets a negative number. Set anew from each head or push answer.
   */
  private adjustClock(serviceNow: number): void {
    this.aheadMs = serviceNow - this.now();
  }

  private persistClock(): void {
    // The constructor reads this value back as the clock's starting point.
    store.setLastHlc(this.deps.db, this.clock.last);
  }
}
