/** What the page is shown of the sync between the user's computers. */
import type { BacklogEntityType } from './backlog';
import type { CloudAccountState } from './cloudAccount';
import type { ConflictKind } from './remoteSyncWire';

export const REMOTE_SYNC_CONFIG_KEYS = ['enabled'] as const;

export interface RemoteSyncProjectStatus {
  projectId: number;
  name: string;
  /** Null, like its status, for a project that does not take part. */
  remoteProjectId: string | null;
  status: 'pending' | 'active' | 'rewound' | 'upgrade_required' | 'storage_full' | 'error' | null;
  statusDetail: string | null;
  lastSyncAt: string | null;
  syncing: boolean;
  /** Until then only a person's word makes it try again. */
  backoffUntil: string | null;
  openConflicts: number;
  /** Deletions that wait to be confirmed. */
  heldDeletes: number;
  trackerClaims: { label: string; mine: boolean }[];
}

export type RemoteSyncStatus =
  | { available: false }
  | {
      available: true;
      enabled: boolean;
      cloudState: CloudAccountState;
      device: { name: string; code: string } | null;
      serverOrigin: string | null;
      staging: boolean;
      signedIn: boolean;
      projects: RemoteSyncProjectStatus[];
    };

export interface OfferedProject {
  id: string;
  name: string;
  createdAt: number;
}

export interface ProjectChoices {
  projectId: number;
  fingerprint: string | null;
  localItemCount: number;
  /** The same repository, on another computer. */
  matches: OfferedProject[];
  others: OfferedProject[];
}

export type ConflictActionKind =
  'keep' | 'use_other' | 'merge' | 'recreate' | 'move' | 'delete_children' | 'swap';

export type ConflictAction =
  | { kind: Exclude<ConflictActionKind, 'move'> }
  /** Under another epic. */
  | { kind: 'move'; parentId: string };

export interface ConflictSideView {
  value: unknown;
  /** A name, "this computer" or "another computer". */
  device: string;
  /** Milliseconds. */
  at: number | null;
}

export interface ConflictView {
  id: string;
  projectId: number;
  entityId: string;
  entityType: BacklogEntityType | null;
  entityRef: string | null;
  entityTitle: string | null;
  kind: ConflictKind;
  field: string | null;
  current: ConflictSideView;
  other: ConflictSideView;
  extra: Record<string, unknown> | null;
  createdAt: number;
  resolvedAt: number | null;
  resolution: string | null;
  /** Decided here, and not confirmed by the service. */
  pendingResolution: string | null;
  /** Whether the field has changed once more since the conflict. */
  changedSince: boolean;
  currentNow: unknown;
  actions: ConflictActionKind[];
}
