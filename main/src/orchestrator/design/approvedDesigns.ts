/** The table of approved designs. An idea has one at most, and those before it stay as its history. */
import { randomBytes } from 'node:crypto';
import { relative } from 'node:path';
import type { ApprovedDesign } from '../../../../shared/types/design';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { readPrototypePage } from '../artifactSnapshots';

const DESIGN = `
  SELECT id, idea_id AS ideaId, project_id AS projectId, handoff_id AS handoffId, session_id AS sessionId,
    draft_revision AS draftRevision, prototype_artifact_id AS prototypeArtifactId,
    prototype_revision AS prototypeRevision, snapshot_path AS snapshotPath, approved_at AS approvedAt,
    superseded_at AS supersededAt, source, source_run_id AS sourceRunId
  FROM approved_designs`;

const currentDesign = statement<[ideaId: string], ApprovedDesign>(
  `${DESIGN} WHERE idea_id = ? AND superseded_at IS NULL`,
);

export function getCurrentApprovedDesign(db: DatabaseLike, ideaId: string): ApprovedDesign | null {
  return currentDesign(db).get(ideaId) ?? null;
}

/** Null when there is none, or when its file is gone. */
export async function readApprovedPage(
  snapshotBaseDir: string,
  design: ApprovedDesign | null,
): Promise<string | null> {
  return design && readPrototypePage(snapshotBaseDir, relative(snapshotBaseDir, design.snapshotPath));
}

const supersede = statement<[now: string, ideaId: string]>(
  'UPDATE approved_designs SET superseded_at = ? WHERE idea_id = ? AND superseded_at IS NULL',
);

const insert = statement<[Omit<ApprovedDesign, 'supersededAt'>]>(`
  INSERT INTO approved_designs (id, idea_id, project_id, handoff_id, session_id, draft_revision,
    prototype_artifact_id, prototype_revision, snapshot_path, approved_at, source, source_run_id)
  VALUES (@id, @ideaId, @projectId, @handoffId, @sessionId, @draftRevision, @prototypeArtifactId,
    @prototypeRevision, @snapshotPath, @approvedAt, @source, @sourceRunId)`);

/** Part of a transaction, in which the design takes the place of the last one. */
export function publishApprovedDesign(
  db: DatabaseLike,
  design: Omit<ApprovedDesign, 'id' | 'supersededAt'>,
): void {
  supersede(db).run(design.approvedAt, design.ideaId);
  insert(db).run({ id: `apd_${randomBytes(10).toString('hex')}`, ...design });
}
