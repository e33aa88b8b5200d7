/*
 * Holds projects, their entities, conflicts and claims in memory and decides what a pushed edit
 * does to them. A push runs each op through apply, which settles every field by version and clock
 * and may store conflict records. Each change takes the next number from the project's maxSeq, and
 * changes pages through entities and conflicts by that number. Answers are mostly copied, so that
 * callers do not hold the stored objects. A restore brings back saved data but gives out new
 * epochs and far higher versions.
 */
import { createHash, randomUUID } from 'node:crypto';
import { compareHlc, formatHlc } from '../../../main/src/services/remoteSync/hlc';
import type { BacklogEntityType } from '../../../shared/types/backlog';
import {
  type ChangesPage,
  type ClaimAnswer,
  type ConflictRecord,
  type PushAnswer,
  type PushBatch,
  type PushedField,
  type PushOp,
  type PushResult,
  type RemoteProject,
  SYNC_LIMITS,
  type WireClaim,
  type WireEntity,
  type WireField,
} from '../../../shared/types/remoteSyncWire';
import { canonicalJsonStringify } from '../../../shared/utils/canonicalJson';
import type { CloudDeviceEntry } from './accounts';
import { CloudRefusal } from './refusal';

/** One computer's word on it: numbers above all that the service has ever given out. */
const VERSIONS_OF_A_RESTORE = 1e9;
const HOUR_MS = 3_600_000;

interface StoredProject extends RemoteProject {
  accountId: string;
  /** Counts changes of entities and of conflict records alike. */
  maxSeq: number;
  entities: Map<string, WireEntity>;
  conflicts: Map<string, ConflictRecord>;
  /** By batch id, so that a batch counts once. */
  answers: Map<string, PushAnswer>;
  /** How far each device has shown that it has pulled. */
  proven: Map<string, number>;
}

interface SyncData {
  epochs: Map<string, string>;
  /**
   * How often data was restored. It raises the lowest version that arbitrate gives out.
   */
  restores: number;
  projects: Map<string, StoredProject>;
  claims: Map<string, WireClaim & { accountId: string }>;
  /** When each device has deleted something. */
  deletions: Map<string, number[]>;
}

/** The rules of the sync service, without HTTP. */
export class SyncRules {
  private data: SyncData = {
    epochs: new Map(),
    restores: 0,
    projects: new Map(),
    claims: new Map(),
    deletions: new Map(),
  };

  constructor(private readonly now: () => number = Date.now) {}

  /**
   * Made on the first request and then kept. A restore forgets it, so the next request shows a
   * different one.
   */
  epochOf(accountId: string): string {
    const known = this.data.epochs.get(accountId) ?? randomUUID();
    this.data.epochs.set(accountId, known);
    return known;
  }

  head({ accountId }: CloudDeviceEntry) {
    const projects = this.listProjects(accountId).map(({ id }) => [id, this.data.projects.get(id)!.maxSeq]);
    const claims = [...this.data.claims.values()].filter((claim) => claim.accountId === accountId);
    return { now: this.now(), projects: Object.fromEntries(projects), claims };
  }

  listProjects(accountId: string): RemoteProject[] {
    return [...this.data.projects.values()]
      .filter((project) => project.accountId === accountId)
      .map(({ id, name, fingerprint, createdByDevice, createdAt }) => ({
        ...{ id, name, fingerprint, createdByDevice, createdAt },
      }));
  }

  createProject({ accountId, deviceId }: CloudDeviceEntry, name: string, fingerprint: string): RemoteProject {
    // A fingerprint exists once in an account. The refusal carries the existing project, so the
    // second computer can join it.
    const project = this.listProjects(accountId).find((known) => known.fingerprint === fingerprint);
    if (project) throw new CloudRefusal(409, 'project_exists', { project });
    const created = { id: randomUUID(), name, fingerprint, createdByDevice: deviceId, createdAt: this.now() };
    const empty = { entities: new Map(), conflicts: new Map(), answers: new Map(), proven: new Map() };
    this.data.projects.set(created.id, { ...created, accountId, maxSeq: 0, ...empty });
    return created;
  }

