/** What becomes of a connection when its folder holds another workspace than the one that was connected. */
import { randomUUID } from 'node:crypto';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import {
  type AdoptionResult,
  providerNeedsSecret,
  type RecoveryVerdict,
  type TrackerProvider,
  type TrackerState,
} from '../../../../shared/types/trackerSync';
import { findEntityById } from '../../orchestrator/backlog/entityTable';
import type { CreateReviewItem } from '../../orchestrator/inbox/reviewItemChanges';
import type { ReviewItemRouter } from '../../orchestrator/reviewItemRouter';
import { errorMessage } from '../../utils/errorMessage';
import type { TrackerIssue } from './adapterTypes';
import { composeBaselineJson, parseSourceSelection, snapshotOf } from './baseline';
import { identityColumns, requireConnection } from './connecting';
import { TrackerNotReplacedError, TrackerRecoveryUnavailableError } from './errors';
import { AWAITING_ADOPTION } from './issueImport';
import { splitBody } from './issueTexts';
import { groupOfState } from './stateMapping';
import {
  type ConnectionRow,
  insertConnection,
  type LinkRow,
  listCreateRows,
  listLinks,
  listUnresolvedOutbox,
  markOrphaned,
  type OutboxRow,
  resolveOutbox,
  updateConnectionSettings,
  upsertLedgerEntry,
  upsertLink,
} from './store';
import type { TrackerAccess } from './trackerAccess';

/**
 * Without a review router the adoption still runs and returns its counts, but the findings go
 * nowhere.
 */
export interface RecoveryDeps {
  db: DatabaseLike;
  access: Pick<TrackerAccess, 'adapterForSource' | 'buildAdapter'>;
  reviewRouter?: Pick<ReviewItemRouter, 'applyReviewItem'>;
  logger: LoggerLike;
}

/**
 * An unknown id fails first, in the lookup. Providers that need a secret are turned away before
 * any adapter is built, so both recovery calls share this one gate.
 */
export function requireKeylessConnection(db: DatabaseLike, connectionId: string): ConnectionRow {
  const connection = requireConnection(db, connectionId);
  if (providerNeedsSecret(connection.provider))
    throw new TrackerRecoveryUnavailableError(connection.provider);
  return connection;
}

/**
 * Compares the stored identity with what the folder reports now and changes no row. A failed read
 * becomes the verdict 'redetect' instead of an exception, whereas an unknown connection or an
 * unsuitable provider still throws, because that check stands outside the try.
 */
export async function probeRecovery(
  { db, access }: Pick<RecoveryDeps, 'db' | 'access'>,
  connectionId: string,
): Promise<RecoveryVerdict> {
  const { workspace_id, workspace_name } = requireKeylessConnection(db, connectionId);
  const bound = { boundWorkspaceId: workspace_id, boundWorkspaceName: workspace_name };
  try {
    // Credentials are bound to no workspace, unlike the connection's own client.
    const adapter = await access.adapterForSource({ connectionId });
    const { workspaceId, workspaceName } = await adapter.validateCredentials();
    // The id is compared before the name, so a new database that also has another prefix counts as
    // replaced, not renamed. Renamed therefore means the same id under a different name.
    return {
      recovery:
        workspaceId !== workspace_id ? 'replaced' : workspaceName !== workspace_name ? 'renamed' : 'healthy',
      ...{ ...bound, currentWorkspaceId: workspaceId, currentWorkspaceName: workspaceName, probeError: null },
    };
  } catch (error) {
    // Both current values are null, since nothing could be learned about the folder. The error
    // text travels in the verdict for the caller to show.
    const nothing = { currentWorkspaceId: null, currentWorkspaceName: null };
    return { recovery: 'redetect', ...bound, ...nothing, probeError: errorMessage(error) };
  }
}

/**
 * Gives the reason in a form that can stand alone or be followed by advice, as the refusal in
 * adoptNewWorkspace does for a rename.
 */
export function describeRecovery(verdict: RecoveryVerdict): string {
  const { boundWorkspaceId, currentWorkspaceId, boundWorkspaceName, currentWorkspaceName } = verdict;
  switch (verdict.recovery) {
    case 'healthy':
      return 'the workspace matches what this connection is bound to.';
    case 'redetect':
      return `the workspace could not be read (${verdict.probeError ?? 'no detail'}).`;
    case 'renamed':
      return `the issue prefix is now ${currentWorkspaceName}, not ${boundWorkspaceName}.`;
    case 'replaced':
      return `the database instance id is now ${currentWorkspaceId}, not ${boundWorkspaceId}.`;
  }
}

