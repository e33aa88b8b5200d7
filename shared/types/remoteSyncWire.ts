/** What this program and the sync service say to each other. Within one version the service only adds members. */
import type { BacklogEntityType } from './backlog';

export const SYNC_PROTOCOL_HEADER = 'Halvoran-Sync-Protocol';
export const SYNC_PROTOCOL_VERSION = 1;
/** One for each account. A new one tells that the service's data was restored. */
export const SYNC_EPOCH_HEADER = 'Halvoran-Epoch';

export const SYNC_LIMITS = {
  maxOpsPerPush: 200,
  maxPushBytes: 1_048_576,
  maxPullLimit: 500,
  maxEntityFieldsBytes: 262_144,
  maxEntityFields: 1_000,
  maxConflictPayloadBytes: 524_288,
  maxResponseBytes: 4_194_304,
  maxTombstonesPerDevicePerHour: 500,
  maxClockSkewMs: 120_000,
  maxFingerprintLength: 128,
} as const;

export interface RemoteProject {
  id: string;
  name: string;
  fingerprint: string;
  createdByDevice: string;
  /** Milliseconds, like every time here. */
  createdAt: number;
}

export interface WireClaim {
  key: string;
  deviceId: string;
  label: string;
  claimedAt: number;
}

export interface HeadAnswer {
  now: number;
  /** The highest change number of each project. */
  projects: Record<string, number>;
  claims: WireClaim[];
}

/** `v` is the service's version of the field, `hlc` the stamp of the edit. */
export interface WireField {
  value: unknown;
  v: number;
  hlc: string;
  device: string | null;
}

export interface WireEntity {
  entityType: BacklogEntityType;
  entityId: string;
  ref: string;
  seq: number;
  deleted: boolean;
  fields: Record<string, WireField>;
}

export interface ChangesPage {
  now: number;
  maxSeq: number;
  nextSince: number;
  hasMore: boolean;
  items: WireEntity[];
  conflicts: ConflictRecord[];
}

/** `baseV` is the version that this computer last agreed on with the service, 0 for none. */
export interface PushedField {
  value: unknown;
  baseV: number;
  hlc: string;
}

export type PushOp = { entityType: BacklogEntityType; entityId: string } & (
  | {
      kind: 'upsert';
      fields: Record<string, PushedField>;
      /** Of a new entity only. */
      ref?: string;
    }
  | { kind: 'delete' }
);

export interface PushBatch {
  /** The service takes a batch once, however often it arrives. */
  batchId: string;
  ops: PushOp[];
}

export interface PushResult {
  entityId: string;
  /** "deleted" is gone there already, "unknown" an edit of something that the service lacks. */
  status: 'applied' | 'noop' | 'deleted' | 'unknown';
  fields: Record<string, { status: 'accepted' | 'same' | 'lost'; v: number; hlc: string }>;
  conflictIds: string[];
  entity: WireEntity | null;
  entityOmitted: boolean;
}

export interface PushAnswer {
  now: number;
  maxSeq: number;
  results: PushResult[];
  conflicts: ConflictRecord[];
}

export type ConflictKind = 'field' | 'delete_vs_edit' | 'orphaned' | 'dependency_edge';

export interface ConflictSide {
  value: unknown;
  device: string | null;
  hlc: string | null;
}

/** What a computer says of a conflict that it has found itself. */
export interface ConflictPayload {
  entityRef: string | null;
  entityTitle: string | null;
  field: string | null;
  /** The value that stands, and the one that was set aside. */
  current: ConflictSide;
  other: ConflictSide;
  extra: Record<string, unknown> | null;
}

export interface ConflictRecord extends ConflictPayload {
  id: string;
  /** The service's own id of the project. */
  projectId: string;
  entityId: string;
  kind: ConflictKind;
  createdAt: number;
  seq: number;
  resolvedAt: number | null;
  resolution: string | null;
}

export interface ClaimAnswer {
  key: string;
  state: 'free' | 'held_by_you' | 'held_by_other';
  holder: WireClaim | null;
}