  changes(
    device: CloudDeviceEntry,
    projectId: string,
    { since, limit, reset }: { since: number; limit: number; reset: boolean },
  ): ChangesPage {
    const project = this.project(device, projectId);
    // A database that went back in time would take old values for its own edits.
    if (!reset && since < (project.proven.get(device.deviceId) ?? 0)) throw new CloudRefusal(409, 'rewound');
    // Asking from a number counts as proof of having pulled up to it. After asking from 8, asking
    // from 5 is refused unless reset is set, and a reset also lowers the mark.
    project.proven.set(device.deviceId, since);
    const newer = [...project.entities.values()]
      .filter(({ seq }) => seq > since)
      .sort((one, other) => one.seq - other.seq);
    const items = newer.slice(0, limit);
    const hasMore = newer.length > items.length;
    // With entities at 3, 5 and 9 and a limit of 2, the first page ends at 5 and the next one
    // starts there. The last page jumps to maxSeq, which also covers numbers taken by conflict
    // records.
    const nextSince = hasMore ? items.at(-1)!.seq : project.maxSeq;
    // Only conflicts up to the end of this page. Later ones come with the page that reaches their
    // number, so none is skipped or sent twice in one run.
    const conflicts = [...project.conflicts.values()].filter(({ seq }) => seq > since && seq <= nextSince);
    const { maxSeq } = project;
    return structuredClone({ now: this.now(), maxSeq, nextSince, hasMore, items, conflicts });
  }

  /**
   * Applies a batch once. A repeat with the same id gets the first answer again, even if the
   * project has changed since. Size, count and deletion limits are checked before the first op, so
   * a batch they refuse changes nothing and may be sent again under its id.
   */
  push(device: CloudDeviceEntry, projectId: string, { batchId, ops }: PushBatch): PushAnswer {
    const project = this.project(device, projectId);
    const known = project.answers.get(batchId);
    if (known) return structuredClone(known);
    if (ops.length > SYNC_LIMITS.maxOpsPerPush) throw new CloudRefusal(400, 'too_many_ops');
    for (const op of ops) if (op.kind === 'upsert') refuseLarge(op.fields);
    this.countDeletions(device, ops.filter(({ kind }) => kind === 'delete').length);
    const conflicts: ConflictRecord[] = [];
    const results = ops.map((op) => this.apply(project, device, op, conflicts));
    const answer = { now: this.now(), maxSeq: project.maxSeq, results, conflicts };
    // Stored as a copy, apart from the one handed out, because later pushes go on changing the
    // live conflict records.
    project.answers.set(batchId, structuredClone(answer));
    return structuredClone(answer);
  }

  /**
   * A sliding hour for each device: times older than that fall out on every push. The whole batch
   * is refused if it would pass the limit, and then nothing is added to the count.
   */
  private countDeletions({ deviceId }: CloudDeviceEntry, more: number): void {
    const since = this.now() - HOUR_MS;
    const recent = (this.data.deletions.get(deviceId) ?? []).filter((time) => time > since);
    if (more > 0 && recent.length + more > SYNC_LIMITS.maxTombstonesPerDevicePerHour) {
      throw new CloudRefusal(429, 'too_many_deletions', undefined, 600);
    }
    this.data.deletions.set(deviceId, [...recent, ...Array<number>(more).fill(this.now())]);
  }

  private apply(
    project: StoredProject,
    device: CloudDeviceEntry,
    op: PushOp,
    conflicts: ConflictRecord[],
  ): PushResult {
    let entity = project.entities.get(op.entityId);
    // The list is shared by the whole batch. Remembering its length lets the answer name only the
    // conflicts of this op.
    const found = conflicts.length;
    // Reads entity when it is called, so an entity created further down is in the answer too.
    const answer = (status: PushResult['status'], fields: PushResult['fields'] = {}): PushResult => ({
      ...{ entityId: op.entityId, status, fields, entityOmitted: false },
      conflictIds: conflicts.slice(found).map(({ id }) => id),
      entity: entity ? structuredClone(entity) : null,
    });
    if (op.kind === 'delete') {
      // Deleting something unknown or already deleted takes no number, so other computers have
      // nothing to pull.
      if (!entity || entity.deleted) return answer('noop');
      Object.assign(entity, { deleted: true, seq: ++project.maxSeq });
      return answer('applied');
    }
    // A deletion is final: a late edit does not bring the entity back.
    if (entity?.deleted) return answer('deleted');
    if (!entity) {
      if (!op.ref) return answer('unknown'); // an edit of something that a restore has lost
      const ref = freeRef(project, device, op.entityType, op.ref);
      const { entityType, entityId } = op;
      // The 0 marks it as new until it gets its number below. That makes it count as changed even
      // if no field was sent.
      entity = { entityType, entityId, ref, deleted: false, seq: 0, fields: {} };
      project.entities.set(op.entityId, entity);
    }
    const fields: PushResult['fields'] = {};
    for (const [field, sent] of Object.entries(op.fields)) {
      fields[field] = this.arbitrate(project, device, entity, field, sent, conflicts);
    }
    const hasChanged = entity.seq === 0 || Object.values(fields).some(({ status }) => status === 'accepted');
    // One number for the op, however many fields it changed. Conflicts have taken theirs before:
    // from maxSeq 7, a conflict gets 8 and the entity 9. If every field lost, the entity keeps its
    // old number and only the conflicts are pulled.
    if (hasChanged) entity.seq = ++project.maxSeq;
    return answer(hasChanged ? 'applied' : 'noop', fields);
  }

