/** The table of approvals on their way. Each step is a guarded change of state, so that none is ever done twice. */
import type { DesignApprovalCode } from '../../../../shared/types/design';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';

/**
 * An 'intent', 'snapshotted' or 'folded' row counts as open. A 'superseded' or 'failed' one no
 * longer stands in the way of its draft, while a 'complete' one still answers for it.
 */
export type HandoffState = 'intent' | 'snapshotted' | 'folded' | 'complete' | 'superseded' | 'failed';

export interface Handoff {
  id: string;
  sessionId: string;
  ideaId: string;
  projectId: number;
  draftRevision: number;
  prototypeArtifactId: string;
  prototypeRevision: number;
  expectedIdeaVersion: number;
  state: HandoffState;
  /** Of one that came to nothing: a code, a colon and a sentence. */
  error: string | null;
  snapshotPath: string | null;
}

/**
 * The aliases turn the columns into the field names of Handoff. The compiler does not compare the
 * two, so a new field has to be added in both places.
 */
const HANDOFF = `
  SELECT id, session_id AS sessionId, idea_id AS ideaId, project_id AS projectId, draft_revision AS draftRevision,
    prototype_artifact_id AS prototypeArtifactId, prototype_revision AS prototypeRevision,
    expected_idea_version AS expectedIdeaVersion, state, error, snapshot_path AS snapshotPath
  FROM design_handoffs`;

const handoffById = statement<[id: string], Handoff>(`${HANDOFF} WHERE id = ?`);

export function findHandoff(db: DatabaseLike, id: string): Handoff | undefined {
  return handoffById(db).get(id);
}

const handoffOfDraft = statement<[sessionId: string, draftRevision: number], Handoff>(`
  ${HANDOFF} WHERE session_id = ? AND draft_revision = ? AND state NOT IN ('superseded', 'failed')`);

/** The approval of this draft that is under way or done. */
export function findHandoffOfDraft(db: DatabaseLike, sessionId: string, draftRevision: number) {
  return handoffOfDraft(db).get(sessionId, draftRevision);
}

/**
 * Oldest first; the id settles the order of rows created at the same moment.
 */
const openHandoffs = statement<[], { id: string }>(`
  SELECT id FROM design_handoffs WHERE state IN ('intent', 'snapshotted', 'folded') ORDER BY created_at, id`);

export function listOpenHandoffIds(db: DatabaseLike): string[] {
  return openHandoffs(db)
    .all()
    .map(({ id }) => id);
}

/**
 * State, error and snapshot_path are not named here, so the table's own defaults decide what a new
 * row holds.
 */
const insert = statement<[Omit<Handoff, 'state' | 'error' | 'snapshotPath'> & { now: string }]>(`
  INSERT INTO design_handoffs (id, session_id, idea_id, project_id, draft_revision, prototype_artifact_id,
    prototype_revision, expected_idea_version, created_at, updated_at)
  VALUES (@id, @sessionId, @ideaId, @projectId, @draftRevision, @prototypeArtifactId, @prototypeRevision,
    @expectedIdeaVersion, @now, @now)`);

export function insertHandoff(
  db: DatabaseLike,
  handoff: Omit<Handoff, 'state' | 'error' | 'snapshotPath'>,
): void {
  insert(db).run({ ...handoff, now: new Date().toISOString() });
}

const move = statement<[Record<string, string | null>]>(`
  UPDATE design_handoffs SET state = @to, error = @error, updated_at = @now,
    snapshot_path = COALESCE(@snapshotPath, snapshot_path)
  WHERE id = @id AND state = @from`);

/** False when somebody else has moved it first. */
export function moveHandoff(
  db: DatabaseLike,
  { id, state: from }: Handoff,
  to: HandoffState,
  { snapshotPath, error }: { snapshotPath?: string; error?: string } = {},
): boolean {
  const now = new Date().toISOString();
  // If two callers both read 'intent' and move it to 'snapshotted', the first changes one row and
  // the second none, so the second gets false. The handoff passed in is not updated, so a further
  // move needs one that carries the new state.
  return (
    move(db).run({ id, from, to, snapshotPath: snapshotPath ?? null, error: error ?? null, now }).changes ===
    1
  );
}

/**
 * As a Record over the union, this fails to compile when a code is missing, which keeps the
 * runtime lookup in step with the type.
 */
const CODES: Record<DesignApprovalCode, true> = {
  'stale-draft': true,
  'stale-idea-version': true,
  'no-prototype': true,
  'link-broken': true,
  'unknown-draft': true,
  'already-complete': true,
};

/** Why a handoff came to nothing. */
export function readHandoffError({ error }: Handoff): { code: DesignApprovalCode; message: string } {
  // Splits at the first colon: 'stale-draft: Text: more' gives the code 'stale-draft' and the
  // message 'Text: more'. The s flag lets a message run over several lines. A null error or one
  // without a colon does not match, and both defaults below apply; an unknown code becomes
  // 'link-broken' but keeps its message.
  const [, code = '', message] = /^([^:]*):\s*(.*)$/s.exec(error ?? '') ?? [];
  return {
    code: Object.hasOwn(CODES, code.trim()) ? (code.trim() as DesignApprovalCode) : 'link-broken',
    message: message || 'The design could not be approved.',
  };
}
