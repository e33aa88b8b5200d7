/** Connections between a project's backlog and outside issue trackers, in the words that the page shares. */
import type { BacklogCategory, BacklogEntityType, BacklogPriority } from './backlog';

export const TRACKER_PROVIDERS = ['linear', 'plane', 'dart', 'beads'] as const;
/** Also the actor of every backlog change that is made on the tracker's behalf. */
export type TrackerProvider = (typeof TRACKER_PROVIDERS)[number];

export const TRACKER_NAMES: Record<TrackerProvider, string> = {
  linear: 'Linear',
  plane: 'Plane',
  dart: 'Dart',
  beads: 'beads',
};

/** The tracker without a key is a tool on this computer, which works in the project's own folder. */
export const PROVIDER_NEEDS_SECRET = {
  linear: true,
  plane: true,
  dart: true,
  beads: false,
} as const satisfies Record<TrackerProvider, boolean>;

export function providerNeedsSecret(provider: TrackerProvider): boolean {
  return PROVIDER_NEEDS_SECRET[provider];
}

/** Where an archived issue goes; "none" where the tracker lets nobody archive one from outside. */
export const PROVIDER_ARCHIVE = {
  linear: 'trash',
  plane: 'none',
  dart: 'trash',
  beads: 'none',
} as const satisfies Record<TrackerProvider, 'none' | 'archive' | 'trash'>;

/** "manual" keeps the work until the user presses "Sync now". */
export const DIRECTION_MODES = ['auto', 'manual'] as const;
export type DirectionMode = (typeof DIRECTION_MODES)[number];
/** "off" never records the work. */
export const GATED_MODES = ['auto', 'manual', 'off'] as const;
export type GatedMode = (typeof GATED_MODES)[number];

export type ConnectionStatus = 'active' | 'paused' | 'disconnected';
export const SELECTION_MODES = ['all', 'assignee', 'manual'] as const;
/** Which new issues come in: all, those of some people, or the chosen ones. */
export type SelectionMode = (typeof SELECTION_MODES)[number];

export const NARROW_KINDS = ['all', 'project', 'cycle', 'module', 'view', 'space'] as const;
export type NarrowKind = (typeof NARROW_KINDS)[number];

/** The part of a tracker that a connection reads and writes. */
export interface TrackerSelection {
  /** A Linear team, a Plane project, a Dart dartboard or space, the beads workspace. */
  containerId: string;
  /** "all" or the id of something narrower in the container. */
  narrowId: string;
  narrowKind: NarrowKind;
  /** The dartboard on which new issues of a Dart space are filed. */
  pushContainerId?: string;
}

export interface TrackerWorkspaceIdentity {
  /** A connection is bound to it; another key must bring the same one. */
  workspaceId: string;
  workspaceName: string;
  /** As whom the key acts. */
  actorLabel: string;
}

export interface TrackerGroup {
  /** Unique in its listing. */
  id: string;
  name: string;
  /** A short mark, such as the prefix of the issues. */
  key: string | null;
  /** What the connection calls its source, e.g. "Ferry · whole project". */
  sourceLabel: string;
  selection: TrackerSelection;
  /** Groups with the same key share their states, and so one table of them. */
  stateScopeKey: string;
}

export interface TrackerGroupListing {
  sections: { label: string; groups: TrackerGroup[] }[];
}

export const TRACKER_STATE_GROUPS = [
  'triage',
  'backlog',
  'unstarted',
  'started',
  'completed',
  'cancelled',
] as const;
export type TrackerStateGroup = (typeof TRACKER_STATE_GROUPS)[number];

export interface TrackerState {
  id: string;
  name: string;
  /** CSS. */
  color: string | null;
  /** "backlog" when the tracker's own word is unknown. */
  group: TrackerStateGroup;
}

/** The tracker's own words, as it writes them. */
export interface TrackerFieldOptions {
  priorities: string[];
  /** Null for a tracker whose issues have no type. */
  categories: string[] | null;
}

