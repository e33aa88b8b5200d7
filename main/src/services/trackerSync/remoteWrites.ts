/** Files items in a tracker, and keeps their texts there equal to ours. */
import type { BacklogCategory, BacklogEntityType, BacklogPriority } from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { type EntityRow, findEntityById } from '../../orchestrator/backlog/entityTable';
import type { IssueContentPatch, IssueDraft, TrackerAdapter, TrackerIssue } from './adapterTypes';
import {
  composeBaselineJson,
  parseBaseline,
  parseSourceSelection,
  parseStamps,
  snapshotOf,
  type TrackerBaseline,
} from './baseline';
import { isCategory } from './categoryMapping';
import { TrackerRevisionMismatchError } from './errors';
import {
  agreesWithRemote,
  CONTENT_FIELDS,
  type FieldMappings,
  fieldMappingsOf,
  isSameRemotely,
} from './fieldComparison';
import { joinBody, normalizeDescription, splitBody, withSyncMarker } from './issueTexts';
import type { DrainContext, OutboxDeps } from './outboxContext';
import { isPriority } from './priorityMapping';
import {
  groupOfState,
  pickWriteBackState,
  resolveEffectiveMapping,
  resolveStageIds,
  stageIdToWriteBackGroup,
} from './stateMapping';
import {
  type ConnectionRow,
  findCreateRow,
  getLinkByEntity,
  getLinkById,
  type LinkRow,
  type OutboxRow,
  resolveOutbox,
  updateBaseline,
  upsertLink,
} from './store';
import { enqueueContentWrite, parseJsonObject, writeWhatDiffers } from './writeBack';

/** Somebody else has written the issue between our look and our write. */
const MOST_GUARDED_ATTEMPTS = 3;

/**
 * What a sub-issue is filed with, as it was when the row was queued. Ideas don't use it.
 */
interface CreatePayload {
  parentExternalId: string;
  title: string;
  description: string | null;
  priority: BacklogPriority | null;
  category: BacklogCategory | null;
}

/**
 * Without a parent or a title there is nothing to file, hence null. Any other value that cannot be
 * read only becomes null itself, so it does not stop the create.
 */
export function readCreatePayload({ payload_json }: Pick<OutboxRow, 'payload_json'>): CreatePayload | null {
  const { parentExternalId, title, description, priority, category } = parseJsonObject(payload_json);
  if (typeof parentExternalId !== 'string' || typeof title !== 'string') return null;
  return {
    ...{ parentExternalId, title },
    description: typeof description === 'string' ? description : null,
    priority: isPriority(priority) ? priority : null,
    category: isCategory(category) ? category : null,
  };
}

/** Everything that is fixed before a create goes out. */
export type PreparedCreate =
  | { draft: IssueDraft; send: () => Promise<TrackerIssue>; parentExternalId: string | null }
  /** There is nothing to file any more. */
  | { settled: 'done' | 'failed'; reason: string };

/**
 * Nothing is created here: `send` does that when the caller runs it. `parentExternalId` and
 * `draft` are passed along because `adoptCreatedIssue` needs them afterwards.
 */
export async function prepareCreate(ctx: DrainContext, row: OutboxRow): Promise<PreparedCreate> {
  const { adapter, connection, deps } = ctx;
  const isIdea = row.kind === 'create_issue';
  const local = findEntityById(deps.db, row.entity_id ?? '', isIdea ? 'idea' : 'task')?.row;
  // An item that has gone or been archived since is settled as 'done', not 'failed', because there
  // is nothing left to file.
  if (!local || local.archived_at !== null) {
    const reason = `the ${isIdea ? 'idea' : 'task'} is ${local ? 'archived' : 'gone'}`;
    return { settled: 'done', reason };
  }
  const mappings = fieldMappingsOf(connection, await ctx.loadFieldOptions());
  const key = row.client_key ?? '';
  if (isIdea) {
    const stateId = await stateForIdea(ctx, local);
    const description = splitBody(local.body).description;
    const { title, priority, category } = local;
    // An idea goes out as it stands now, while a task goes out as its payload recorded it. What
    // has changed in a task since then follows through `writeWhatDiffers`, once the issue is
    // adopted.
    const draft = { title, description, stateId, ...tokensFor(adapter, mappings, priority, category) };
    const send = () => adapter.createIssue(parseSourceSelection(connection), draft, key);
    return { draft, send, parentExternalId: null };
  }
  const payload = readCreatePayload(row);
  if (!payload) return { settled: 'failed', reason: 'what was to be filed cannot be read' };
  const { parentExternalId, title, description, priority, category } = payload;
  const draft = { title, description, ...tokensFor(adapter, mappings, priority, category) };
  return { draft, send: () => adapter.createSubIssue(parentExternalId, draft, key), parentExternalId };
}