/**
 * Goes on with the new workspace. Everything is read before the first row changes. What was bound to the old one ends
 * there, except for items whose issue is provably in the new one as well.
 */
export async function adoptNewWorkspace(deps: RecoveryDeps, connectionId: string): Promise<AdoptionResult> {
  const { db, access } = deps;
  const verdict = await probeRecovery(deps, connectionId);
  // Only a changed database id lets the adoption go on. An unreadable folder is refused too, so a
  // passing failure cannot end a connection.
  if (verdict.recovery !== 'replaced') {
    const wayOut = verdict.recovery === 'renamed' ? ' Disconnect it, then connect it again.' : '';
    throw new TrackerNotReplacedError(describeRecovery(verdict) + wayOut);
  }
  // Exists in memory only. The client has to be built for the new identity, while the stored row
  // keeps the old one as the record of what was connected.
  const bound = {
    ...requireConnection(db, connectionId),
    ...{ workspace_id: verdict.currentWorkspaceId, workspace_name: verdict.currentWorkspaceName },
  };
  const adapter = await access.buildAdapter(bound);
  const identity = await adapter.validateCredentials();
  // The selection comes from the old connection, so the same part of the tracker is read as
  // before.
  const selection = parseSourceSelection(bound);
  const issues = await adapter.listIssues(selection);
  const states = await adapter.listStates(selection);

  // The callback is synchronous, so every call to the tracker has to be finished before it starts.
  // It hands the findings back so that they are filed only once the changes stand.
  const { result, findings } = db.transaction(() => {
    // Read again because the row may have changed during the awaited calls above. A connection
    // that was already adopted or disconnected is refused here before anything is written.
    const old = requireConnection(db, connectionId);
    // Somebody may have taken it over or disconnected it meanwhile.
    if (old.status === 'disconnected') throw new TrackerNotReplacedError('the connection has ended.');
    const links = listLinks(db, old.id);
    // Later spreads win: settings such as the push target carry over from the old row, while
    // identity, id and status are replaced. The empty cursor makes the next sync start from the
    // beginning, since the old position means nothing in another database.
    const successor = insertConnection(db, {
      ...old,
      ...identityColumns(identity),
      ...{ id: randomUUID(), status: 'active', secret_ciphertext: null },
      ...{ cursor_updated_at: null, cursor_external_id: null },
      ...{ last_sync_at: null, last_sync_log_json: null },
    });
    updateConnectionSettings(db, old.id, { status: 'disconnected' });
    // Every old link ends, including those about to be matched. The rows in memory stay usable for
    // matching, and a proven item gets a fresh link under the successor.
    for (const { id } of links) markOrphaned(db, id);
    const cancelled = cancelWrites(db, old);
    const adopted = adoptIssues(db, old, successor, links, issues, states);
    return {
      result: {
        ...{ newConnectionId: successor.id, cancelledWrites: cancelled.length },
        ...{ relinked: adopted.relinked, ambiguous: adopted.ambiguous },
      },
      findings: [...cancelled, ...adopted.findings],
    };
  })();
  // Filed one after another, cancelled writes first. A finding that fails is logged and leaves the
  // adoption in place.
  for (const finding of findings) await fileRecoveryFinding(deps, bound.project_id, finding);
  return result;
}

/** Their targets are ids of the old database, which may name anything in the new one. */
function cancelWrites(db: DatabaseLike, old: ConnectionRow): RecoveryFinding[] {
  // The rows are marked as done so that they leave the unresolved list and are not sent later.
  // Each finding is built from the row as it was read, so it still shows the state before the
  // cancellation.
  return listUnresolvedOutbox(db, old.id).map((row) => {
    resolveOutbox(db, row.id, 'done', { lastError: 'cancelled — the workspace was replaced' });
    return cancelledWriteFinding(old, row);
  });
}

/**
 * Works in two passes: proven matches are linked first, then the remaining doubtful ones are held
 * back. The counts differ in kind, as relinked counts items and ambiguous counts issues.
 */
