/** What a workflow run leaves for people to look at, by type. */

/**
 * "template" is drawn by the page from backlog records or from markdown, "canvas" shows what lies in the
 * artifact itself: pages and pictures.
 */
export type ArtifactRenderMode = 'template' | 'canvas';

export interface ArtifactPolicy {
  renderMode: ArtifactRenderMode;
  /** A committed snapshot is only whole with the prototype's page in it. */
  requiresPrototypeBytes: boolean;
}

const TEXT = { renderMode: 'template', requiresPrototypeBytes: false } as const;
const CANVAS = { renderMode: 'canvas', requiresPrototypeBytes: false } as const;
const PROTOTYPE = { renderMode: 'canvas', requiresPrototypeBytes: true } as const;

/** The whole vocabulary of artifact types. Whoever accepts a type asks this table. */
export const ARTIFACT_POLICIES = {
  'idea-spec': TEXT,
  'decomposed-stories': TEXT,
  screenshots: CANVAS,
  'ui-prototype': PROTOTYPE,
  generic: CANVAS,
  'interactive-prototype': PROTOTYPE,
  'arch-design': TEXT,
  'compound-recommendations': TEXT,
  'approve-ideas': TEXT,
  'approve-designs': TEXT,
  'eval-report': TEXT,
  'verify-runbook': TEXT,
  'project-brief': TEXT,
  'idea-summary': TEXT,
  'adversarial-review': TEXT,
} as const satisfies Record<string, ArtifactPolicy>;

export type ArtifactType = keyof typeof ARTIFACT_POLICIES;

export const ARTIFACT_TYPES = Object.keys(ARTIFACT_POLICIES) as ArtifactType[];

export const ARTIFACT_RENDER_MODE = Object.fromEntries(
  ARTIFACT_TYPES.map((type) => [type, ARTIFACT_POLICIES[type].renderMode]),
) as Record<ArtifactType, ArtifactRenderMode>;

/** Marks the one tab that stands for all ideas of a run. */
export const COMBINED_BATCH_PAYLOAD_JSON = JSON.stringify({ combined: true });

/** Where committed artifacts lie in a project while the settings name no other folder. */
export const DEFAULT_ARTIFACT_COMMIT_DIR = '.halvoran/artifacts';

/** Written into the manifest of every committed snapshot. */
export const ARTIFACT_SNAPSHOT_SCHEMA_VERSION = 2;

/** The types whose artifact is a page. */
export type PrototypeType = 'ui-prototype' | 'interactive-prototype';

/** The page of a prototype, in a run's artifacts folder and in the `files` folder of a snapshot. */
export const PROTOTYPE_HTML_RELPATH = 'prototype/index.html';

/** A larger page counts as absent. */
export const MAX_PROTOTYPE_HTML_BYTES = 4 * 1024 * 1024;

// A prototype is one file written by an agent: it brings everything along and reaches nothing outside.
const SELF_CONTAINED = [
  "default-src 'none'",
  "style-src 'unsafe-inline'",
  'img-src data: blob:',
  'font-src data:',
  'media-src data: blob:',
  "base-uri 'none'",
  "form-action 'none'",
];

export const ARTIFACT_PROTOTYPE_CSP = SELF_CONTAINED.join('; ');

/** The same for documents that run their own scripts. */
export const ARTIFACT_INTERACTIVE_CSP = [...SELF_CONTAINED, "script-src 'unsafe-inline'"].join('; ');

/** One deliverable of a run, whether the run still holds it or it was kept in the project. */
export interface Artifact {
  id: string;
  runId: string;
  sessionId: string | null;
  atype: ArtifactType;
  label: string;
  /** The step that made it, in words. */
  stepOrigin: string | null;
  mode: ArtifactRenderMode;
  /** Kept in the project, where it outlives the run. */
  committed: boolean;
  sessionOnly: boolean;
  isNew: boolean;
  payloadJson: string | null;
  /** What it was made from: an idea, for the types that a run has once per idea. */
  sourceRef: string | null;
  createdAt: string;
  committedAt: string | null;
}

export interface ArtifactChangedEvent {
  projectId: number;
  runId: string;
  sessionId: string | null;
  action: 'created' | 'updated' | 'deleted';
  artifactId: string;
  atype: ArtifactType;
  /** Null once it is gone. */
  artifact: Artifact | null;
}

/** A run has these once for each idea. Every other type it has once. */
export const ARTIFACTS_PER_IDEA: readonly ArtifactType[] = ['idea-spec', 'arch-design'];
