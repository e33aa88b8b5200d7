/** The seam behind which each tracker has its client. A client knows nothing of the database and repeats nothing. */
import type {
  NarrowKind,
  TrackerFieldOptions,
  TrackerGroupListing,
  TrackerIssueHead,
  TrackerProvider,
  TrackerSelection,
  TrackerState,
  TrackerWorkspaceIdentity,
} from '../../../../shared/types/trackerSync';

/** Without it, a request that nobody answers would hold up its connection until the program ends. */
export const TRACKER_REQUEST_TIMEOUT_MS = 30_000;

export interface TrackerCapabilities {
  /** The tracker itself closes an issue whose sub-issues are all closed. */
  nativeParentAutoClose: boolean;
  selfHostedBaseUrl: boolean;
  /** A create takes our key as the issue's id, so a repeated one files nothing twice. */
  idempotentCreate: boolean;
  /** Which fields drafts and patches may carry. */
  contentWrite: Record<ContentField, boolean>;
  /** Where an archived issue goes; "none" when `archiveIssue` only fails. */
  archive: 'none' | 'archive' | 'trash';
  /** Its times of change tell too little, so issues are compared one by one with `listIssueRevisions`. */
  requiresIdReconciliation: boolean;
  /** Updates carry the `concurrencyToken` of a read, and fail when the issue has changed since. */
  guardedUpdates: boolean;
}

export type ContentField = 'title' | 'description' | 'priority' | 'category';

export interface TrackerContainerListing {
  /** What the tracker calls this level: "Team", "Project", "Dartboard". */
  containerLabel: string;
  containers: { id: string; name: string; key: string | null; openIssueCount: number | null }[];
}

export interface TrackerNarrow {
  id: string;
  kind: NarrowKind;
  name: string;
  issueCount: number | null;
}

export interface TrackerIssue {
  externalId: string;
  /** What people call it, e.g. "CORE-142"; the id where there is nothing else. */
  identifier: string;
  title: string;
  /** Markdown without any marker of ours; null when empty. */
  description: string | null;
  /** Empty when the tracker has no page for it. */
  url: string;
  /** Empty when the tracker reports none. */
  stateId: string;
  assignee: { id: string; name: string; initials: string } | null;
  estimate: number | null;
  parentExternalId: string | null;
  /** ISO-8601, as the tracker wrote it. */
  updatedAt: string;
  archivedAt: string | null;
  /** The tracker's own word. */
  priority: string | null;
  category: string | null;
  /** Our key, found in the issue itself. Always null where creates are idempotent. */
  recoveryClientKey: string | null;
  /** A fingerprint of the content; only where `requiresIdReconciliation` is true. */
  revision?: string;
  /** Only from `getIssue`, and only where updates are guarded. */
  concurrencyToken?: string;
}

export interface IssueDraft {
  title: string;
  description: string | null;
  stateId?: string;
  priority?: string;
  category?: string;
}

/** A field that is absent stays as it is; null clears it. */
export interface IssueContentPatch {
  title?: string;
  description?: string | null;
  priority?: string | null;
  category?: string | null;
}

export interface IssueRevision {
  id: string;
  revision: string;
}

/** Where a lost create is looked for. Without a parent, in the whole container. */
export interface ClientKeyScope {
  containerId: string | null;
  narrowKind?: NarrowKind;
  parentExternalId: string | null;
}

/**
 * Fails only with the errors of errors.ts. Each request ends within `TRACKER_REQUEST_TIMEOUT_MS`. A listing is
 * complete or fails, because a missing issue counts as a deleted one.
 */
export interface TrackerAdapter {
  readonly provider: TrackerProvider;
  readonly capabilities: TrackerCapabilities;
  validateCredentials(): Promise<TrackerWorkspaceIdentity>;
  listGroups(): Promise<TrackerGroupListing>;
  listContainers(): Promise<TrackerContainerListing>;
  /** Begins with the narrow "all". */
  listNarrows(containerId: string): Promise<TrackerNarrow[]>;
  listStates(selection: TrackerSelection): Promise<TrackerState[]>;
  listFieldOptions(): Promise<TrackerFieldOptions>;
  /**
   * Those that changed at `sinceIso` or later, or all. Where each has to be asked for by itself, those that are settled
   * are left out, and a `TrackerListingCutOffError` has what was read before a failure.
   */
  listIssues(
    selection: TrackerSelection,
    sinceIso?: string,
    isSettled?: (issue: Pick<TrackerIssue, 'externalId' | 'updatedAt'>) => boolean,
  ): Promise<TrackerIssue[]>;
  listIssueIds(selection: TrackerSelection): Promise<string[]>;
  /** Required where `requiresIdReconciliation` is true. */
  listIssueRevisions?(selection: TrackerSelection): Promise<IssueRevision[]>;
  /** For a choice from a long list, where whole issues cost a request each. */
  listIssueHeads?(selection: TrackerSelection): Promise<TrackerIssueHead[]>;
  /** Null only when the tracker says that there is no such issue. */
  getIssue(externalId: string): Promise<TrackerIssue | null>;
  /** Files it where its parent is, and nowhere else when the parent is gone. */
  createSubIssue(parentExternalId: string, draft: IssueDraft, clientKey: string): Promise<TrackerIssue>;
  createIssue(selection: TrackerSelection, draft: IssueDraft, clientKey: string): Promise<TrackerIssue>;
  updateIssueState(externalId: string, stateId: string, concurrencyToken?: string): Promise<void>;
  /** The issue as it is stored now, or null when the tracker doesn't say. */
  updateIssueContent(
    externalId: string,
    patch: IssueContentPatch,
    concurrencyToken?: string,
  ): Promise<TrackerIssue | null>;
  /** Never deletes for good. An issue that is gone already is a success. */
  archiveIssue(externalId: string): Promise<void>;
  /** Null proves that no create with this key has landed. Missing where creates are idempotent. */
  findIssueByClientKey?(scope: ClientKeyScope, clientKey: string): Promise<TrackerIssue | null>;
  /** Changes with every change in the workspace; null when it cannot be read. */
  workspaceHead?(linkedExternalId: string): Promise<string | null>;
}