function adoptIssues(
  db: DatabaseLike,
  old: ConnectionRow,
  successor: ConnectionRow,
  links: readonly LinkRow[],
  issues: readonly TrackerIssue[],
  states: readonly TrackerState[],
) {
  // The same links are indexed twice because an issue can lead to its item by two routes: by its
  // own id, or through the create row that names the entity.
  const known: KnownLinks = {
    byExternalId: new Map(links.map((link) => [link.external_id, link])),
    byEntity: new Map(links.map((link) => [entityKey(link.entity_type, link.entity_id), link])),
    creates: new Map(listCreateRows(db, old.project_id, old.provider).map((row) => [row.client_key!, row])),
  };
  // Issues that match nothing drop out here and get neither a link nor a ledger entry, which
  // leaves them to the ordinary import.
  const matches = issues.flatMap((issue) => {
    const match = matchAdoptedIssue(db, issue, old, known);
    return match ? [{ issue, ...match }] : [];
  });
  const findings: RecoveryFinding[] = [];
  // Holds ids of old links, not of issues. It stops a second issue from claiming the same item and
  // later clears doubts about items already found.
  const relinked = new Set<number>();
  for (const { issue, link } of matches.filter(({ conclusive }) => conclusive)) {
    if (relinked.has(link.id)) continue; // a copy of the issue comes in as an idea of its own
    relinked.add(link.id);
    // The issue's present state group is taken as the last one written, so the baseline starts
    // from what the new workspace holds. A state without a group leaves the field undefined.
    const lastWrittenGroup = groupOfState(states, issue.stateId) ?? undefined;
    // The new row points at the same entity under the successor's id, so the item itself is
    // neither copied nor changed. The baseline starts from null, because the old one describes an
    // issue in another database.
    upsertLink(db, {
      ...{ connection_id: successor.id, provider: successor.provider },
      ...{ entity_type: link.entity_type, entity_id: link.entity_id, external_id: issue.externalId },
      ...{ external_identifier: issue.identifier, external_url: issue.url || null },
      external_parent_id: issue.parentExternalId,
      baseline_json: composeBaselineJson(null, { ...snapshotOf(issue), lastWrittenGroup }),
    });
    findings.push(relinkFinding(successor, issue, link));
  }
  // An item that has found its issue is no reason to doubt another one with its old id.
  const doubtful = matches.filter(({ conclusive, link }) => !conclusive && !relinked.has(link.id));
  // Has to run after all proven matches, since the filter needs the complete set. If fer-3 carries
  // an item's old id but that item turns up in fer-4, fer-3 must not be held back, whichever is
  // listed first.
  for (const { issue, link } of doubtful) {
    // The entry keeps the import from taking the issue as new while the question is open. It
    // belongs to the successor, whose syncs are the ones that will meet this issue.
    upsertLedgerEntry(db, {
      ...{ connection_id: successor.id, external_id: issue.externalId, reason: AWAITING_ADOPTION },
      ...{ last_seen_revision: issue.revision ?? null, config_generation: successor.config_generation },
    });
    findings.push(ambiguityFinding(successor, issue, link));
  }
  return { relinked: relinked.size, ambiguous: doubtful.length, findings };
}

/**
 * Lookups built once per adoption from rows read beforehand, so matching does not query links or
 * create rows for each issue.
 */
interface KnownLinks {
  byExternalId: ReadonlyMap<string, LinkRow>;
  byEntity: ReadonlyMap<string, LinkRow>;
  /** What this project has ever filed, by its key: a workspace may be replaced more than once. */
  creates: ReadonlyMap<string, OutboxRow>;
}

/**
 * The type is part of the key so that entities of different types with the same id stay apart, as
 * in idea:7 and task:7.
 */
const entityKey = (type: string, id: string) => `${type}:${id}`;

/** The item that an issue of the new workspace belonged to in the old one, if any. */
function matchAdoptedIssue(
  db: DatabaseLike,
  { externalId, recoveryClientKey }: TrackerIssue,
  { provider }: ConnectionRow,
  { byExternalId, byEntity, creates }: KnownLinks,
): { link: LinkRow; conclusive: boolean } | null {
  // The client key is tried first because it survives a change of id: an issue now called fer-4
  // that carries the key of the former fer-3 leads to the item once linked to fer-3. Without a
  // create row both fields are undefined and the id decides.
  const { entity_type, entity_id } = creates.get(recoveryClientKey ?? '') ?? {};
  // A create row alone is not enough. Its entity must also have been linked by the connection
  // being replaced, otherwise the search goes on by id.
  const filed = entity_type && entity_id && byEntity.get(entityKey(entity_type, entity_id));
  const itemOf = (link: LinkRow) => findEntityById(db, link.entity_id, link.entity_type)?.row;
  // If the item no longer exists, the match still counts but stays doubtful, so nothing is linked
  // to a missing entity.
  if (filed) return { link: filed, conclusive: itemOf(filed) !== undefined };
  const link = byExternalId.get(externalId);
  if (!link) return null;
  const { origin } = splitBody(itemOf(link)?.body ?? null);
  // An equal id proves nothing by itself, as a new database hands out the same ids again. The
  // marker in the item's body must name both this provider and this id; with no marker the
  // comparison is false and the issue is held back.
  return { link, conclusive: origin?.provider === provider && origin.externalId === externalId };
}

