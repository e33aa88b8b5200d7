/** Finds items of a backlog that stand in the tracker already, by their titles. */
import type { DatabaseLike } from '../../../../shared/types/seams';
import type { LinkableEntityType, ReconcileRow } from '../../../../shared/types/trackerSync';
import { statement } from '../../database/statement';
import { Breaths } from '../../utils/workSlices';

/**
 * A score equal to this still counts: three shared words out of four different ones give 3 / 4 =
 * 0.75, two out of four give 0.5.
 */
export const TITLE_MATCH_THRESHOLD = 0.75;

/**
 * `reconcilePreview` takes raw titles in this shape, `suggestMatch` normalized ones.
 */
interface TitledIssue {
  externalId: string;
  title: string;
}

/** Two items may be offered the same issue. The user decides. */
export async function reconcilePreview(
  db: DatabaseLike,
  projectId: number,
  issues: readonly TitledIssue[],
): Promise<ReconcileRow[]> {
  const normalized = issues.map(({ externalId, title }) => ({ externalId, title: normalizeTitle(title) }));
  const rows: ReconcileRow[] = [];
  const breaths = new Breaths();
  for (const { type: entityType, id: entityId, ref, title } of listReconcileCandidates(db, projectId)) {
    const suggestedExternalId = suggestMatch(title, normalized);
    rows.push({ entityType, entityId, ref, title, suggestedExternalId });
    await breaths.take();
  }
  return rows;
}

export interface ReconcileCandidate {
  id: string;
  type: LinkableEntityType;
  ref: string;
  title: string;
}

/**
 * `type` becomes part of the SQL text, as table name and as literal, so it must stay one of the
 * fixed types. The check for links does not ask whether they are orphaned, so an item that was
 * linked once stays out.
 */
const candidatesIn = (type: LinkableEntityType, condition = '') => `
  SELECT item.id, '${type}' AS type, item.ref, item.title
  FROM ${type}s item JOIN board_stages stage ON stage.id = item.stage_id
  WHERE item.project_id = @projectId AND item.archived_at IS NULL AND item.experiment_id IS NULL
    AND stage.is_terminal = 0 ${condition} AND NOT EXISTS (
      SELECT 1 FROM entity_external_links WHERE entity_type = '${type}' AND entity_id = item.id
    )`;

const candidates = statement<[{ projectId: number }], ReconcileCandidate>(`
  ${candidatesIn('idea', 'AND item.decomposed_at IS NULL')}
  UNION ALL
  ${candidatesIn('task')}
  ORDER BY type, ref`);

/** What is open and belongs to no tracker. */
export function listReconcileCandidates(db: DatabaseLike, projectId: number): ReconcileCandidate[] {
  return candidates(db).all({ projectId });
}

/** The titles of `issues` are normalized already. */
export function suggestMatch(localTitle: string, issues: readonly TitledIssue[]): string | null {
  const title = normalizeTitle(localTitle);
  let best = { externalId: null as string | null, score: 0 };
  for (const { externalId, title: other } of issues) {
    const score = titleScore(title, other);
    if (score < TITLE_MATCH_THRESHOLD) continue;
    // Ids are compared as strings, so '10' comes before '9'. This makes the result independent of
    // the order of `issues`.
    const isFirstOfEquals = score === best.score && best.externalId !== null && externalId < best.externalId;
    if (score > best.score || isFirstOfEquals) best = { externalId, score };
  }
  return best.externalId;
}

/** From 0 to 1, for normalized titles. */
export function titleScore(one: string, other: string): number {
  // Must come first: every string includes the empty one, so an item without a title would match
  // with 1.
  if (one === '' || other === '') return 0;
  if (one.includes(other) || other.includes(one)) return 1;
  const [words, otherWords] = [tokenize(one), tokenize(other)];
  const shared = [...words].filter((word) => otherWords.has(word)).length;
  // Shared words over all different words: 'ship tracker sync' and 'ship the tracker sync' give 3
  // / (3 + 4 - 3) = 0.75.
  return shared / (words.size + otherWords.size - shared);
}

/**
 * Keeps letters and numbers of any script, and turns each run of other signs into one space.
 * 'Ship: Tracker, sync!' becomes 'ship tracker sync', and a title of signs alone becomes empty.
 */
export function normalizeTitle(title: string): string {
  return title
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
}

function tokenize(normalizedTitle: string): Set<string> {
  return new Set(normalizedTitle.split(' '));
}
