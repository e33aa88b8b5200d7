/*
 * Stores, changes, commits and clears away the artifacts of runs, and reads them back from two
 * places: the table and the project's store of copies. A change enters through `apply`, waits for
 * its turn in the project's queue, and writes its row together with an entity event in one
 * transaction; listeners hear of it after that. Committing marks the row and then tries to move it
 * into the store, which deletes the row once the copy exists. Where that fails, a later differing
 * report or the reaping of the run tries again. Reads do not queue; they merge rows with copies,
 * and a row hides the copy of the same document.
 */
import { randomBytes } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { rm } from 'node:fs/promises';
import {
  ARTIFACT_RENDER_MODE,
  ARTIFACTS_PER_IDEA,
  type Artifact,
  type ArtifactChangedEvent,
  type ArtifactType,
} from '../../../shared/types/artifacts';
import type { DatabaseLike } from '../../../shared/types/seams';
import { statement } from '../database/statement';
import { SerialQueues } from '../utils/serialQueues';
import {
  loadCommittedSnapshots,
  snapshotCommittedArtifact,
  snapshotManifestToArtifact,
} from './artifactSnapshots';
import {
  type ArtifactChange,
  ArtifactError,
  type CommitArtifact,
  type CreateArtifact,
  contentAfter,
  findRepeated,
  findReported,
  listChanges,
  refuseInvalid,
  type UpdateArtifact,
} from './artifacts/artifactChanges';
import {
  type ArtifactRun,
  changeArtifact,
  deleteArtifact,
  insertArtifact,
  markCommitted,
  type StoredArtifact,
  selectArtifact,
  selectArtifactRun,
  selectArtifactsOfRun,
  selectRunIdsOfSession,
  stampReport,
  toArtifact,
} from './artifacts/artifactTable';
import { type CurrentPrototype, comparePrototypes, isPrototype } from './artifacts/currentPrototype';
import { appendEntityEvent } from './entityEvents';
import { emitGuarded } from './rpc/events';

export type { ArtifactChange, ArtifactErrorCode, CreateArtifact } from './artifacts/artifactChanges';
export type { CurrentPrototype } from './artifacts/currentPrototype';
export { ArtifactError };

/** One channel per project, each with the committed changes of its artifacts in their order. */
export const artifactChangeEvents = new EventEmitter().setMaxListeners(0);

/**
 * Listeners have to build the name here too, since `announce` emits on it: project 1 has
 * "artifacts-project-1".
 */
export function artifactProjectChannel(projectId: number): string {
  return `artifacts-project-${projectId}`;
}

export interface ArtifactPlaces {
  /** Where a project keeps what was committed. Without one, committed artifacts stay with their run. */
  resolveCommitStore?: (projectId: number) => string | null;
  /** Where a run has the files of its artifacts. */
  resolveRunFolder?: (runId: string) => string;
}

/**
 * The one writer of what runs leave for people. An artifact lies with its run until somebody commits it; then its
 * project has a copy, and readers do not notice the difference. The changes of a project run one after the other.
 */
export class ArtifactRouter {
  private static instance: ArtifactRouter | undefined;
  /**
   * Keyed by project id. Changes read a row, may await the copying of files, and write afterwards;
   * without a queue, two reports could both find no row and insert twice.
   */
  private readonly queues = new SerialQueues<number>();

  private constructor(
    private readonly db: DatabaseLike,
    private readonly places: ArtifactPlaces,
  ) {}

  /**
   * A second call puts a new router in place, with queues of its own.
   */
  static initialize(db: DatabaseLike, places: ArtifactPlaces = {}): ArtifactRouter {
    ArtifactRouter.instance = new ArtifactRouter(db, places);
    return ArtifactRouter.instance;
  }

  static getInstance(): ArtifactRouter {
    if (ArtifactRouter.instance) return ArtifactRouter.instance;
    throw new Error('ArtifactRouter has not been initialized.');
  }

  /**
   * For a "create" the answer may be the id of an artifact that was there before. Refusals reject
   * the promise, and the change then writes nothing.
   */
  apply(projectId: number, change: ArtifactChange): Promise<{ artifactId: string }> {
    return this.inProjectOrder(projectId, async () => {
      // `report` validates for itself, because it first looks for a repeat, which needs no
      // validation.
      if (change.op === 'create') return { artifactId: await this.report(projectId, change) };
      refuseInvalid(change);
      if (change.op === 'update') this.update(projectId, change);
      else await this.commit(projectId, change);
      return { artifactId: change.artifactId };
    });
  }

