/** Finds out when several lanes report one and the same broken build, which then is nobody's own fault. */
import { stripVTControlCharacters } from 'node:util';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { groupedBy } from '../../../../shared/utils/groupedBy';
import { statement } from '../../database/statement';
import type { BuildBreakGroup } from './controllerTypes';
import type { Walk } from './walk';

export const BUILD_BREAK_GROUP_MIN = 2;

const TITLE_PREFIX = /^\s*build break:\s*/i;
/** "file.ts:12:7" and "file.ts(12,7)" */
const PLACE_IN_FILE = /(\.[a-z]\w*)(?:\(\d+(?:,\s*\d+)?\)|:\d+(?::\d+)?)/gi;

/** What one error reads like, whoever hit it and wherever in its file. */
export function normalizeBuildBreak(title: string, worktreePath?: string | null): string {
  const text = stripVTControlCharacters(title).replace(TITLE_PREFIX, '');
  const local = worktreePath ? text.replaceAll(`${worktreePath}/`, '').replaceAll(worktreePath, '') : text;
  return local.replace(PLACE_IN_FILE, '$1').replace(/\s+/g, ' ').trim();
}

/** Short enough for a `source`, and free of what a compiler may print. 32-bit FNV-1a over UTF-16 units. */
export function buildBreakGroupKey(normalized: string): string {
  let hash = 0x811c9dc5;
  for (let position = 0; position < normalized.length; position += 1) {
    hash = Math.imul(hash ^ normalized.charCodeAt(position), 0x01000193);
  }
  return (hash >>> 0).toString(16).padStart(8, '0');
}

interface Report {
  id: string;
  title: string;
  taskId: string | null;
  worktreePath: string | null;
}

const reportsOfRun = statement<[runId: string], Report>(`
  SELECT item.id, item.title, run.worktree_path AS worktreePath,
    CASE item.entity_type WHEN 'task' THEN item.entity_id END AS taskId
  FROM review_items item JOIN workflow_runs run ON run.id = item.run_id
  WHERE item.run_id = ? AND item.kind = 'finding' AND item.status = 'pending'
    AND CASE WHEN json_valid(item.payload_json) THEN json_extract(item.payload_json, '$.category') END = 'build-break'
  ORDER BY item.created_at, item.id`);

export function sweepBuildBreaks(db: DatabaseLike, runId: string): BuildBreakGroup[] {
  const groups = groupedBy(reportsOfRun(db).all(runId), ({ title, worktreePath }) =>
    normalizeBuildBreak(title, worktreePath),
  );
  return [...groups].flatMap(([normalized, reports]) => {
    const count = new Set(reports.map(({ taskId, id }) => taskId ?? id)).size;
    return count < BUILD_BREAK_GROUP_MIN ? [] : [{ normalized, count, sampleTitle: reports[0]!.title }];
  });
}

/** One card for each break that several lanes report. It is advice: nothing pauses, nobody is sent to mend it. */
export async function announceBuildBreaks(walk: Walk): Promise<void> {
  const { runId, host, announcedBuildBreaks } = walk;
  const groups = await walk.ask('build-break sweep', () => host.sweepBuildBreaks?.(runId));
  for (const group of groups ?? []) {
    if (announcedBuildBreaks.has(group.normalized)) continue;
    announcedBuildBreaks.add(group.normalized);
    const sample = group.sampleTitle.slice(0, 120);
    walk.log('warn', `run '${runId}': ${group.count} lane report(s) share one build break: ${sample}`);
    walk.tell('the card for a build break', () => host.reportBuildBreakGroup?.({ runId, group }));
  }
}