async function stateForIdea(ctx: DrainContext, idea: EntityRow): Promise<string | undefined> {
  const { connection, deps } = ctx;
  const states = await ctx.loadStates();
  const group = stageIdToWriteBackGroup(idea.stage_id, resolveStageIds(deps.db, connection.project_id));
  // A stage without a write-back group puts the issue into the first backlog state. If the tracker
  // has none, the state stays undefined.
  if (group === null) return states.find((state) => state.group === 'backlog')?.id;
  const mapping = resolveEffectiveMapping(states, connection.state_mapping_json);
  return pickWriteBackState(states, mapping, group)?.id;
}

/** A value that the tracker has no word for is left out. */
function tokensFor(
  { capabilities: { contentWrite } }: TrackerAdapter,
  mappings: FieldMappings,
  priority: BacklogPriority | null,
  category: BacklogCategory | null,
): Pick<IssueDraft, 'priority' | 'category'> {
  // Falsy when the tracker cannot write priorities, the item has none, or the mapping has no word
  // for it. Spreading a falsy value adds no key, so the draft then lacks the field altogether.
  const priorityToken = contentWrite.priority && priority && mappings.priority.toProvider[priority];
  const categoryToken = contentWrite.category && category && mappings.category.toProvider[category];
  return {
    ...(priorityToken && { priority: priorityToken }),
    ...(categoryToken && { category: categoryToken }),
  };
}

/** The tracker has the issue, whatever fails from here on. It is never filed again. */
export async function adoptCreatedIssue(
  ctx: DrainContext,
  row: OutboxRow,
  issue: TrackerIssue,
  { parentExternalId, draft }: { parentExternalId: string | null; draft: Pick<IssueDraft, 'description'> },
): Promise<void> {
  const { connection, deps, report } = ctx;
  const { db, logger } = deps;
  const entityType = row.kind === 'create_issue' ? 'idea' : 'task';
  // Without them its state is only written once more.
  const states = await ctx.loadStates().catch(() => []);
  // Link and outbox row change together. A link without the settled row would leave the create
  // open, and a settled row without the link would lose the issue.
  const link = db.transaction(() => {
    const written = upsertLink(db, {
      ...{ connection_id: connection.id, provider: connection.provider },
      ...{ entity_type: entityType, entity_id: row.entity_id!, external_id: issue.externalId },
      ...{ external_identifier: issue.identifier, external_url: issue.url || null },
      external_parent_id: parentExternalId,
      baseline_json: composeBaselineJson(null, {
        ...snapshotOf(issue),
        lastWrittenGroup: groupOfState(states, issue.stateId) ?? undefined,
      }),
    });
    resolveOutbox(db, row.id, 'done');
    return written;
  })();
  report.created += 1;
  if (entityType === 'idea') report.pushedIdeas += 1;
  try {
    await alignLocalDescription(deps, connection, entityType, row.entity_id!, issue, draft.description);
    // It may have been renamed or finished while it had no issue.
    writeWhatDiffers(deps, connection, getLinkById(db, link.id) ?? link);
  } catch (error) {
    // The error ends here, because the create itself has succeeded and its row is already done.
    logger?.warn('[trackerSync] an issue was filed, but its item could not follow', { error: String(error) });
  }
}

/** A tracker may store a text in its own way. Ours then takes that over, unless somebody has changed it meanwhile. */
export async function alignLocalDescription(
  { db, router }: Pick<OutboxDeps, 'db' | 'router'>,
  connection: ConnectionRow,
  entityType: BacklogEntityType,
  entityId: string,
  issue: Pick<TrackerIssue, 'description'>,
  sentDescription: string | null | undefined,
): Promise<void> {
  // Both sides are normalized first, so differences that normalizing removes don't cause a local
  // write.
  const isAsSent = normalizeDescription(issue.description) === normalizeDescription(sentDescription);
  if (sentDescription === undefined || isAsSent) return;
  const local = findEntityById(db, entityId, entityType)?.row;
  const { description, footer } = splitBody(local?.body ?? null);
  // Only a local text that still equals the sent one is replaced. An edit made while the request
  // was under way wins.
  if (!local || normalizeDescription(description) !== normalizeDescription(sentDescription)) return;
  // The change carries the provider as its actor, since the text is the tracker's. The footer is
  // not part of the issue's text and is joined on again, or it would be lost.
  await router.applyChange(connection.project_id, {
    ...{ actor: connection.provider, entityType, taskId: entityId },
    fields: { body: joinBody(issue.description, footer) || null },
  });
}

