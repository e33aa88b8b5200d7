/** The table of what runs hold. Only `ArtifactRouter` writes it. */
import type { Artifact, ArtifactType } from '../../../../shared/types/artifacts';
import { statement } from '../../database/statement';
import type { ArtifactRow } from '../artifactSnapshots';

/**
 * SQLite has no boolean type, so the three flags are 0 or 1 here and turn into true or false only
 * in `toArtifact`.
 */
export interface StoredArtifact extends ArtifactRow {
  committed: 0 | 1;
  session_only: 0 | 1;
  is_new: 0 | 1;
  /** Grows with every change of what the artifact says. */
  revision: number;
}

export interface ArtifactRun {
  id: string;
  project_id: number;
  session_id: string | null;
}

export const selectArtifactRun = statement<[runId: string], ArtifactRun>(
  'SELECT id, project_id, session_id FROM workflow_runs WHERE id = ?',
);

/**
 * The id settles the order of runs created at the same moment, so repeated reads list them alike.
 */
export const selectRunIdsOfSession = statement<[sessionId: string, projectId: number], { id: string }>(
  'SELECT id FROM workflow_runs WHERE session_id = ? AND project_id = ? ORDER BY created_at, id',
);

export const selectArtifact = statement<[id: string], StoredArtifact>('SELECT * FROM artifacts WHERE id = ?');

/**
 * Artifacts with the same `created_at` fall back to `rowid`, so the order does not depend on how
 * SQLite happens to scan the table.
 */
export const selectArtifactsOfRun = statement<[runId: string], StoredArtifact>(
  'SELECT * FROM artifacts WHERE run_id = ? ORDER BY created_at, rowid',
);

export const selectArtifactOfType = statement<[runId: string, atype: ArtifactType], StoredArtifact>(
  'SELECT * FROM artifacts WHERE run_id = ? AND atype = ?',
);

/**
 * In SQL, `=` does not hold between two nulls. COALESCE gives a missing source the same text on
 * both sides, so an artifact without a source is found when null is passed.
 */
export const selectArtifactOfIdea = statement<
  [runId: string, atype: ArtifactType, sourceRef: string | null],
  StoredArtifact
>(`SELECT * FROM artifacts WHERE run_id = ? AND atype = ? AND COALESCE(source_ref, '') = COALESCE(?, '')`);

export const insertArtifact = statement<
  [Omit<StoredArtifact, 'committed' | 'session_only' | 'is_new' | 'revision' | 'committed_at'>]
>(`
  INSERT INTO artifacts (id, run_id, session_id, atype, label, step_origin, mode, payload_json, source_ref,
    created_at, reported_at)
  VALUES (@id, @run_id, @session_id, @atype, @label, @step_origin, @mode, @payload_json, @source_ref,
    @created_at, @created_at)`);

/**
 * The revision rises with each run of this statement, even if the values are the same as before,
 * so a caller has to find out first whether anything differs. Label, payload and flag are replaced
 * together; a null payload erases the stored one.
 */
export const changeArtifact = statement<
  [{ id: string; label: string; payload: string | null; isNew: 0 | 1 }]
>(`
  UPDATE artifacts SET label = @label, payload_json = @payload, is_new = @isNew, revision = revision + 1
  WHERE id = @id`);

/**
 * Leaves the revision alone, because a repeated report does not change what the artifact says.
 */
export const stampReport = statement<[reportedAt: string, id: string]>(
  'UPDATE artifacts SET reported_at = ? WHERE id = ?',
);

export const markCommitted = statement<[committedAt: string, id: string]>(
  'UPDATE artifacts SET committed = 1, committed_at = ? WHERE id = ?',
);

export const deleteArtifact = statement<[id: string]>('DELETE FROM artifacts WHERE id = ?');

/**
 * The revision is not passed on; code that needs it, such as a comparison of prototypes, has to
 * work with the row.
 */
export function toArtifact(row: StoredArtifact): Artifact {
  return {
    id: row.id,
    runId: row.run_id,
    sessionId: row.session_id,
    atype: row.atype,
    label: row.label,
    stepOrigin: row.step_origin,
    mode: row.mode,
    committed: row.committed === 1,
    sessionOnly: row.session_only === 1,
    isNew: row.is_new === 1,
    payloadJson: row.payload_json,
    sourceRef: row.source_ref,
    createdAt: row.created_at,
    committedAt: row.committed_at,
  };
}