  /** What the run holds and what the project has kept of it. Where both have the same, the run's counts. */
  async listForRun(
    projectId: number,
    runId: string,
    { committed }: { committed?: boolean } = {},
  ): Promise<Artifact[]> {
    const live = selectArtifactsOfRun(this.db).all(runId).map(toArtifact);
    // Compared as documents, not by id: a report made after the copying has a new id but still
    // supersedes the copy.
    const kept = (await this.loadKept(projectId, runId)).filter(
      (snapshot) => !live.some((artifact) => isSameDocument(artifact, snapshot)),
    );
    // The times are ISO strings in UTC, which sort as text in the order of time. Equal times keep
    // rows before copies, as the sort is stable.
    return [...live, ...kept]
      .filter((artifact) => committed === undefined || artifact.committed === committed)
      .sort((one, other) => (one.createdAt < other.createdAt ? -1 : one.createdAt > other.createdAt ? 1 : 0));
  }

  /**
   * Sorted within each run only; the runs follow one another as the query returns them.
   */
  async listForSession(projectId: number, sessionId: string): Promise<Artifact[]> {
    const runs = selectRunIdsOfSession(this.db).all(sessionId, projectId);
    return (await Promise.all(runs.map(({ id }) => this.listForRun(projectId, id)))).flat();
  }

  /** What the project has kept is found by its run and type. */
  async getById(artifactId: string, runId?: string, atype?: ArtifactType): Promise<Artifact | null> {
    const row = selectArtifact(this.db).get(artifactId);
    if (row) return toArtifact(row);
    // Both are needed: the run leads to the project and so to its store, and the type says where
    // to look there.
    const run = runId && atype ? selectArtifactRun(this.db).get(runId) : undefined;
    if (!run) return null;
    const kept = await this.loadKept(run.project_id, run.id, atype);
    // Such a type has one copy per run, so the id of a replaced copy still leads to the present
    // one. With several ideas the first copy might be another idea's document, so there the id has
    // to match.
    const isOnlyOne = !ARTIFACTS_PER_IDEA.includes(atype!);
    return kept.find(({ id }) => id === artifactId) ?? (isOnlyOne ? kept[0] : undefined) ?? null;
  }

  /** The prototype that people see when they look at these runs. */
  async findCurrentPrototype(runIds: readonly string[]): Promise<CurrentPrototype | null> {
    const live = runIds
      .flatMap((runId) => selectArtifactsOfRun(this.db).all(runId))
      .map((row) => ({ ...toArtifact(row), revision: row.revision }));
    const best = findPrototype(live);
    // A row with a payload wins without a look into the store. One without it has nothing to show
    // yet, so a kept prototype goes first and the row is only the fallback.
    if (best?.payloadJson) return best;
    const kept = await Promise.all(
      runIds.map(async (runId) => {
        const run = selectArtifactRun(this.db).get(runId);
        return run ? this.loadKept(run.project_id, runId) : [];
      }),
    );
    // A copy has no row to hold its revision, so it is counted from the events, which outlive the
    // row. Created, updated once and committed gives 1 + 1 = 2. COUNT returns a row even for no
    // events, hence the `!`.
    const withRevisions = kept.flat().map((artifact) => ({
      ...artifact,
      revision: 1 + countUpdates(this.db).get(artifact.id)!.count,
    }));
    return findPrototype(withRevisions) ?? best;
  }

  /**
   * Clears away what nobody has kept of a run that is over. An artifact that was to be kept, but could not be copied
   * into its project, stays, and so do its files.
   */
  reapForRun(projectId: number, runId: string): Promise<{ deleted: string[] }> {
    return this.inProjectOrder(projectId, async () => {
      const rows = selectArtifactsOfRun(this.db).all(runId);
      // Another attempt for what could not be copied at its commit. It has to come before the
      // folder is removed, as the files are copied from there.
      for (const row of rows) if (row.committed) await this.capture(projectId, row);
      const unwanted = rows.filter((row) => !row.committed);
      // All of them go or none, and listeners hear of it only once they are gone.
      this.db.transaction(() => {
        for (const { id } of unwanted) deleteArtifact(this.db).run(id);
      })();
      for (const row of unwanted) this.announce(projectId, 'deleted', row, null);
      // Asked anew, since each successful copy has deleted its row. Any row left may still need
      // the files.
      if (selectArtifactsOfRun(this.db).all(runId).length === 0) {
        const folder = this.places.resolveRunFolder?.(runId);
        // `force` lets a folder that does not exist pass without an error.
        if (folder) await rm(folder, { recursive: true, force: true });
      }
      return { deleted: unwanted.map(({ id }) => id) };
    });
  }

