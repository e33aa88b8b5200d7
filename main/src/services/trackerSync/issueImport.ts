/** Takes over an issue that no item is linked to. */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { type EntityRow, findEntityById } from '../../orchestrator/backlog/entityTable';
import type { TrackerIssue } from './adapterTypes';
import { composeBaselineJson, passesSelectionFilter, snapshotOf } from './baseline';
import { localCategoryForToken } from './categoryMapping';
import { formClientKey } from './clientKeys';
import { stageOfState, stageToAdopt } from './issueMerge';
import { joinBody, provenanceFooter, provenanceMarker, splitBody } from './issueTexts';
import { change, isAllowed } from './linkedIssue';
import { localPriorityForToken } from './priorityMapping';
import { groupOfState } from './stateMapping';
import {
  canonicalizeUrl,
  findSiblingLinkForExternal,
  getLinkByEntity,
  type LinkRow,
  listCreateRows,
  listLedgerEntries,
  type OutboxRow,
  upsertLink,
} from './store';
import type { SyncContext } from './syncContext';

/** "declined" holds until the issue or the settings change; "held" and "stopping" as in `Outcome`. */
export type ImportResult =
  { kind: 'imported' } | { kind: 'declined'; reason: string } | { kind: 'held' } | { kind: 'stopping' };

export const AWAITING_ADOPTION = 'awaiting-adoption';

interface LinkedType {
  type: 'idea' | 'task';
  id: string;
}

/** Decides about the unlinked issues of one pass. What it has to look up in whole tables, it looks up once. */
export class IssueImporter {
  /**
   * The four lookups are filled at first use and kept as long as the importer, so later rows can
   * be absent from them; `filedByUs` and `importedBefore` therefore ask for the link afresh.
   */
  private ledger?: ReturnType<typeof listLedgerEntries>;
  private creates?: Map<string, OutboxRow>;
  private byFormedKey?: Map<string, LinkedType>;
  private byMarker?: Map<string, string>;

  constructor(private readonly ctx: SyncContext) {}

  /**
   * Issues made from items of ours are recognised before the selection filter and the pull
   * direction are asked, so neither keeps them from getting their link back.
   */
  async take(issue: TrackerIssue): Promise<ImportResult> {
    const { connection, adapter, db, report, directions } = this.ctx;
    const { externalId } = issue;
    this.ledger ??= listLedgerEntries(db, connection.id);
    if (this.ledger.get(externalId)?.reason === AWAITING_ADOPTION)
      return { kind: 'declined', reason: AWAITING_ADOPTION };
    if (issue.archivedAt !== null) return { kind: 'declined', reason: 'archived' };

    const key = issue.recoveryClientKey ?? (adapter.capabilities.idempotentCreate ? externalId : null);
    const own = key === null ? null : this.filedByUs(key);
    // `runInboundSync` ends its loop on this, so the cursor stays before the issue; importing it
    // now could give a second item to an issue whose create is still open.
    if (own === 'unresolved') return { kind: 'stopping' };
    if (own === 'gone') return { kind: 'declined', reason: 'item-gone' };
    // An item found by its create row keeps its stage; one found by a formed key alone may be
    // moved to the stage of the issue. `own` is set only where `key` is.
    if (own) return this.adopt(issue, own, this.createRow(key!) !== undefined);

    // An issue without a known state still has its place.
    const isPlaced =
      !(issue.stateId in this.ctx.stateMapping) || stageOfState(this.ctx, issue.stateId) !== null;
    if (!isPlaced) return { kind: 'declined', reason: 'unmapped-state' };
    if (!passesSelectionFilter(connection, issue)) return { kind: 'declined', reason: 'filtered' };
    // Asked before the pull direction, because a declined issue counts as settled and lets the
    // cursor pass, while a held one keeps the cursor back and is read again.
    if (this.hasSibling(externalId)) {
      report.crossScopeSkips += 1;
      return { kind: 'declined', reason: 'cross-scope' };
    }
    if (!directions.pull) {
      report.importDeferred += 1;
      return { kind: 'held' };
    }
    // Nothing is awaited between the sibling check and the reservation, so no other connection can
    // begin the same import in between.
    return reserved(this.ctx, externalId, () => this.importOnce(issue));
  }

