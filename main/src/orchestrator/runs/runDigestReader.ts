/** What a run has made so far, short enough for the prompts of its supervisor. */
import type { BacklogEntityType } from '../../../../shared/types/backlog';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { statement } from '../../database/statement';
import { errorMessage } from '../../utils/errorMessage';
import { listRunCreatedEpicIds, listRunCreatedTaskIds, listRunOwnedIdeaIds } from '../runEntityOwnership';

/**
 * Refs, titles and labels do not count towards the total limit, only `markdown` and `body` do.
 */
export interface RunDigest {
  artifacts: { atype: string; label: string; markdown: string }[];
  entities: { kind: BacklogEntityType; ref: string; title: string; body: string }[];
}

/** Documents that a run has written. Others are read where they come from. */
export const RUN_DIGEST_ARTIFACT_ATYPES = [
  'adversarial-review',
  'project-brief',
  'verify-runbook',
  'compound-recommendations',
  'eval-report',
] as const;

export const RUN_DIGEST_ITEM_MAX_CHARS = 12_000;
export const RUN_DIGEST_TOTAL_MAX_CHARS = 60_000;
/** Ends a text that was cut, so that its reader knows. */
export const RUN_DIGEST_TRUNCATION_MARKER = '… [truncated]';

/**
 * Spends one budget across both lists, so entities get only what the documents have left over. A
 * read that throws leads to a warning and an empty digest, without what was gathered before.
 */
export function readRunDigest(db: DatabaseLike, runId: string, logger?: LoggerLike): RunDigest {
  const digest: RunDigest = { artifacts: [], entities: [] };
  try {
    let budget = RUN_DIGEST_TOTAL_MAX_CHARS;
    // Charges what is kept, marker included, and not the original length: a text of 13,000
    // characters costs 12,000.
    const cut = (text: string) => {
      const kept = cutTo(text, Math.min(RUN_DIGEST_ITEM_MAX_CHARS, budget));
      budget -= kept.length;
      return kept;
    };
    for (const { markdown, ...artifact } of readArtifacts(db, runId)) {
      if (budget <= 0) break;
      digest.artifacts.push({ ...artifact, markdown: cut(markdown) });
    }
    for (const { body, ...entity } of readEntities(db, runId)) {
      if (budget <= 0) break; // one without a body would look as if it had none
      digest.entities.push({ ...entity, body: cut(body) });
    }
    return digest;
  } catch (error) {
    const context = { runId, error: errorMessage(error) };
    logger?.warn('[runDigestReader] run digest read failed (fail-soft)', context);
    return { artifacts: [], entities: [] };
  }
}

/**
 * The ending counts towards the limit: at 12,000 it takes 14 characters, and 11,986 of the text
 * remain. Below 14 it still comes whole, so the result can exceed the limit and push the caller's
 * budget below zero.
 */
function cutTo(text: string, limit: number): string {
  if (text.length <= limit) return text;
  const ending = `\n${RUN_DIGEST_TRUNCATION_MARKER}`;
  return text.slice(0, Math.max(0, limit - ending.length)) + ending;
}

/**
 * The types arrive as one JSON parameter, so the SQL stays the same however many there are.
 */
const documents = statement<[runId: string, atypes: string], Record<string, unknown>>(`
  SELECT atype, label, payload_json FROM artifacts
  WHERE run_id = ? AND atype IN (SELECT value FROM json_each(?)) ORDER BY created_at, id`);

function readArtifacts(db: DatabaseLike, runId: string): RunDigest['artifacts'] {
  const rows = orNone(() => documents(db).all(runId, JSON.stringify(RUN_DIGEST_ARTIFACT_ATYPES)));
  return rows.flatMap(({ atype, label, payload_json }) => {
    const payload = parsedJson(text(payload_json));
    // A payload that is no record, or whose markdown is not a string or is blank, drops its row.
    const markdown = isRecord(payload) ? text(payload['markdown']).trim() : '';
    return markdown ? [{ atype: text(atype), label: text(label) || text(atype), markdown }] : [];
  });
}

const entitiesOf = (table: 'ideas' | 'epics' | 'tasks') =>
  statement<[ids: string], Record<string, unknown>>(`
    SELECT ref, title, body FROM ${table}
    WHERE id IN (SELECT value FROM json_each(?)) ORDER BY created_at, ref`);

/**
 * The order matters: ideas draw on the budget before epics, and epics before tasks, so tasks are
 * the first to be left out.
 */
const KINDS = [
  { kind: 'idea', rows: entitiesOf('ideas'), idsOf: listRunOwnedIdeaIds },
  { kind: 'epic', rows: entitiesOf('epics'), idsOf: listRunCreatedEpicIds },
  { kind: 'task', rows: entitiesOf('tasks'), idsOf: listRunCreatedTaskIds },
] as const;

function readEntities(db: DatabaseLike, runId: string): RunDigest['entities'] {
  return KINDS.flatMap(({ kind, rows, idsOf }) => {
    const ids = idsOf(db, runId);
    // Each table is guarded by itself, so a missing one costs only its own kind. An error from
    // `idsOf` is not caught here and empties the whole digest in `readRunDigest`.
    const found = ids.length > 0 ? orNone(() => rows(db).all(JSON.stringify(ids))) : [];
    return found.map(({ ref, title, body }) => ({
      kind,
      ref: text(ref),
      title: text(title),
      body: text(body),
    }));
  });
}

/** A run of an older database may lack a table or a column. */
function orNone<Row>(read: () => Row[]): Row[] {
  // Whatever the error, it counts as no rows, and nothing is logged.
  try {
    return read();
  } catch {
    return [];
  }
}

/**
 * Null and other values that are not strings become '', which lets callers fall back with `||`.
 */
function text(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
