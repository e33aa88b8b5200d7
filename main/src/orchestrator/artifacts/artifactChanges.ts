/** What may be asked of the artifacts, and what a report changes about one that is there already. */
import {
  ARTIFACT_RENDER_MODE,
  ARTIFACTS_PER_IDEA,
  type ArtifactType,
} from '../../../../shared/types/artifacts';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import type { FieldChange } from '../entityEvents';
import { type StoredArtifact, selectArtifactOfIdea, selectArtifactOfType } from './artifactTable';
import { mergeScreenshots } from './screenshotsPayload';

export interface CreateArtifact {
  op: 'create';
  /** "user", "orchestrator", or "agent:" and the agent's role. */
  actor: string;
  runId: string;
  atype: ArtifactType;
  label: string;
  /** JSON. Left out it keeps what is stored, and null clears it. */
  payloadJson?: string | null;
  /** The idea, for the types that a run has once for each. */
  sourceRef?: string | null;
  /** Stays that of the first report. */
  stepOrigin?: string | null;
  isNew?: boolean;
}

export interface UpdateArtifact {
  op: 'update';
  actor: string;
  artifactId: string;
  label?: string;
  payloadJson?: string | null;
}

/** Keeps the artifact in the project. */
export interface CommitArtifact {
  op: 'commit';
  actor: string;
  artifactId: string;
}

export type ArtifactChange = CreateArtifact | UpdateArtifact | CommitArtifact;

export type ArtifactErrorCode =
  'not_found' | 'run_not_found' | 'wrong_project' | 'invalid_atype' | 'invalid_payload' | 'already_committed';

/** A change that is refused. Nothing of it is written. */
export class ArtifactError extends Error {
  override readonly name = 'ArtifactError';

  constructor(
    readonly code: ArtifactErrorCode,
    message: string,
  ) {
    super(message);
  }
}

export function refuseInvalid(change: ArtifactChange): void {
  if (change.op === 'create' && !Object.hasOwn(ARTIFACT_RENDER_MODE, change.atype)) {
    throw new ArtifactError('invalid_atype', `There are no artifacts of the type "${change.atype}".`);
  }
  if (change.op === 'commit' || typeof change.payloadJson !== 'string') return;
  try {
    JSON.parse(change.payloadJson);
  } catch {
    throw new ArtifactError('invalid_payload', 'The payload of an artifact has to be JSON.');
  }
}

/** The one that a report of this type is about. */
export function findReported(
  db: DatabaseLike,
  { runId, atype, sourceRef = null }: CreateArtifact,
): StoredArtifact | undefined {
  return ARTIFACTS_PER_IDEA.includes(atype)
    ? selectArtifactOfIdea(db).get(runId, atype, sourceRef)
    : selectArtifactOfType(db).get(runId, atype);
}

const sameContent = statement<[Record<string, string | number | null>], { id: string }>(`
  SELECT artifact.id FROM artifacts artifact JOIN workflow_runs run ON run.id = artifact.run_id
  WHERE artifact.run_id = @runId AND atype = @atype AND label = @label AND run.project_id = @projectId
    AND (@isPerIdea = 0 OR COALESCE(source_ref, '') = COALESCE(@sourceRef, ''))
    AND (@keepsPayload = 1 OR payload_json IS @payload)`);

/** The artifact that says all this already. Agents repeat themselves after every step, so it is found in one go. */
export function findRepeated(
  db: DatabaseLike,
  projectId: number,
  { runId, atype, label, payloadJson, sourceRef = null }: CreateArtifact,
): string | undefined {
  return sameContent(db).get({
    ...{ projectId, runId, atype, label, sourceRef },
    isPerIdea: ARTIFACTS_PER_IDEA.includes(atype) ? 1 : 0,
    keepsPayload: payloadJson === undefined ? 1 : 0,
    payload: payloadJson ?? null,
  })?.id;
}

export interface ArtifactContent {
  label: string;
  payload: string | null;
}

export function contentAfter(
  stored: StoredArtifact,
  change: CreateArtifact | UpdateArtifact,
): ArtifactContent {
  const { label = stored.label, payloadJson: given = stored.payload_json } = change;
  const isMerged = change.op === 'create' && change.atype === 'screenshots' && typeof given === 'string';
  return { label, payload: isMerged ? mergeScreenshots(stored.payload_json, given) : given };
}

/** For the history, which outlives the artifact and never holds what it said. */
export function listChanges(before: ArtifactContent | null, after: ArtifactContent): FieldChange[] {
  const changes: FieldChange[] = [];
  if (before?.label !== after.label) {
    changes.push({ field: 'label', from: before?.label ?? null, to: after.label });
  }
  if ((before?.payload ?? null) !== after.payload) {
    const from = before?.payload == null ? null : 'present';
    changes.push({ field: 'payload_json', from, to: after.payload === null ? 'cleared' : 'present' });
  }
  return changes;
}