  /** An edit of the current value stands. Of two that did not know of each other, the later one does. */
  private arbitrate(
    project: StoredProject,
    { deviceId }: CloudDeviceEntry,
    entity: WireEntity,
    field: string,
    sent: PushedField,
    conflicts: ConflictRecord[],
  ): PushResult['fields'][string] {
    const current: WireField | undefined = entity.fields[field];
    // Equal values are no conflict, even when the edit was built on an old version. The canonical
    // form keeps the order of keys from making a difference.
    if (current && canonicalJsonStringify(current.value) === canonicalJsonStringify(sent.value)) {
      return { status: 'same', v: current.v, hlc: current.hlc };
    }
    const latest = formatHlc({ ms: this.now() + SYNC_LIMITS.maxClockSkewMs, ctr: 0, deviceId });
    // A clock that runs ahead is cut to the allowed skew, so it cannot win against everybody for
    // long.
    const hlc = compareHlc(sent.hlc, latest) > 0 ? latest : sent.hlc;
    // A field without a value has nothing to contradict. Otherwise the sender must have seen
    // exactly the current version.
    const isBuiltOnCurrent = !current || current.v === sent.baseV;
    // On equal stamps the stored value stays.
    const stands = isBuiltOnCurrent || compareHlc(hlc, current.hlc) > 0;
    if (!isBuiltOnCurrent) {
      const mine = { value: sent.value, device: deviceId, hlc };
      const theirs = { value: current.value, device: current.device, hlc: current.hlc };
      // The record is made whoever wins, so the losing value is not lost: current holds what
      // stands now and other what gave way.
      const [winner, loser] = stands ? [mine, theirs] : [theirs, mine];
      const title = entity.fields['title']?.value;
      const record = {
        ...{ id: randomUUID(), projectId: project.id, entityId: entity.entityId, entityRef: entity.ref },
        ...{ entityTitle: typeof title === 'string' ? title : null, kind: 'field' as const, field },
        ...{ current: winner, other: loser, extra: null },
      };
      conflicts.push(this.store(project, record));
    }
    if (!stands) return { status: 'lost', v: current.v, hlc: current.hlc };
    // Normally one more than before, 12 to 13. After one restore 12 is followed by 1000000001,
    // which is above what devices saw before the restore.
    const v = Math.max(current?.v ?? 0, this.data.restores * VERSIONS_OF_A_RESTORE) + 1;
    // The stamp does not go back. An edit built on the current version stands even with a slower
    // clock, and then it takes over the later stamp.
    const stamp = current && compareHlc(current.hlc, hlc) > 0 ? current.hlc : hlc;
    entity.fields[field] = { value: sent.value, v, hlc: stamp, device: deviceId };
    return { status: 'accepted', v, hlc: stamp };
  }

  fileConflict(
    device: CloudDeviceEntry,
    projectId: string,
    filed: Pick<ConflictRecord, 'id' | 'kind' | 'entityId'> & { payload: Partial<ConflictRecord> },
  ): ConflictRecord {
    const project = this.project(device, projectId);
    const { payload, ...about } = filed;
    if (JSON.stringify(payload).length > SYNC_LIMITS.maxConflictPayloadBytes)
      throw new CloudRefusal(413, 'too_large');
    // The order of the spreads counts: a payload cannot replace the id, kind, entity or project.
    const record = { ...payload, ...about, projectId } as Omit<ConflictRecord, 'seq'>;
    // A conflict filed again under its id returns the stored record and takes no new number.
    return structuredClone(project.conflicts.get(filed.id) ?? this.store(project, record));
  }

  resolveConflict(
    device: CloudDeviceEntry,
    projectId: string,
    id: string,
    resolution: string,
  ): ConflictRecord {
    const project = this.project(device, projectId);
    const record = project.conflicts.get(id);
    if (!record) throw new CloudRefusal(404, 'not_found');
    // The first resolution stands, and a later one gets it back unchanged. The new number makes
    // changes send the record again to computers that already had it open.
    if (record.resolvedAt === null) {
      Object.assign(record, { resolvedAt: this.now(), resolution, seq: ++project.maxSeq });
    }
    return structuredClone(record);
  }

