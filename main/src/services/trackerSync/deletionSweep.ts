import { findEntityById } from '../../orchestrator/backlog/entityTable';
import { Breaths } from '../../utils/workSlices';
import type { TrackerAdapter } from './adapterTypes';
import { parseBaseline } from './baseline';
import { syncIssue } from './inboundSync';
import { AWAITING_ADOPTION, IssueImporter } from './issueImport';
import { applyRemoteArchive, change, isAllowed, retireLink, syncLinkedIssue } from './linkedIssue';
import {
  type ConnectionRow,
  getLinkByExternal,
  hasOpenConflictForLink,
  type LinkRow,
  listLedgerEntries,
  listLinks,
  listLinksRetiredByRule,
  upsertLedgerEntry,
  upsertLink,
} from './store';
import { type Directions, type InboundDeps, openContext, type SyncContext } from './syncContext';

const NO_COUNTS = {
  /** Items archived because their issue is gone. */
  sweepArchived: 0,
  /** Issues that have moved out of the connection's source and stay linked. */
  outOfScope: 0,
  entityLocked: 0,
  reconcileImported: 0,
  resurrected: 0,
  /** Deletions that wait because the workspace changed meanwhile. */
  archivalDeferred: 0,
  /** Issues read one by one. */
  reconcileFetched: 0,
  /** Issues that an earlier sweep has decided about. */
  reconcileSkipped: 0,
  reconcileLedgered: 0,
  conflictsOpened: 0,
};
export type SweepReport = typeof NO_COUNTS;

/**
 * Finds what no listing of changes tells: issues that were deleted or came back, and, where times of change tell too
 * little, those that the cursor has never seen.
 */
export async function runDeletionSweep(
  deps: InboundDeps,
  connection: ConnectionRow,
  directions: Directions,
): Promise<SweepReport> {
  const { db, adapter } = deps;
  const ctx = await openContext(deps, connection, directions);
  const report = { ...NO_COUNTS };
  const guard = await openHeadGuard(deps, connection);
  const revisions = await listScope(adapter, ctx);
  const breaths = new Breaths();

  for (const link of listLinks(db, connection.id, { activeOnly: true })) {
    if (!revisions.has(link.external_id) && !hasOpenConflictForLink(db, link.id))
      await sweepMissing(ctx, link, guard, report);
    await breaths.take();
  }
  for (const link of listLinksRetiredByRule(db, connection.id)) {
    if (revisions.has(link.external_id)) await bringBack(ctx, link, report);
  }
  if (adapter.capabilities.requiresIdReconciliation) await reconcile(ctx, revisions, report);

  report.conflictsOpened += ctx.report.conflictsOpened;
  report.entityLocked += ctx.report.entityLocked;
  report.sweepArchived += ctx.report.archivedRemotely;
  return report;
}

/** The revision of every issue in the source; null where the tracker has none. */
async function listScope(
  adapter: TrackerAdapter,
  { selection }: SyncContext,
): Promise<Map<string, string | null>> {
  if (!adapter.capabilities.requiresIdReconciliation)
    return new Map((await adapter.listIssueIds(selection)).map((id) => [id, null]));
  const revisions = (await adapter.listIssueRevisions?.(selection)) ?? [];
  return new Map(revisions.map(({ id, revision }) => [id, revision]));
}

async function sweepMissing(
  ctx: SyncContext,
  link: LinkRow,
  guard: HeadGuard,
  report: SweepReport,
): Promise<void> {
  const issue = await ctx.adapter.getIssue(link.external_id);
  if (issue?.archivedAt) {
    await applyRemoteArchive(ctx, issue, link);
  } else if (issue) {
    report.outOfScope += 1;
  } else if (!(await guard.stillCurrent())) {
    report.archivalDeferred += 1;
  } else {
    const { external_id: externalId, external_identifier } = link;
    const identifier = external_identifier ?? externalId;
    const gone = { externalId, identifier, reason: 'deleted', detectedAt: ctx.nowIso() };
    const outcome = await retireLink(ctx, link, gone);
    if (outcome === 'archived') report.sweepArchived += 1;
    if (outcome === 'asked') report.conflictsOpened += 1;
    if (outcome === 'locked') report.entityLocked += 1;
  }
}

/** The item returns as it was, and then hears what has changed since. */
async function bringBack(ctx: SyncContext, link: LinkRow, report: SweepReport): Promise<void> {
  const issue = await ctx.adapter.getIssue(link.external_id);
  const local = findEntityById(ctx.db, link.entity_id, link.entity_type)?.row;
  if (!issue || issue.archivedAt !== null || !local) return;
  if (local.archived_at !== null) {
    if (!(await isAllowed(() => change(ctx, link, { archived: false })))) {
      report.entityLocked += 1;
      return;
    }
    report.resurrected += 1;
  }
  await syncLinkedIssue(ctx, upsertLink(ctx.db, link), issue);
}

async function reconcile(
  ctx: SyncContext,
  revisions: Map<string, string | null>,
  report: SweepReport,
): Promise<void> {
  const { db, connection, adapter } = ctx;
  const { id: connection_id, config_generation } = connection;
  const ledger = listLedgerEntries(db, connection_id);
  const importer = new IssueImporter(ctx);
  const breaths = new Breaths();
  for (const [externalId, revision] of revisions) {
    await breaths.take();
    const link = getLinkByExternal(db, connection_id, externalId);
    const known = ledger.get(externalId);
    if (link) {
      const isSettled = link.orphaned_at !== null || parseBaseline(link.baseline_json)?.revision === revision;
      if (isSettled) continue;
    } else if (known?.reason === AWAITING_ADOPTION) {
      continue;
    } else if (known?.last_seen_revision === revision && known.config_generation === config_generation) {
      report.reconcileSkipped += 1;
      continue;
    }

    const issue = await adapter.getIssue(externalId);
    report.reconcileFetched += 1;
    if (!issue) continue; // gone since the listing; the next sweep finds out
    if (link) {
      await syncIssue(ctx, importer, issue);
      continue;
    }
    const result = await importer.take(issue);
    if (result.kind === 'imported') report.reconcileImported += 1;
    if (result.kind !== 'declined') continue;
    const verdict = { connection_id, external_id: externalId, reason: result.reason, config_generation };
    upsertLedgerEntry(db, { ...verdict, last_seen_revision: revision });
    report.reconcileLedgered += 1;
  }
}

export interface HeadGuard {
  /** Whether the workspace is still the one that was listed. Asked before anything is archived. */
  stillCurrent(): Promise<boolean>;
}

export const OPEN_HEAD_GUARD: HeadGuard = { stillCurrent: async () => true };

export async function openHeadGuard(
  { db, adapter }: Pick<InboundDeps, 'db' | 'adapter'>,
  connection: Pick<ConnectionRow, 'id'>,
): Promise<HeadGuard> {
  const [anchor] = listLinks(db, connection.id, { activeOnly: true });
  if (!adapter.capabilities.requiresIdReconciliation || !adapter.workspaceHead || !anchor)
    return OPEN_HEAD_GUARD;
  const head = await adapter.workspaceHead(anchor.external_id);
  if (head === null) return OPEN_HEAD_GUARD;
  let verdict: Promise<boolean> | undefined;
  const compare = async () => {
    const now = await adapter.workspaceHead?.(anchor.external_id);
    return now === null || now === head; // a head that cannot be read has not moved
  };
  return { stillCurrent: () => (verdict ??= compare()) };
}