/** What became of a text: `withheld` names the fields that somebody has changed in the tracker. */
export type ContentOutcome = { kind: 'written' | 'nothing' } | { kind: 'withheld'; fields: string[] };

/**
 * Compares three states: the local item, the baseline on which both sides last agreed, and the
 * issue as it is now. Local differences from the baseline form the patch, and it is sent only if
 * the tracker has not changed the same fields. `sentContent` in the baseline remembers a patch
 * whose outcome is still unknown.
 */
export async function writeContent(ctx: DrainContext, row: OutboxRow): Promise<ContentOutcome> {
  const { connection, deps, adapter } = ctx;
  const { db } = deps;
  const link =
    row.entity_id && getLinkByEntity(db, row.entity_type ?? 'task', row.entity_id, connection.provider);
  if (!link || link.orphaned_at !== null) return { kind: 'nothing' };
  const mappings = fieldMappingsOf(connection, await ctx.loadFieldOptions());
  for (let attempt = 1; ; attempt++) {
    const readLocal = () => findEntityById(db, link.entity_id, link.entity_type)?.row;
    const baselineJson = getLinkById(db, link.id)?.baseline_json ?? null;
    const known = parseBaseline(baselineJson);
    const { sentContent } = parseStamps(baselineJson);
    const before = readLocal();
    if (!known || !before || before.archived_at !== null) return { kind: 'nothing' };
    // Spares the request when nothing differs. A patch with an unknown outcome rules this shortcut
    // out: the item may have been set back to its old text while the tracker already holds the new
    // one.
    if (!sentContent && isEmpty(composePatch(adapter, before, known, mappings))) return { kind: 'nothing' };
    const current = await adapter.getIssue(link.external_id);
    // Read again, as the item may have been edited while the tracker was answering.
    const local = readLocal();
    if (!current || !local) return { kind: 'nothing' }; // the sweep finds out what became of it
    // Say the baseline is A, B was sent without an answer, and the item now says C. If the issue
    // says B, the baseline becomes B and C can go out. Without this step, B would look like
    // somebody else's change and C would be withheld.
    const arrived = arrivedContent(sentContent, current);
    const baseline = { ...known, ...arrived };
    const patch = composePatch(adapter, local, baseline, mappings);
    // Must be stored even if nothing is sent below, because the question about the earlier patch
    // is answered now.
    stampChanges(deps, link, { ...arrived, sentContent: undefined });
    if (isEmpty(patch)) return { kind: 'nothing' };
    const wanted = { ...current, ...patch };
    const fields = contentDivergence(patch, baseline, current).filter(
      (field) => !isSameRemotely(field, wanted, current), // others may have written the same
    );
    // One contested field holds back the whole patch, so the issue is never half updated.
    if (fields.length > 0) return { kind: 'withheld', fields };
    // Noted before the request, so that a write whose answer gets lost can still be recognized as
    // ours in the next attempt or run.
    stampChanges(deps, link, { sentContent: patch });
    try {
      const sent = { ...patch, ...marked(ctx, link, patch) };
      const { concurrencyToken } = current;
      // If even reading back yields nothing, the baseline stays as it was and `sentContent`
      // remains for the next run to settle.
      const stored =
        (await adapter.updateIssueContent(link.external_id, sent, concurrencyToken)) ??
        (await readBack(ctx, link.external_id));
      if (stored) stampContent(deps, link, patch, stored);
      // Taken back meanwhile, it looked as if nothing had changed.
      const now = readLocal();
      // `now` has to be read before the local text is aligned below. Read afterwards, our own
      // alignment would look like an edit and queue another write.
      if (now && CONTENT_COLUMNS.some((column) => now[column] !== local[column]))
        enqueueContentWrite(deps, { connection, link });
      if (stored && 'description' in patch) {
        const { entity_type, entity_id } = link;
        await alignLocalDescription(deps, connection, entity_type, entity_id, stored, patch.description);
      }
      return { kind: 'written' };
    } catch (error) {
      // A mismatch means the issue changed after it was read, so the loop starts over with fresh
      // data and checks for divergence again. The third mismatch in a row is thrown, like any
      // other error.
      const isRaced = error instanceof TrackerRevisionMismatchError && attempt < MOST_GUARDED_ATTEMPTS;
      if (!isRaced) throw error;
    }
  }
}

/**
 * These are columns of the local row, not `CONTENT_FIELDS`: `body` holds description and footer,
 * so a change to the footer counts too.
 */
