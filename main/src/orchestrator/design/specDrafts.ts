/** The table of design specs in the making. Each save adds one, so that an approval names exactly what was read. */
import { randomBytes } from 'node:crypto';
import type { DatabaseLike } from '../../../../shared/types/seams';
import {
  DESIGN_SPEC_SECTION_HEADING,
  fenceScanner,
  H2_LINE_RE,
} from '../../../../shared/utils/markdownSections';
import { statement } from '../../database/statement';
import type { CurrentPrototype } from '../artifactRouter';

export interface SpecDraft {
  sessionId: string;
  ideaId: string;
  draftRevision: number;
  markdown: string;
  /** The prototype that it describes, as that was then. Null when there was none. */
  artifactId: string | null;
  artifactRevision: number | null;
}

const DRAFT = `
  SELECT session_id AS sessionId, idea_id AS ideaId, draft_revision AS draftRevision, spec_markdown AS markdown,
    bound_artifact_id AS artifactId, bound_artifact_revision AS artifactRevision
  FROM design_spec_drafts`;

const latestDraft = statement<[sessionId: string], SpecDraft>(
  `${DRAFT} WHERE session_id = ? ORDER BY draft_revision DESC LIMIT 1`,
);
const draftAt = statement<[sessionId: string, draftRevision: number], SpecDraft>(
  `${DRAFT} WHERE session_id = ? AND draft_revision = ?`,
);

export function findLatestDraft(db: DatabaseLike, sessionId: string): SpecDraft | undefined {
  return latestDraft(db).get(sessionId);
}

export function findDraft(db: DatabaseLike, sessionId: string, revision: number): SpecDraft | undefined {
  return draftAt(db).get(sessionId, revision);
}

const insertDraft = statement<[Record<string, string | number | null>], { draftRevision: number }>(`
  INSERT INTO design_spec_drafts (id, session_id, idea_id, draft_revision, spec_markdown, bound_artifact_id,
    bound_artifact_revision, created_at)
  SELECT @id, @sessionId, @ideaId, COALESCE(MAX(draft_revision), 0) + 1, @markdown, @artifactId, @revision, @now
  FROM design_spec_drafts WHERE session_id = @sessionId
  RETURNING draft_revision AS draftRevision`);

/** Answers the draft's revision. */
export function saveSpecDraft(
  db: DatabaseLike,
  draft: { sessionId: string; ideaId: string; markdown: string; prototype: CurrentPrototype | null },
): number {
  const { prototype, ...said } = draft;
  return insertDraft(db).get({
    id: `dsd_${randomBytes(10).toString('hex')}`,
    ...said,
    artifactId: prototype?.artifactId ?? null,
    revision: prototype?.revision ?? null,
    now: new Date().toISOString(),
  })!.draftRevision;
}

const OWN_HEADING = new RegExp(`^##\\s+${DESIGN_SPEC_SECTION_HEADING}\\s*$`, 'i');

/**
 * The draft as a section of an idea's body. A heading of the second level in it would begin a section of its own, and
 * might take the place of another one of the idea.
 */
export function toDesignSpecSection(markdown: string): string {
  const isFenced = fenceScanner();
  const lines = markdown.split(/\r?\n/).flatMap((line) => {
    if (isFenced(line) || !H2_LINE_RE.test(line)) return line;
    return OWN_HEADING.test(line) ? [] : `#${line}`;
  });
  return `## ${DESIGN_SPEC_SECTION_HEADING}\n\n${lines.join('\n').trim()}\n`;
}
