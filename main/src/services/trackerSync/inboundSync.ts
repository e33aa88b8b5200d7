import { Breaths } from '../../utils/workSlices';
import type { TrackerIssue } from './adapterTypes';
import { type CursorKey, compareCursor, computeSince, cursorOf, OVERLAP_WINDOW_MS } from './baseline';
import { TrackerListingCutOffError } from './errors';
import { IssueImporter } from './issueImport';
import { syncLinkedIssue, undoInterruptedMerges } from './linkedIssue';
import { type ConnectionRow, getLinkByExternal, hasUnresolvedWrite, updateConnectionSettings } from './store';
import {
  type Directions,
  type InboundDeps,
  type InboundReport,
  type Outcome,
  openContext,
  type SyncContext,
} from './syncContext';

/**
 * Brings what has changed in the tracker since the last pass into the backlog. The connection's cursor moves only across
 * issues that are settled, so whatever has to wait is read again.
 */
export async function runInboundSync(
  deps: InboundDeps,
  connection: ConnectionRow,
  directions: Directions,
): Promise<InboundReport> {
  undoInterruptedMerges(deps, connection.id);
  const ctx = await openContext(deps, connection, directions);
  const cursor = cursorOf(connection);
  const seen = settledIssues(deps.db, connection);
  const isKnown = (issue: CursorKey) =>
    seen.get(issue.externalId) === issue.updatedAt || (cursor !== null && compareCursor(issue, cursor) === 0);
  let cutOff: TrackerListingCutOffError | undefined;
  const listed = await deps.adapter
    .listIssues(ctx.selection, computeSince(connection), isKnown)
    .catch((error: unknown) => {
      if (!(error instanceof TrackerListingCutOffError)) throw error;
      cutOff = error;
      return error.issues;
    });

  const importer = new IssueImporter(ctx);
  const breaths = new Breaths();
  let last: CursorKey | null = null;
  let isUnbroken = true;
  for (const issue of listed.sort(compareCursor)) {
    const outcome = isKnown(issue) ? 'settled' : await syncIssue(ctx, importer, issue);
    if (outcome === 'stopping') break;
    if (outcome === 'held') isUnbroken = false;
    else seen.set(issue.externalId, issue.updatedAt);
    if (isUnbroken) last = issue;
    await breaths.take();
  }
  if (last && (cursor === null || compareCursor(last, cursor) > 0)) {
    updateConnectionSettings(deps.db, connection.id, {
      cursor_updated_at: last.updatedAt,
      cursor_external_id: last.externalId,
    });
    forgetBefore(seen, Date.parse(last.updatedAt) - OVERLAP_WINDOW_MS);
  }
  if (cutOff) throw cutOff;
  return ctx.report;
}

/** Also for issues that were fetched one by one. */
export async function syncIssue(
  ctx: SyncContext,
  importer: IssueImporter,
  issue: TrackerIssue,
): Promise<Outcome> {
  const { db, connection } = ctx;
  if (hasUnresolvedWrite(db, connection.id, issue.externalId)) return 'stopping';
  const link = getLinkByExternal(db, connection.id, issue.externalId);
  if (link) return syncLinkedIssue(ctx, link, issue);
  const { kind } = await importer.take(issue);
  return kind === 'held' || kind === 'stopping' ? kind : 'settled';
}

/**
 * The issues around the cursor that were settled, by their times of change. An issue that changes while a long listing
 * runs can come out older than the cursor, so being older is no reason to pass over it.
 */
const settledLately = new WeakMap<InboundDeps['db'], Map<string, SettledIssues>>();

interface SettledIssues {
  /** Changed settings judge every issue anew. */
  generation: number;
  updatedAt: Map<string, string>;
}

function settledIssues(
  db: InboundDeps['db'],
  { id, config_generation: generation }: ConnectionRow,
): Map<string, string> {
  const connections = settledLately.get(db) ?? new Map<string, SettledIssues>();
  settledLately.set(db, connections);
  const known = connections.get(id);
  if (known?.generation === generation) return known.updatedAt;
  const updatedAt = new Map<string, string>();
  connections.set(id, { generation, updatedAt });
  return updatedAt;
}

function forgetBefore(seen: Map<string, string>, instant: number): void {
  for (const [externalId, updatedAt] of seen) {
    if (Date.parse(updatedAt) < instant) seen.delete(externalId);
  }
}