  /** Making the same report again is how artifacts are refreshed. */
  private async report(projectId: number, change: CreateArtifact): Promise<string> {
    const repeated = findRepeated(this.db, projectId, change);
    // A repeat gets its time stamped and nothing else: no event, no announcement, and no check of
    // payload or run.
    if (repeated) {
      stampReport(this.db).run(new Date().toISOString(), repeated);
      return repeated;
    }
    refuseInvalid(change);
    const run = this.requireRun(projectId, change.runId);
    const stored = findReported(this.db, change);
    if (!stored) return this.insert(run, change);
    const isChanged = listChanges(contentOf(stored), contentAfter(stored, change)).length > 0;
    // It was to be kept as it was, so one more attempt comes before the change.
    if (stored.committed && isChanged && (await this.capture(projectId, stored)))
      return this.insert(run, change);
    this.change(projectId, stored, change);
    return stored.id;
  }

  private insert(run: ArtifactRun, change: CreateArtifact): string {
    const { atype, label, actor, payloadJson = null, sourceRef = null, stepOrigin = null } = change;
    // Twelve random bytes make 24 hexadecimal digits after the prefix.
    const id = `art_${randomBytes(12).toString('hex')}`;
    const now = new Date().toISOString();
    // Row and event are written together, so the history of an artifact cannot lack its creation.
    this.db.transaction(() => {
      insertArtifact(this.db).run({
        id,
        run_id: run.id,
        session_id: run.session_id,
        atype,
        label,
        step_origin: stepOrigin,
        mode: ARTIFACT_RENDER_MODE[atype],
        payload_json: payloadJson,
        source_ref: sourceRef,
        created_at: now,
      });
      const changes = listChanges(null, { label, payload: payloadJson });
      appendEntityEvent(this.db, 'artifact', id, { kind: 'created', actor, runId: run.id, changes, now });
    })();
    this.announceStored(run.project_id, 'created', id);
    return id;
  }

  private update(projectId: number, change: UpdateArtifact): void {
    this.change(projectId, this.requireArtifact(projectId, change.artifactId), change);
  }

  /** Without a difference nobody hears of it, or every step would make all documents look new. */
  private change(projectId: number, stored: StoredArtifact, change: CreateArtifact | UpdateArtifact): void {
    const { id, run_id: runId } = stored;
    const now = new Date().toISOString();
    const content = contentAfter(stored, change);
    const changes = listChanges(contentOf(stored), content);
    const isReport = change.op === 'create';
    this.db.transaction(() => {
      // Stamped even when nothing differs, so the time of the latest report is kept without making
      // news.
      if (isReport) stampReport(this.db).run(now, id);
      if (changes.length === 0) return;
      // A report marks the artifact as new unless it says otherwise; an update leaves the mark as
      // it stands.
      const isNew = isReport ? Number(change.isNew ?? true) : stored.is_new;
      changeArtifact(this.db).run({ id, ...content, isNew: isNew ? 1 : 0 });
      const { actor } = change;
      appendEntityEvent(this.db, 'artifact', id, { kind: 'updated', actor, runId, changes, now });
    })();
    if (changes.length > 0) this.announceStored(projectId, 'updated', id);
  }

  private async commit(projectId: number, { artifactId: id, actor }: CommitArtifact): Promise<void> {
    const row = this.requireArtifact(projectId, id);
    // Reached only while the row is in the table. Once it has been copied and deleted,
    // `requireArtifact` answers "not_found" instead.
    if (row.committed) throw new ArtifactError('already_committed', `"${row.label}" is kept already.`);
    const now = new Date().toISOString();
    this.db.transaction(() => {
      markCommitted(this.db).run(now, id);
      // Not "updated": those events count the revisions of a prototype that has left the table.
      const changes = [{ field: 'committed', from: false, to: true }];
      const event = { kind: 'committed', actor, runId: row.run_id, changes, now };
      appendEntityEvent(this.db, 'artifact', id, event);
    })();
    // Built in memory because `capture` may delete the row, after which it could not be read back
    // for the announcement.
    const committed: StoredArtifact = { ...row, committed: 1, committed_at: now };
    // A false result is no failure of the commit: the row stays, marked as committed, for a later
    // attempt.
    await this.capture(projectId, committed);
    this.announce(projectId, 'updated', row, toArtifact(committed));
  }