  private store(project: StoredProject, record: Partial<ConflictRecord>): ConflictRecord {
    const times = { createdAt: this.now(), resolvedAt: null, resolution: null };
    // Times and number come last, so values in the given record cannot override them.
    const stored = { ...record, ...times, seq: ++project.maxSeq } as ConflictRecord;
    project.conflicts.set(stored.id, stored);
    return stored;
  }

  /**
   * Compares hashes only at the same number, as different states would differ anyway. The lookup
   * through project also checks the account, which state does not do.
   */
  checksum(
    device: CloudDeviceEntry,
    projectId: string,
    { atSeq, hash }: { atSeq: number; hash: string },
  ): { status: string } {
    if (atSeq !== this.project(device, projectId).maxSeq) return { status: 'behind' };
    // Map order depends on who came first, so entries are sorted by id. The other side must sort
    // the same way to get the same hash.
    const entries = this.state(projectId).toSorted((one, other) => (one.entityId < other.entityId ? -1 : 1));
    const own = createHash('sha256').update(canonicalJsonStringify(entries)).digest('hex');
    return { status: own === hash ? 'match' : 'mismatch' };
  }

  /**
   * The first device to claim a key holds it until it releases it or is signed out. A claim by
   * another changes nothing and gets held_by_other with the holder, and a release by another is
   * ignored. The answer describes the state afterwards.
   */
  claim(
    { accountId, deviceId }: CloudDeviceEntry,
    key: string,
    label: string,
    action: 'claim' | 'release',
  ): ClaimAnswer {
    // The account is part of the id, so two accounts can hold the same key.
    const id = `${accountId} ${key}`;
    const held = this.data.claims.get(id);
    if (action === 'claim' && !held) {
      this.data.claims.set(id, { accountId, key, deviceId, label, claimedAt: this.now() });
    }
    if (action === 'release' && held?.deviceId === deviceId) this.data.claims.delete(id);
    const holder = this.data.claims.get(id) ?? null;
    const state = holder === null ? 'free' : holder.deviceId === deviceId ? 'held_by_you' : 'held_by_other';
    return { key, state, holder };
  }

  freeClaimsOf(deviceId: string): void {
    for (const [id, claim] of this.data.claims) if (claim.deviceId === deviceId) this.data.claims.delete(id);
  }

  /** What every computer should hold in the end. */
  state(projectId: string) {
    const { entities } = this.data.projects.get(projectId)!;
    // Versions, stamps and devices are left out, so computers agree as soon as their values do.
    return [...entities.values()]
      .filter(({ deleted }) => !deleted)
      .map(({ entityId, entityType, ref, fields }) => ({
        ...{ entityId, entityType, ref },
        fields: Object.fromEntries(Object.entries(fields).map(([field, { value }]) => [field, value])),
      }));
  }

  save(): unknown {
    return structuredClone(this.data);
  }

  /** As after a failure of the service: everybody has newer numbers than it gives out. */
  restore(saved: unknown): void {
    // Taken from the running data before it is replaced. Restoring the same copy twice thus counts
    // 1 and then 2, and versions from the first time are passed as well.
    const { restores } = this.data;
    this.data = structuredClone(saved as SyncData);
    this.data.restores = restores + 1;
    this.data.epochs.clear();
    // Without this a device that starts over from 0 would be refused as rewound.
    for (const project of this.data.projects.values()) project.proven.clear();
  }

  private project({ accountId }: CloudDeviceEntry, id: string): StoredProject {
    const project = this.data.projects.get(id);
    // A project of another account is reported like one that does not exist.
    if (project?.accountId !== accountId) throw new CloudRefusal(404, 'not_found');
    return project;
  }
}

function refuseLarge(fields: Record<string, PushedField>): void {
  if (JSON.stringify(fields).length > SYNC_LIMITS.maxEntityFieldsBytes)
    throw new CloudRefusal(413, 'entity_too_large');
}

function freeRef(
  { entities }: StoredProject,
  { deviceCode }: CloudDeviceEntry,
  type: BacklogEntityType,
  wanted: string,
): string {
  // Refs are unique among living entities of one type, so a deleted one frees its ref.
  const living = [...entities.values()].filter((one) => one.entityType === type && !one.deleted);
  const taken = new Set(living.map(({ ref }) => ref));
  let free = wanted;
  // Starts with the number at the end of the wanted ref, or 1. If a ref ending in 12 is taken and
  // the device code is K2, it tries the type with K2-012, then K2-013, until one is free.
  for (let number = Number(/\d+$/.exec(wanted)?.[0] ?? 1); taken.has(free); number++) {
    free = `${type.toUpperCase()}-${deviceCode}-${String(number).padStart(3, '0')}`;
  }
  return free;
}
