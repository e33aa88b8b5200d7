/** What people write beside the documents and prototypes of a run, and how it is sent. */

/** These are text, and a comment holds on to the words that it is about. */
export const DOCUMENT_FEEDBACK_ATYPES = ['idea-spec', 'arch-design'] as const;
/** These are pages, and a comment holds on to an element. */
export const DESIGN_FEEDBACK_ATYPES = ['ui-prototype', 'interactive-prototype'] as const;
export const FEEDBACK_ATYPES = [...DOCUMENT_FEEDBACK_ATYPES, ...DESIGN_FEEDBACK_ATYPES] as const;

export type DocumentFeedbackAtype = (typeof DOCUMENT_FEEDBACK_ATYPES)[number];
export type DesignFeedbackAtype = (typeof DESIGN_FEEDBACK_ATYPES)[number];
export type FeedbackAtype = (typeof FEEDBACK_ATYPES)[number];

export function isFeedbackAtype(value: unknown): value is FeedbackAtype {
  return (FEEDBACK_ATYPES as readonly unknown[]).includes(value);
}

export function isDesignFeedbackAtype(value: unknown): value is DesignFeedbackAtype {
  return (DESIGN_FEEDBACK_ATYPES as readonly unknown[]).includes(value);
}

/** Where a comment on a text belongs. */
export interface CommentAnchor {
  quote: string;
  /** Which of several places with these words, from 0. */
  occurrence: number;
  /** Of the text as it was then. */
  bodyHash: string;
}

export interface ElementRung {
  tag: string;
  /** The element's `data-design-id`. */
  designId: string | null;
  label: string | null;
}

/** Where a comment on a page belongs. */
export interface ElementCommentAnchor {
  kind: 'element';
  designId: string | null;
  /** The element that was picked, then what contains it, outwards. */
  ancestorStack: ElementRung[];
  /** The rung that is meant: people may widen what they have picked. */
  pickedIndex: number;
}

export type FeedbackAnchor = CommentAnchor | ElementCommentAnchor;

export function isElementAnchor(anchor: FeedbackAnchor): anchor is ElementCommentAnchor {
  return 'kind' in anchor && anchor.kind === 'element';
}

/** A run that waits for a person. */
export const FEEDBACK_PARKED_RUN_STATUSES = ['awaiting_review', 'awaiting_input'] as const;

/** On their way to an agent. A start takes them up again. */
export const DESIGN_BATCH_INFLIGHT_STATUSES = ['queued', 'dispatching', 'dispatched'] as const;

export type FeedbackBatchStatus =
  'pending' | 'applied' | 'failed' | 'blocked' | (typeof DESIGN_BATCH_INFLIGHT_STATUSES)[number];

/** What comments are about: each idea of a run has its own, also where one tab shows several. */
export interface FeedbackDocument {
  runId: string;
  atype: FeedbackAtype;
  /** The idea. */
  sourceRef: string;
}

export interface FeedbackComment extends FeedbackDocument {
  id: string;
  projectId: number;
  batchId: string | null;
  anchor: FeedbackAnchor;
  body: string;
  status: 'draft' | 'sent' | 'addressed';
  createdAt: string;
  updatedAt: string;
  sentAt: string | null;
  addressedAt: string | null;
}

/** Comments that were sent together. */
export interface FeedbackBatch extends FeedbackDocument {
  id: string;
  projectId: number;
  /** From 1, for each document. */
  round: number;
  status: FeedbackBatchStatus;
  error: string | null;
  createdAt: string;
  appliedAt: string | null;
  /** The design session that gets it. */
  sessionId: string | null;
  currentAttemptId: string | null;
  attemptCount: number;
  blockedReason: string | null;
  dispatchedAt: string | null;
  appliedPrototypeRevision: number | null;
}

export interface FeedbackLists {
  comments: FeedbackComment[];
  batches: FeedbackBatch[];
}

/** All there is about the document now. */
export interface FeedbackChangedEvent extends FeedbackDocument, FeedbackLists {
  projectId: number;
}
