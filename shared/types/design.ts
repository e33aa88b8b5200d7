/** The design of an idea: drafted with an agent, approved by a person. */
export type DesignApprovalCode =
  /** The prototype has changed since the draft was written. */
  | 'stale-draft'
  /** Somebody has changed the idea since the person looked at it. */
  | 'stale-idea-version'
  | 'no-prototype'
  /** The session's idea is gone, or can no longer be designed. */
  | 'link-broken'
  | 'unknown-draft'
  | 'already-complete';

/** The message is written for the person. */
export type DesignApproval =
  { ok: true; ideaId: string } | { ok: false; code: DesignApprovalCode; message: string };

/** The newest draft of a design session. */
export interface DesignDraftStatus {
  draftRevision: number;
  markdown: string;
  /** Of the idea now. An approval names it. */
  ideaVersion: number;
  /** What the draft describes; null when there was no prototype yet. */
  prototypeArtifactId: string | null;
  prototypeRevision: number | null;
  /** It describes the prototype as it is now. */
  fresh: boolean;
  approved: boolean;
}

export interface DesignChangedEvent {
  sessionId: string;
}

export interface ApprovedDesign {
  id: string;
  ideaId: string;
  projectId: number;
  handoffId: string | null;
  sessionId: string | null;
  /** 0 for the design of a run, which has no drafts. */
  draftRevision: number;
  prototypeArtifactId: string;
  prototypeRevision: number;
  /** The page as it was approved. */
  snapshotPath: string;
  approvedAt: string;
  supersededAt: string | null;
  source: 'design-mode' | 'flow';
  sourceRunId: string | null;
}

export interface ShownDesign {
  idea: { id: string; ref: string | null; title: string };
  design: ApprovedDesign;
  html: string | null;
  htmlMissing?: true;
}