/**
 * The entity fields may be absent, which a cancelled write without an entity relies on. The
 * provider is kept apart because it becomes the actor and source of the review item, not one of
 * its own fields.
 */
interface RecoveryFinding extends Pick<CreateReviewItem, 'entityType' | 'entityId'> {
  provider: TrackerProvider;
  title: string;
  body: string;
  severity: 'info' | 'warning';
}

/** Never fails: what it tells of has happened. */
async function fileRecoveryFinding(
  { reviewRouter, logger }: RecoveryDeps,
  projectId: number,
  { provider, ...finding }: RecoveryFinding,
): Promise<void> {
  // The await has to stay inside the try, or a rejected promise would escape the catch and fail an
  // adoption that is already complete.
  try {
    await reviewRouter?.applyReviewItem(projectId, {
      ...{ op: 'create', kind: 'finding', blocking: false, actor: provider, source: `tracker:${provider}` },
      ...finding,
      payload: { kind: 'finding', category: 'tracker-sync' },
    });
  } catch (error) {
    const about = { projectId, title: finding.title, error: errorMessage(error) };
    logger.error('[trackerSync] recovery finding could not be filed', about);
  }
}

/**
 * A create that was never sent has no external id and is shown as a new issue. The state picks the
 * closing advice: only pending means nothing was sent, and any other state warns that the write
 * may have landed.
 */
function cancelledWriteFinding({ provider }: ConnectionRow, row: OutboxRow): RecoveryFinding {
  const { kind, external_id, entity_type, entity_id, state } = row;
  const target = external_id ?? '(a new issue)';
  return {
    ...{ provider, severity: 'warning' },
    ...(entity_type && entity_id && { entityType: entity_type, entityId: entity_id }),
    title: `Tracker write cancelled — ${kind} on ${target}`,
    body: [
      `The ${provider} workspace this write was queued against was REPLACED (a new`,
      'database at the same path), so it was cancelled rather than replayed: replaying it would',
      'have addressed an unrelated issue in the new database.',
      '',
      `- kind: \`${kind}\``,
      `- issue: \`${target}\``,
      `- state when cancelled: \`${state}\``,
      '',
      state === 'pending'
        ? 'It was still queued, so nothing was sent. Re-do the change if you still want it.'
        : 'It was already in flight, so it MAY exist in the workspace that was replaced. Verify manually.',
    ].join('\n'),
  };
}

/**
 * The two ids can be equal, as when fer-1 is fer-1 again, or differ, as when fer-3 has become
 * fer-4. It is informational because nothing is left to decide.
 */
function relinkFinding(
  { provider }: ConnectionRow,
  { identifier, externalId }: TrackerIssue,
  link: LinkRow,
): RecoveryFinding {
  return {
    ...{ provider, severity: 'info', entityType: link.entity_type, entityId: link.entity_id },
    title: `Tracker sync re-linked ${identifier} in the adopted workspace`,
    body: [
      `This item's ${provider} workspace was replaced, and the new one contains an issue`,
      'that is provably the same one — matched on the client key halvoran stamped when it created',
      'the issue, or on the import marker in the local body. Its link now points at the new',
      'workspace and the entity was never duplicated.',
      '',
      `- was: \`${link.external_id}\``,
      `- now: \`${externalId}\``,
    ].join('\n'),
  };
}

/**
 * Filed on the old item, since the issue has no local item of its own yet. It is a warning because
 * the issue stays out until somebody decides.
 */
function ambiguityFinding(
  { provider }: ConnectionRow,
  { identifier, externalId }: TrackerIssue,
  link: LinkRow,
): RecoveryFinding {
  return {
    ...{ provider, severity: 'warning', entityType: link.entity_type, entityId: link.entity_id },
    title: `Confirm whether ${identifier} is still this item's issue`,
    body: [
      `This item's ${provider} workspace was replaced, and the new one holds an issue with`,
      `the SAME id (\`${externalId}\`) the item was linked to. That is suggestive, but it is`,
      'not proof: the id carries no client key halvoran minted and the local body carries no import',
      'marker naming it, so the two could be unrelated issues that happen to share an id.',
      '',
      'Nothing was linked and nothing was imported — the issue is held back from the import path',
      'until you decide. Re-run the tracker wizard to link them, or unlink the item to let the',
      'issue import as new.',
    ].join('\n'),
  };
}