  /** An item of ours that the issue was made from, and that lost its link or never had one on this computer. */
  private filedByUs(clientKey: string): LinkedType | 'unresolved' | 'gone' | null {
    const { db, connection } = this.ctx;
    const row = this.createRow(clientKey);
    if (row && ['pending', 'in_flight', 'ambiguous'].includes(row.state)) return 'unresolved';
    // The create row wins; without one, the key is formed again from the items that are here.
    const item: LinkedType | undefined = row
      ? { type: row.entity_type === 'task' ? 'task' : 'idea', id: row.entity_id ?? '' }
      : this.itemWithKey(clientKey);
    if (!item) return null;
    // Declined as gone, so an item deleted here does not come back as a new idea.
    if (!findEntityById(db, item.id, item.type)) return 'gone';
    const link = getLinkByEntity(db, item.type, item.id, connection.provider);
    return link && link.orphaned_at === null ? null : item; // a copy that was made in the tracker is new
  }

  private itemWithKey(clientKey: string): LinkedType | undefined {
    const { db, connection } = this.ctx;
    const { project_id: projectId, provider } = connection;
    // The search runs backwards: a key is formed for each unlinked item and compared whole, so
    // none has to be taken apart.
    this.byFormedKey ??= new Map(
      unlinkedItems(db)
        .all({ projectId, provider })
        .map((item) => [formClientKey(connection, item.id), item]),
    );
    return this.byFormedKey.get(clientKey);
  }

  private createRow(clientKey: string): OutboxRow | undefined {
    const { db, connection } = this.ctx;
    // Covers the project's creates for this provider, not just those of this connection.
    this.creates ??= new Map(
      listCreateRows(db, connection.project_id, connection.provider).map((row) => [row.client_key!, row]),
    );
    return this.creates.get(clientKey);
  }

  private hasSibling(externalId: string): boolean {
    const { db, connection } = this.ctx;
    const { id, provider, workspace_id, base_url } = connection;
    if (workspace_id === null) return false;
    const identity = { provider, workspaceId: workspace_id, baseUrl: base_url };
    return findSiblingLinkForExternal(db, { ...identity, externalId, excludeConnectionId: id }) !== null;
  }

  private async importOnce(issue: TrackerIssue): Promise<ImportResult> {
    const existing = this.importedBefore(issue.externalId);
    if (existing) return this.adopt(issue, { type: 'idea', id: existing });
    const { connection, router, fields, report } = this.ctx;
    const { provider, project_id } = connection;
    const priority = localPriorityForToken(fields.priority, issue.priority);
    const category = localCategoryForToken(fields.category, issue.category);
    // Counts words that the tracker did set and that mean nothing here: an unknown priority 'P9'
    // beside an unset category adds 1, two unset fields add 0.
    const unknown = [priority === null && issue.priority, category === null && issue.category];
    report.unmappedFieldValues += unknown.filter(Boolean).length;
    const { taskId } = await router.applyChange(project_id, {
      actor: provider,
      entityType: 'idea',
      title: issue.title.trim() ? issue.title : issue.identifier,
      body: joinBody(issue.description, provenanceFooter(provider, issue.externalId)),
      ...(priority && { priority }),
      ...(category && { category }),
      initialStageId: stageOfState(this.ctx, issue.stateId),
    });
    // The link needs the new item's id and so comes second. Should the program end between the
    // two, the footer in the body leads `importedBefore` to the item.
    this.link(issue, { type: 'idea', id: taskId });
    report.imported += 1;
    return { kind: 'imported' };
  }

  /** The program may have ended between an import and its link. */
  private importedBefore(externalId: string): string | undefined {
    const { db, connection } = this.ctx;
    const { provider, project_id } = connection;
    if (!this.byMarker) {
      this.byMarker = new Map();
      for (const { id, body } of ideasWithMarker(db).all(project_id)) {
        const { origin } = splitBody(body);
        const marker = origin && provenanceMarker(origin.provider, origin.externalId);
        // Rows come oldest first, so of several ideas with the same marker the oldest is kept.
        if (marker && !this.byMarker.has(marker)) this.byMarker.set(marker, id);
      }
    }
    const id = this.byMarker.get(provenanceMarker(provider, externalId));
    const link = id && getLinkByEntity(db, 'idea', id, provider);
    // An idea with a live link is passed over, and the issue gets a new one; an idea whose link is
    // missing or orphaned is linked again.
    return link && link.orphaned_at === null ? undefined : id;
  }