const CONTENT_COLUMNS = ['title', 'body', 'priority', 'category'] as const;

function isEmpty(patch: IssueContentPatch): boolean {
  return Object.keys(patch).length === 0;
}

/** What we have sent and the tracker turns out to have is nobody else's change. */
function arrivedContent(sent: IssueContentPatch | undefined, current: TrackerIssue): IssueContentPatch {
  const wanted = { ...current, ...sent };
  const fields = CONTENT_FIELDS.filter(
    (field) => sent && field in sent && isSameRemotely(field, wanted, current),
  );
  // Takes the tracker's values instead of the sent ones, so the baseline holds the text as it is
  // stored there. Without a sent patch the result is empty.
  return Object.fromEntries(fields.map((field) => [field, current[field]]));
}

function composePatch(
  { capabilities: { contentWrite } }: TrackerAdapter,
  local: EntityRow,
  baseline: TrackerBaseline,
  mappings: FieldMappings,
): IssueContentPatch {
  const patch: IssueContentPatch = {};
  for (const field of CONTENT_FIELDS) {
    // Fields that the tracker cannot write never enter the patch. Neither do those that agree with
    // the baseline, so a change made only in the tracker is not overwritten.
    if (!contentWrite[field] || agreesWithRemote(field, local, baseline, mappings)) continue;
    // A priority or category without a word in the tracker becomes null here, whereas `tokensFor`
    // leaves it out of a new issue.
    if (field === 'title') patch.title = local.title;
    else if (field === 'description') patch.description = splitBody(local.body).description;
    else if (field === 'priority') patch.priority = mappings.priority.toProvider[local.priority] ?? null;
    else patch.category = mappings.category.toProvider[local.category] ?? null;
  }
  return patch;
}

/** The fields of the patch that somebody has changed in the tracker since both sides were equal. */
export function contentDivergence(
  patch: IssueContentPatch,
  baseline: TrackerBaseline,
  current: TrackerIssue,
): (keyof IssueContentPatch)[] {
  // Changes to fields outside the patch don't count, because this write leaves them alone.
  return CONTENT_FIELDS.filter((field) => field in patch && !isSameRemotely(field, baseline, current));
}

/** A text that carries our key would lose it with the next write. */
function marked({ adapter, connection, deps }: DrainContext, link: LinkRow, patch: IssueContentPatch) {
  const { idempotentCreate, requiresIdReconciliation } = adapter.capabilities;
  // The key stands in the text only where the tracker offers neither idempotent creates nor needs
  // ids reconciled.
  const isKeyInText = !idempotentCreate && !requiresIdReconciliation;
  const key = findCreateRow(deps.db, connection.id, link.entity_id)?.client_key;
  // An item without a create row of its own has no key to keep. A patch without a description
  // leaves the text in the tracker untouched, so nothing needs marking.
  if (!isKeyInText || !key || patch.description === undefined) return {};
  return { description: withSyncMarker(patch.description, key) };
}

async function readBack({ adapter, deps }: DrainContext, externalId: string): Promise<TrackerIssue | null> {
  deps.logger?.error('[trackerSync] a tracker did not say what it has stored', {
    provider: adapter.provider,
  });
  return adapter.getIssue(externalId);
}

function stampContent(
  { db, nowIso }: OutboxDeps,
  { id }: LinkRow,
  patch: IssueContentPatch,
  stored: TrackerIssue,
): void {
  // Stores what the tracker kept, not what was sent. Otherwise its own way of writing a text would
  // pass for somebody's change next time.
  const fields = CONTENT_FIELDS.filter((field) => field in patch).map((field) => [field, stored[field]]);
  const changes = { ...Object.fromEntries(fields), lastWrittenAt: nowIso(), sentContent: undefined };
  stampChanges({ db }, { id }, changes);
}

function stampChanges(
  { db }: Pick<OutboxDeps, 'db'>,
  { id }: Pick<LinkRow, 'id'>,
  changes: Parameters<typeof composeBaselineJson>[1],
): void {
  // Reads the baseline afresh, because one run stamps several times. Building on the link loaded
  // at the start would undo the earlier stamps.
  updateBaseline(db, id, composeBaselineJson(getLinkById(db, id)?.baseline_json ?? null, changes));
}

/** For rows that say nothing of their item but its id. */
export function itemOf(db: DatabaseLike, { kind, entity_id }: OutboxRow): EntityRow | undefined {
  // Only `create_issue` stands for an idea; every other kind is looked up among the tasks.
  return findEntityById(db, entity_id ?? '', kind === 'create_issue' ? 'idea' : 'task')?.row;
}
