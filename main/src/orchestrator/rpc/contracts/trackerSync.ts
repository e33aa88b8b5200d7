/*
 * Declares what RPC procedures can ask of the link between a project's backlog and an outside
 * tracker, and adds it to the request context as an optional field. The wizard calls work from
 * credentials or a `CredentialSource`; `connect` then answers with a connection id, by which later
 * calls change, sync, pause or end that connection. Calls about one backlog entity go by its type
 * and id instead. Only types stand here, so importing it runs nothing.
 */
import type { BacklogEntityType } from '../../../../../shared/types/backlog';
import type {
  AdoptionResult,
  ClaimDecision,
  ConflictChoice,
  ConflictSummary,
  ConnectionSettingsPatch,
  ConnectionSummary,
  ConnectPayload,
  CredentialSource,
  EntityTrackerLink,
  ReconcileRow,
  RecoveryVerdict,
  RemovalRuling,
  SyncPassResult,
  TrackerCredentials,
  TrackerGroupListing,
  TrackerIssueHead,
  TrackerProvider,
  TrackerSelection,
  TrackerState,
  TrackerWorkspaceIdentity,
  WizardFieldOptions,
} from '../../../../../shared/types/trackerSync';

/** Connections between backlogs and outside issue trackers. Its refusals are `TrackerError`s. */
export interface TrackerSyncFacade {
  wizardValidate(credentials: TrackerCredentials): Promise<TrackerWorkspaceIdentity>;
  wizardGroups(source: CredentialSource): Promise<TrackerGroupListing>;
  wizardFieldOptions(source: CredentialSource): Promise<WizardFieldOptions>;
  wizardStates(source: CredentialSource, selection: TrackerSelection): Promise<TrackerState[]>;
  wizardIssues(source: CredentialSource, selection: TrackerSelection): Promise<TrackerIssueHead[]>;
  /** Null when the user picked no folder. */
  wizardPickWorkspace(provider: TrackerProvider): Promise<{ token: string; path: string } | null>;
  wizardInitWorkspace(credentials: TrackerCredentials): Promise<void>;
  /**
   * Needs just the id and title of each issue, so the heads from `wizardIssues` can be passed as
   * they are.
   */
  reconcilePreview(
    projectId: number,
    issues: readonly Pick<TrackerIssueHead, 'externalId' | 'title'>[],
  ): Promise<ReconcileRow[]>;
  connect(payload: ConnectPayload): Promise<{ connectionId: string }>;
  connections(projectId: number): ConnectionSummary[];
  /**
   * Goes by one connection, where `connections` goes by project, though both answer with the same
   * kind of summary.
   */
  mappings(connectionId: string): ConnectionSummary[];
  updateSettings(connectionId: string, patch: ConnectionSettingsPatch): void;
  rotateCredentials(connectionId: string, credentials: TrackerCredentials): Promise<void>;
  disconnect(connectionId: string): void;
  syncNow(connectionId: string): Promise<SyncPassResult>;
  pause(connectionId: string): void;
  /**
   * Unlike `pause`, this answers later and with a decision, so a settled promise alone does not
   * tell the outcome.
   */
  resume(connectionId: string): Promise<ClaimDecision>;
  /** What the folder of a connection without a key holds now. */
  probeRecovery(connectionId: string): Promise<RecoveryVerdict>;
  /** Ends the connection, and goes on in a new one with the workspace that stands in its place. */
  adoptNewWorkspace(connectionId: string): Promise<AdoptionResult>;
  linksForEntity(entityType: BacklogEntityType, entityId: string): EntityTrackerLink[];
  hasLinkedDescendants(entityType: BacklogEntityType, entityId: string): boolean;
  stageUnlinkRuling(entityType: BacklogEntityType, entityId: string, ruling: RemovalRuling): void;
  conflicts(connectionId: string): ConflictSummary[];
  resolveConflictChoice(conflictId: number, choice: ConflictChoice): Promise<void>;
}

declare module '../context' {
  interface RpcContext {
    /**
     * Optional, so a procedure has to make sure it is present before using it.
     */
    trackerSync?: TrackerSyncFacade;
  }
}