/** Where issues of a state go on the board. "indev" is only written to the tracker, "dont" leaves them out. */
export const MAPPING_TARGETS = ['dont', 'idea', 'ready', 'indev', 'done', 'wontdo'] as const;
export type TrackerMappingTarget = (typeof MAPPING_TARGETS)[number];
/** Work in progress arrives as "ready": only the runs of an item bring it into development. */
export const TARGET_OF_GROUP: Record<TrackerStateGroup, TrackerMappingTarget> = {
  triage: 'dont',
  backlog: 'idea',
  unstarted: 'ready',
  started: 'ready',
  completed: 'done',
  cancelled: 'wontdo',
};
/** By the id of the tracker's state. */
export type StateMapping = Record<string, TrackerMappingTarget>;

/** Joins values of ours with the tracker's words for them; null is the tracker's absence of any. */
export interface FieldMapping<Local extends string> {
  toProvider: Partial<Record<Local, string | null>>;
  toLocal: Record<string, Local>;
}
export type PriorityMapping = FieldMapping<BacklogPriority>;
export type CategoryMapping = FieldMapping<BacklogCategory>;

/** What the user changed of a mapping. */
export type MappingOverlay<Local extends string> = Partial<FieldMapping<Local>>;

export type KeyedProvider = {
  [Provider in TrackerProvider]: (typeof PROVIDER_NEEDS_SECRET)[Provider] extends true ? Provider : never;
}[TrackerProvider];

export interface KeyedCredentials {
  provider: KeyedProvider;
  apiKey: string;
  /** Plane: the address of the user's own server. */
  baseUrl?: string;
  /** Plane: the part of the workspace's address that names it. */
  workspaceSlug?: string;
}

/** Never a path: the page may only name a folder that the user picked in a dialog of ours. */
export interface KeylessCredentials {
  provider: Exclude<TrackerProvider, KeyedProvider>;
  projectId: number;
  workspaceDirToken?: string;
}

export type TrackerCredentials = KeyedCredentials | KeylessCredentials;

/** Where a question to a tracker gets its key from: exactly one of them. */
export type CredentialSource =
  | { credentials: TrackerCredentials; connectionId?: undefined }
  | { connectionId: string; credentials?: undefined };

/** What the user decides about a connection. */
export interface ConnectionSettings {
  selectionMode: SelectionMode;
  /** `assigneeIds` or `issueIds`, as JSON. */
  selectionJson: string | null;
  stateMapping: StateMapping;
  statusSyncMode: GatedMode;
  pullMode: DirectionMode;
  pushMode: DirectionMode;
  mirrorSubissues: boolean;
  conflictMode: DirectionMode;
  priorityMapping?: MappingOverlay<BacklogPriority>;
  categoryMapping?: MappingOverlay<BacklogCategory>;
}

/** Another source of a tracker that is connected already needs no key. */
export type ConnectPayload = CredentialSource &
  ConnectionSettings & {
    projectId: number;
    source: TrackerSelection;
    sourceLabel: string;
    /** Items of the backlog that are the same as an issue. */
    reconcile: ReconcilePair[];
  };

export interface ConnectionSettingsPatch extends Partial<ConnectionSettings> {
  contentSyncMode?: GatedMode;
  archiveSyncMode?: GatedMode;
  /** True makes this connection the one that files the project's new ideas. */
  pushTarget?: boolean;
}

export type LinkableEntityType = Exclude<BacklogEntityType, 'epic'>;

export interface ReconcilePair {
  entityType: LinkableEntityType;
  entityId: string;
  externalId: string;
}

/** An item of the backlog that may stand in the tracker already. */
export interface ReconcileRow {
  entityType: LinkableEntityType;
  entityId: string;
  ref: string;
  title: string;
  suggestedExternalId: string | null;
}

export const LOG_MARKERS = { note: '·', conflict: '✎', failure: '×', keyRefused: '!' } as const;

/** Stands before the reason in the last line of a connection that the tracker has refused. */
export const PAUSED = 'paused · ';

export interface SyncLogEntry {
  /** One character, of `LOG_MARKERS`. */
  marker: string;
  line: string;
}

/** What the user reads of an issue before choosing among many. */
export interface TrackerIssueHead {
  externalId: string;
  /** What people call it, e.g. "CORE-142". */
  identifier: string;
  title: string;
  assignee: { id: string; name: string; initials: string } | null;
  stateId: string;
}

/** The tracker's words, and what they mean here until the user says otherwise. */
export interface WizardFieldOptions extends TrackerFieldOptions {
  defaultPriorityMapping: PriorityMapping;
  defaultCategoryMapping: CategoryMapping;
}