  /** Links an item that is here already. */
  private async adopt(
    issue: TrackerIssue,
    { type, id }: LinkedType,
    isFiledHere = false,
  ): Promise<ImportResult> {
    const { db, connection, onAdopted, report } = this.ctx;
    const link = this.link(issue, { type, id });
    const local = findEntityById(db, id, type)?.row;
    // What was filed from here may have moved on since, and says so to the tracker.
    const isPlaced = !local || local.archived_at !== null || isFiledHere;
    // Also null when the item's stage already agrees with the state or the state has no stage, and
    // then nothing moves.
    const stageId = isPlaced ? null : stageToAdopt(this.ctx, local, issue.stateId);
    // The answer is not looked at: the link stands and the issue counts as imported whether or not
    // the move was allowed.
    if (stageId !== null) await isAllowed(() => change(this.ctx, link, { stageId }));
    onAdopted?.(connection, link);
    report.imported += 1;
    return { kind: 'imported' };
  }

  /**
   * The issue as it is now becomes the baseline, so a differing field of an adopted item counts as
   * our change. With the issue's own group as the last written one, `isOwnWrite` does not take a
   * later state for an echo.
   */
  private link(issue: TrackerIssue, { type, id }: LinkedType): LinkRow {
    const { db, connection, states } = this.ctx;
    const lastWrittenGroup = groupOfState(states, issue.stateId) ?? undefined;
    return upsertLink(db, {
      connection_id: connection.id,
      entity_type: type,
      entity_id: id,
      provider: connection.provider,
      external_id: issue.externalId,
      external_identifier: issue.identifier,
      external_url: issue.url || null,
      external_parent_id: issue.parentExternalId,
      baseline_json: composeBaselineJson(null, { ...snapshotOf(issue), lastWrittenGroup }),
    });
  }
}

const ideasWithMarker = statement<[projectId: number], Pick<EntityRow, 'id' | 'body'>>(`
  SELECT id, body FROM ideas
  WHERE project_id = ? AND body LIKE '%halvoran:tracker %'
  ORDER BY created_at, id`);

/**
 * An orphaned link, or one to another provider, does not count as a link here, so such items are
 * listed too.
 */
const unlinkedItems = statement<[{ projectId: number; provider: string }], LinkedType>(
  (['idea', 'task'] as const)
    .map(
      (type) => `
        SELECT '${type}' AS type, item.id AS id FROM ${type}s item
        WHERE item.project_id = @projectId AND NOT EXISTS (
          SELECT 1 FROM entity_external_links
          WHERE entity_type = '${type}' AND entity_id = item.id AND provider = @provider
            AND orphaned_at IS NULL
        )`,
    )
    .join(' UNION ALL '),
);

/** Issues that some connection is importing right now. Its link exists only once the item does. */
const underWay = new WeakMap<DatabaseLike, Set<string>>();

/**
 * Keyed by workspace rather than connection, so two connections to one workspace meet here. The
 * second gets 'held' instead of waiting, and when it reads the issue again it can find the first
 * one's link.
 */
async function reserved(
  { db, connection }: SyncContext,
  externalId: string,
  work: () => Promise<ImportResult>,
): Promise<ImportResult> {
  const { provider, workspace_id, base_url } = connection;
  const issue = JSON.stringify([provider, workspace_id, canonicalizeUrl(base_url), externalId]);
  const reservations = underWay.get(db) ?? new Set();
  underWay.set(db, reservations);
  if (reservations.has(issue)) return { kind: 'held' };
  reservations.add(issue);
  // Without the `await`, the reservation would be released as soon as `work` handed over its
  // promise, not when the import is done.
  try {
    return await work();
  } finally {
    // Released after a failure too, or later passes would find the issue held.
    reservations.delete(issue);
  }
}