  /** From then on the artifact lies in the project alone. False when it could not be copied whole. */
  private async capture(projectId: number, row: StoredArtifact): Promise<boolean> {
    const store = this.places.resolveCommitStore?.(projectId);
    // Without a store the row is left as it is, and callers go on with it.
    if (!store) return false;
    const runFolder = this.places.resolveRunFolder?.(row.run_id) ?? null;
    if (!(await snapshotCommittedArtifact(store, runFolder, row))) return false;
    // Only after the copy is complete, so that the artifact is always in at least one of the two
    // places.
    deleteArtifact(this.db).run(row.id);
    return true;
  }

  private async loadKept(projectId: number, runId: string, atype?: ArtifactType): Promise<Artifact[]> {
    const store = this.places.resolveCommitStore?.(projectId);
    return store ? (await loadCommittedSnapshots(store, runId, atype)).map(snapshotManifestToArtifact) : [];
  }

  private requireRun(projectId: number, runId: string): ArtifactRun {
    const run = selectArtifactRun(this.db).get(runId);
    if (!run) throw new ArtifactError('run_not_found', `There is no run ${runId}.`);
    if (run.project_id === projectId) return run;
    throw new ArtifactError('wrong_project', `Run ${runId} belongs to another project.`);
  }

  /**
   * An artifact knows its project only through its run, so the run is checked as well.
   */
  private requireArtifact(projectId: number, artifactId: string): StoredArtifact {
    const row = selectArtifact(this.db).get(artifactId);
    if (!row) throw new ArtifactError('not_found', `There is no artifact ${artifactId}.`);
    this.requireRun(projectId, row.run_id);
    return row;
  }

  /**
   * For use after the transaction and while the row exists. Reading it back gives listeners what
   * was stored, not what was asked for.
   */
  private announceStored(projectId: number, action: 'created' | 'updated', id: string): void {
    const row = selectArtifact(this.db).get(id)!;
    this.announce(projectId, action, row, toArtifact(row));
  }

  /**
   * After a deletion `artifact` is null, so the ids and the type travel separately.
   */
  private announce(
    projectId: number,
    action: ArtifactChangedEvent['action'],
    { id: artifactId, run_id: runId, atype }: StoredArtifact,
    artifact: Artifact | null,
  ): void {
    const sessionId = selectArtifactRun(this.db).get(runId)?.session_id ?? null;
    const event: ArtifactChangedEvent = { projectId, runId, sessionId, action, artifactId, atype, artifact };
    emitGuarded(artifactChangeEvents, artifactProjectChannel(projectId), event);
  }

  /**
   * Projects do not wait for each other. A task must not await another one of its own project,
   * which could start only after it.
   */
  private inProjectOrder<Result>(projectId: number, task: () => Promise<Result>): Promise<Result> {
    return this.queues.of(projectId).add(task);
  }
}

/**
 * Only "updated" counts. A commit is recorded under a kind of its own and so does not raise the
 * revision.
 */
const countUpdates = statement<[id: string], { count: number }>(`
  SELECT COUNT(*) AS count FROM entity_events
  WHERE entity_type = 'artifact' AND entity_id = ? AND kind = 'updated'`);

/**
 * Gives a row the field names that `contentAfter` uses, so that `listChanges` can compare the two.
 */
function contentOf({ label, payload_json: payload }: StoredArtifact) {
  return { label, payload };
}

/**
 * Two documents of a per-idea type are the same only if their `sourceRef` matches: `ide_1` and
 * `ide_2` stand side by side. For other types the type alone decides. Callers compare within one
 * run.
 */
function isSameDocument(one: Artifact, other: Artifact): boolean {
  if (one.atype !== other.atype) return false;
  return !ARTIFACTS_PER_IDEA.includes(one.atype) || one.sourceRef === other.sourceRef;
}

function findPrototype(artifacts: readonly (Artifact & { revision: number })[]): CurrentPrototype | null {
  // `filter` makes a new array, so sorting leaves the caller's untouched. The comparison puts the
  // best one first.
  const [best] = artifacts.filter(({ atype }) => isPrototype(atype)).sort(comparePrototypes);
  // The second test narrows the type for the compiler, which does not carry it over from the
  // filter.
  if (!best || !isPrototype(best.atype)) return null;
  const { id: artifactId, runId, atype, revision, payloadJson, committed } = best;
  return { artifactId, runId, atype, revision, payloadJson, committed };
}
