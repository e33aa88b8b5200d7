/** What agents and compound runs read of the findings that are still open. */
import type { FindingLocation, FindingPriority, FindingSeverity } from '../../../../shared/types/reviews';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { isRecord } from '../../../../shared/utils/isRecord';
import { statement } from '../../database/statement';
import {
  HUMAN_AUDIENCE_CLAUSE,
  hasReviewItemsTable,
  parsePayload,
  type ReviewItemRow,
} from './reviewItemTable';

/** A finding as a compound run is seeded with it. */
export interface SeedFinding {
  id: string;
  title: string;
  body: string | null;
  severity: FindingSeverity | null;
  priority: FindingPriority | null;
  source: string | null;
  proposedTarget: string | null;
  suggestedFix: string | null;
  locations: FindingLocation[] | null;
}

export interface RunFinding extends SeedFinding {
  runId: string | null;
  category: string | null;
  blocking: boolean;
}

export interface ProjectFinding extends RunFinding {
  /** A person has approved it. */
  staged: boolean;
  createdAt: string;
}

const findingById = statement<[id: string], ReviewItemRow>(`
  SELECT * FROM review_items WHERE id = ? AND kind = 'finding'`);

/** Whatever its status: the run that is seeded with it may start later. */
export function selectFindingForSeed(db: DatabaseLike, reviewItemId: string): SeedFinding | null {
  const row = hasReviewItemsTable(db) ? findingById(db).get(reviewItemId) : undefined;
  return row ? toSeedFinding(row) : null;
}

/**
 * Only what agents filed. The system's own notices judge things that an agent cannot see, so it must not be
 * asked to refute them.
 */
const OPEN_AGENT_FINDING = `
  kind = 'finding' AND status = 'pending' AND source GLOB 'agent:*' AND ${HUMAN_AUDIENCE_CLAUSE}`;

const findingsOfRuns = statement<[runIdsJson: string], ReviewItemRow>(`
  SELECT * FROM review_items
  WHERE run_id IN (SELECT value FROM json_each(?)) AND ${OPEN_AGENT_FINDING}
  ORDER BY created_at, id`);

export function selectRunFindingsForRuns(db: DatabaseLike, runIds: readonly string[]): RunFinding[] {
  if (runIds.length === 0 || !hasReviewItemsTable(db)) return [];
  return findingsOfRuns(db).all(JSON.stringify(runIds)).map(toRunFinding);
}

export function selectRunFindings(db: DatabaseLike, runId: string): RunFinding[] {
  return selectRunFindingsForRuns(db, [runId]);
}

const findingsOfProject = statement<[projectId: number], ReviewItemRow>(`
  SELECT * FROM review_items
  WHERE project_id = ? AND status = 'pending' AND kind = 'finding' AND ${HUMAN_AUDIENCE_CLAUSE}
  ORDER BY created_at, id`);

/** With the system's own notices: a person steers the chat that asks for these. */
export function selectProjectFindings(db: DatabaseLike, projectId: number): ProjectFinding[] {
  if (!hasReviewItemsTable(db)) return [];
  return findingsOfProject(db)
    .all(projectId)
    .map((row) => ({ ...toRunFinding(row), staged: row.staged_at !== null, createdAt: row.created_at }));
}

const countFindings = statement<[runId: string], { count: number }>(`
  SELECT COUNT(*) AS count FROM review_items WHERE run_id = ? AND ${OPEN_AGENT_FINDING}`);

/** Never throws: a gate tells this number while it opens, and must open without it too. */
export function countRunPendingFindings(db: DatabaseLike, runId: string): number {
  try {
    return hasReviewItemsTable(db) ? (countFindings(db).get(runId)?.count ?? 0) : 0;
  } catch {
    return 0;
  }
}

function toRunFinding(row: ReviewItemRow): RunFinding {
  const category = liftText(parsePayload(row.payload_json), 'category');
  return { ...toSeedFinding(row), runId: row.run_id, category, blocking: row.blocking === 1 };
}

function toSeedFinding(row: ReviewItemRow): SeedFinding {
  const payload = parsePayload(row.payload_json);
  return {
    id: row.id,
    title: row.title,
    body: row.body,
    severity: row.severity,
    priority: row.priority,
    source: row.source,
    proposedTarget: liftText(payload, 'proposedTarget'),
    suggestedFix: liftText(payload, 'suggestedFix'),
    locations: liftLocations(payload),
  };
}

function liftText(payload: unknown, field: string): string | null {
  const value = isRecord(payload) ? payload[field] : undefined;
  return typeof value === 'string' && value.trim() ? value : null;
}

export function liftLocations(payload: unknown): FindingLocation[] | null {
  const listed = isRecord(payload) && Array.isArray(payload.locations) ? payload.locations : [];
  const locations = listed.flatMap((location: unknown): FindingLocation[] => {
    if (!isRecord(location) || typeof location.path !== 'string') return [];
    const { path, line } = location;
    return [typeof line === 'number' ? { path, line } : { path }];
  });
  return locations.length > 0 ? locations : null;
}