export interface ConnectionSummary {
  id: string;
  projectId: number;
  provider: TrackerProvider;
  status: ConnectionStatus;
  workspaceId: string | null;
  workspaceName: string | null;
  actorLabel: string | null;
  baseUrl: string | null;
  source: TrackerSelection | null;
  sourceLabel: string;
  selectionMode: SelectionMode;
  selectionJson: string | null;
  /** What the user changed; the tracker's other states go where their group goes. */
  stateMapping: StateMapping;
  priorityMapping: PriorityMapping;
  categoryMapping: CategoryMapping;
  statusSyncMode: GatedMode;
  pullMode: DirectionMode;
  pushMode: DirectionMode;
  contentSyncMode: GatedMode;
  archiveSyncMode: GatedMode;
  mirrorSubissues: boolean;
  conflictMode: DirectionMode;
  pushTarget: boolean;
  /** UTC; null before the first pass has ended. */
  lastSyncAt: string | null;
  log: SyncLogEntry[];
  /** Why another computer runs it. */
  holdReason: string | null;
  /** It was paused because the tracker no longer took the key, or the folder held something else. */
  isKeyRefused: boolean;
  isSyncing: boolean;
}

export const CONFLICT_FIELDS = ['title', 'description', 'stage', 'priority', 'category'] as const;
export type ConflictField = (typeof CONFLICT_FIELDS)[number];
export type ConflictKind = 'field_conflict' | 'remote_deleted';
export type ConflictChoice = 'remote' | 'local';

export interface ConflictSummary {
  id: number;
  connectionId: string;
  kind: ConflictKind;
  /** Null when the issue was deleted. */
  field: ConflictField | null;
  localValue: string | null;
  remoteValue: string | null;
  createdAt: string;
  /** Null once the item is gone. */
  entityRef: string | null;
  entityTitle: string | null;
}

export interface TrackerChange {
  projectId: number;
  connectionId: string;
  kind: 'connection' | 'conflicts';
}

export interface EntityTrackerLink {
  connectionId: string;
  provider: TrackerProvider;
  identifier: string;
  /** Null when the tracker has no page for it. */
  url: string | null;
  /** What can be done to the issue when its item goes; null when it can only be unlinked. */
  removalAction: 'archive' | 'cancel' | null;
}

/** What the folder of a connection without a key holds now, beside what the connection is bound to. */
export interface RecoveryVerdict {
  /**
   *   healthy    the workspace that was connected
   *   redetect   nothing that can be read as one
   *   renamed    the same one, whose issues have another prefix
   *   replaced   another one
   */
  recovery: 'healthy' | 'redetect' | 'renamed' | 'replaced';
  /** Why it could not be read. */
  probeError: string | null;
  boundWorkspaceId: string | null;
  currentWorkspaceId: string | null;
  /** The prefix of its issues. */
  boundWorkspaceName: string | null;
  currentWorkspaceName: string | null;
}

export interface AdoptionResult {
  newConnectionId: string;
  /** Items whose issue was found again. */
  relinked: number;
  /** Issues that wait for the user's word. */
  ambiguous: number;
  cancelledWrites: number;
}

export interface SyncPassResult {
  entries: SyncLogEntry[];
  /** Null when the pass came to its end. */
  error: string | null;
}

/** What is to become of the issues of an item that goes. */
export interface RemovalRuling {
  cancelRemote: boolean;
}

/** `reason` is shown to the user as it stands. */
export type ClaimDecision = { allowed: true } | { allowed: false; reason: string };

export type TrackerErrorCode =
  | 'tracker_failed'
  | 'tracker_key_refused'
  | 'tracker_workspace_unusable'
  | 'tracker_identity_mismatch'
  | 'tracker_connection_not_found'
  | 'tracker_recovery_unavailable'
  | 'tracker_not_replaced'
  | 'tracker_credentials'
  | 'tracker_no_keychain'
  | 'tracker_revision_mismatch'
  | 'tracker_configuration'
  | 'tracker_same_issue';

/** What the page's refusals are made of: each code has its sentence there. */
export abstract class TrackerError extends Error {
  abstract readonly code: TrackerErrorCode;
}
