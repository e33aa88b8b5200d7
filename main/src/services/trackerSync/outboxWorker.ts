/** Sends what waits for a tracker, one write after the other, and settles each. */
import { errorMessage } from '../../utils/errorMessage';
import type { TrackerIssue } from './adapterTypes';
import { composeBaselineJson, parseSourceSelection } from './baseline';
import { TrackerRevisionMismatchError } from './errors';
import { DrainContext, type DrainReport, type OutboxDeps } from './outboxContext';
import { adoptCreatedIssue, itemOf, prepareCreate, readCreatePayload, writeContent } from './remoteWrites';
import { judgeSendFailure } from './sendFailure';
import { addMinutes } from './sqliteTime';
import { pickWriteBackState, resolveEffectiveMapping } from './stateMapping';
import {
  type ConnectionRow,
  claimNextPending,
  getConnection,
  getLinkByExternal,
  isOvertaken,
  listUnresolvedOutbox,
  type OutboxKind,
  type OutboxRow,
  parkAsAmbiguous,
  resolveOutbox,
  updateBaseline,
  updateConnectionSettings,
} from './store';
import { readDesiredGroup } from './writeBack';

export { type DrainReport, emptyReport, type OutboxDeps } from './outboxContext';

/**
 * Counts the tries within one sendState. When the third token is stale as well, the error goes up
 * to processRow, which puts the row off for a minute.
 */
const MOST_GUARDED_ATTEMPTS = 3;

/** Stops as soon as the connection does. Kinds that are not allowed keep waiting in their order. */
export async function drainOutbox(
  deps: OutboxDeps,
  connection: ConnectionRow,
  allowedKinds?: readonly OutboxKind[],
): Promise<DrainReport> {
  const ctx = new DrainContext(deps, connection);
  // The status is read from the database before each row, so a pause set elsewhere during a drain
  // takes effect after the write that is under way.
  while (getConnection(deps.db, connection.id)?.status === 'active' && !ctx.report.authPaused) {
    // The current time is passed along, so a row that was just put off for some minutes does not
    // come round again at once and the loop can end.
    const row = claimNextPending(deps.db, connection.id, deps.nowIso(), allowedKinds);
    if (!row) break;
    await processRow(ctx, row);
  }
  return ctx.report;
}

/**
 * Picks the sender by kind. A sender either settles its row itself or throws, and what it throws
 * is settled here, so that one failing row does not end the drain.
 */
async function processRow(ctx: DrainContext, row: OutboxRow): Promise<void> {
  const { adapter, connection, deps, report } = ctx;
  // The key is what a lost issue can be found by, so creates are told apart by it and not by their
  // kind.
  const isCreate = row.client_key !== null;
  if (!isCreate && connection.provider === 'beads' && !adapter.capabilities.guardedUpdates) {
    const reason = `${connection.provider} requires guarded updates and this adapter provides none — a '${row.kind}' row should never have been enqueued`;
    return fail(ctx, row, reason);
  }
  try {
    if (isCreate) await create(ctx, row);
    else if (row.kind === 'update_content') await content(ctx, row);
    else if (row.kind === 'archive_issue') await archive(ctx, row);
    else await state(ctx, row);
  } catch (error) {
    // Has to be asked before the general verdict: a stale token means that somebody else wrote,
    // not that the tracker refused.
    if (error instanceof TrackerRevisionMismatchError) {
      report.guardedConflicts += 1;
      // The next pass brings in what the others have written, and judges anew.
      retry(ctx, row, error, 1);
    } else {
      settleFailure(ctx, row, error);
    }
  }
  deps.logger?.debug('[trackerSync] write settled', { kind: row.kind, connectionId: connection.id });
}

function settleFailure(ctx: DrainContext, row: OutboxRow, error: unknown): void {
  const verdict = judgeSendFailure(error, row.attempts);
  switch (verdict.kind) {
    case 'pause':
      pauseForKey(ctx, error);
      // Due at once, so the row goes out as soon as the connection is active again. It calls
      // putBack directly and is therefore not counted as a scheduled retry.
      putBack(ctx, row, errorMessage(error), ctx.deps.nowIso());
      return;
    case 'giveUp':
      return fail(ctx, row, errorMessage(error));
    case 'retry':
      retry(ctx, row, error, verdict.inMinutes);
  }
}

/**
 * Sets both signals: the stored status outlasts this drain, and the flag in the report is the one
 * that processAmbiguous looks at between its rows.
 */
function pauseForKey({ connection, deps, report }: DrainContext, error: unknown): void {
  updateConnectionSettings(deps.db, connection.id, { status: 'paused' });
  report.authPaused = true;
  report.pausedBecause = errorMessage(error);
}

function fail({ deps, report }: DrainContext, row: OutboxRow, lastError: string): void {
  // Without a time for the next attempt "failed" is final. putBack uses the same word with a time,
  // and that row is tried again.
  resolveOutbox(deps.db, row.id, 'failed', { lastError });
  report.failedTerminal += 1;
}

function retry(ctx: DrainContext, row: OutboxRow, error: unknown, inMinutes: number): void {
  const isBack = putBack(ctx, row, errorMessage(error), addMinutes(ctx.deps.nowIso(), inMinutes));
  // A row that was dropped for a newer one does not wait any more and must not be counted.
  if (isBack) ctx.report.retriesScheduled += 1;
}

/** Unless something newer was said meanwhile: sent after that, the old write would undo it. */
function putBack(
  { deps, report }: DrainContext,
  row: OutboxRow,
  lastError: string,
  nextAttemptAtIso: string,
): boolean {
  // Example: a move to one stage fails on its way while a move to another has been queued. The
  // failed one ends as done here, and the newer one is sent in its turn.
  if (isOvertaken(deps.db, row)) {
    resolveOutbox(deps.db, row.id, 'done', { lastError: `superseded by a later write (${lastError})` });
    report.superseded += 1;
    return false;
  }
  resolveOutbox(deps.db, row.id, 'failed', { lastError, nextAttemptAtIso });
  return true;
}

/**
 * Files an issue so that a lost answer does not lead to a second one. Trackers with idempotent
 * creates are asked for the key before a repeat; with others an open outcome parks the row until
 * processAmbiguous has looked for the issue.
 */
async function create(ctx: DrainContext, row: OutboxRow): Promise<void> {
  const { adapter, deps } = ctx;
  const prepared = await prepareCreate(ctx, row);
  if ('settled' in prepared) {
    if (prepared.settled === 'failed') return fail(ctx, row, prepared.reason);
    // Nothing was sent, but there is nothing left to do either, so the row ends as done and keeps
    // the reason.
    return resolveOutbox(deps.db, row.id, 'done', { lastError: prepared.reason });
  }
  const { idempotentCreate } = adapter.capabilities;
  let issue: TrackerIssue | null = null;
  try {
    // Its first answer may have been lost.
    if (idempotentCreate && row.attempts > 1) issue = await adapter.getIssue(row.client_key!);
    // Sent on the first attempt, or when the lookup found nothing under the key.
    issue ??= await prepared.send();
  } catch (error) {
    // A verdict of "retry" means that the tracker may have filed the issue without our hearing of
    // it. After a refusal or a rejected key the error is passed on and settled like that of any
    // other write.
    const isOpen = judgeSendFailure(error, row.attempts).kind === 'retry';
    if (idempotentCreate || !isOpen) throw error;
    return parkAsAmbiguous(deps.db, row.id, errorMessage(error));
  }
  await adoptCreatedIssue(ctx, row, issue, prepared);
}

async function content(ctx: DrainContext, row: OutboxRow): Promise<void> {
  const { deps, report } = ctx;
  const outcome = await writeContent(ctx, row);
  if (outcome.kind === 'written') report.contentWritten += 1;
  if (outcome.kind === 'withheld') report.contentWithheld += 1;
  const reason =
    outcome.kind === 'withheld'
      ? `withheld: ${outcome.fields.join(', ')} changed in the tracker meanwhile`
      : undefined;
  // A withheld text ends the row too: sending it again would meet the same difference, which is
  // for the inbound pass to settle.
  resolveOutbox(deps.db, row.id, 'done', { lastError: reason });
}

async function archive({ adapter, connection, deps, report }: DrainContext, row: OutboxRow): Promise<void> {
  await adapter.archiveIssue(row.external_id!);
  resolveOutbox(deps.db, row.id, 'done');
  report.archived += 1;
  // Lets retireLink recognise the archived issue as our own doing, so the link ends quietly and
  // the user is not asked.
  stamp(deps, connection, row, { archivedWrittenAt: deps.nowIso() });
}

async function state(ctx: DrainContext, row: OutboxRow): Promise<void> {
  const { connection, deps, report } = ctx;
  // The row names a group and not a state, so the state is chosen by the mapping that holds when
  // it is sent.
  const group = readDesiredGroup(row.payload_json);
  if (!group) return fail(ctx, row, 'the wanted state cannot be read');
  const states = await ctx.loadStates();
  const target = pickWriteBackState(
    states,
    resolveEffectiveMapping(states, connection.state_mapping_json),
    group,
  );
  if (!target) return fail(ctx, row, `the source has no state for "${group}"`);
  const outcome = await sendState(ctx, row.external_id!, target.id);
  if (outcome === 'moved') {
    report.guardedConflicts += 1;
    // Done and not failed: somebody has moved the issue in the meantime, and a repeat would
    // overrule them.
    return resolveOutbox(deps.db, row.id, 'done', {
      lastError: 'withheld: the state changed in the tracker meanwhile',
    });
  }
  // The issue was already where we wanted it. This counts as sent as well and is stamped like a
  // write of ours.
  if (outcome === 'converged') report.guardedConverged += 1;
  resolveOutbox(deps.db, row.id, 'done');
  report.sent += 1;
  // These stamps are handed to the merge when the issue is next met, together with the baseline
  // they are stored in.
  stamp(deps, connection, row, { lastWrittenGroup: group, lastWrittenAt: deps.nowIso() });
}

/** Every change in a guarded tracker's workspace makes the token stale, whatever it was about. */
async function sendState(
  { adapter }: DrainContext,
  externalId: string,
  stateId: string,
): Promise<'sent' | 'converged' | 'moved'> {
  if (!adapter.capabilities.guardedUpdates) {
    await adapter.updateIssueState(externalId, stateId);
    return 'sent';
  }
  // The state seen on the attempt before; undefined on the first, when there is nothing to compare
  // with.
  let known: string | undefined;
  for (let attempt = 1; ; attempt++) {
    // Read anew on each attempt, for the fresh token and to see whether the state itself was
    // touched.
    const issue = await adapter.getIssue(externalId);
    if (issue?.stateId === stateId) return 'converged';
    // Example: the issue was in A and our write was refused. If it is still in A, the token went
    // stale over something else and the write is tried again; if it is now in B, somebody moved it
    // and we stand back.
    if (known !== undefined && issue?.stateId !== known) return 'moved';
    known = issue?.stateId;
    try {
      await adapter.updateIssueState(externalId, stateId, issue?.concurrencyToken);
      return 'sent';
    } catch (error) {
      const isRaced = error instanceof TrackerRevisionMismatchError && attempt < MOST_GUARDED_ATTEMPTS;
      if (!isRaced) throw error;
    }
  }
}

function stamp(
  { db }: OutboxDeps,
  connection: ConnectionRow,
  { external_id }: OutboxRow,
  changes: Parameters<typeof composeBaselineJson>[1],
): void {
  // The link is read after the tracker has answered, so the stamp goes into the baseline as it is
  // now. Without a link there is nothing to stamp.
  const link = getLinkByExternal(db, connection.id, external_id!);
  if (link) updateBaseline(db, link.id, composeBaselineJson(link.baseline_json, changes));
}

/** Finds out what became of writes whose answer nobody has heard. Comes before anything is sent. */
export async function processAmbiguous(deps: OutboxDeps, connection: ConnectionRow): Promise<DrainReport> {
  const ctx = new DrainContext(deps, connection);
  // The list is taken once. A row that is parked again during the pass is therefore not met a
  // second time.
  const rows = listUnresolvedOutbox(deps.db, connection.id).filter(({ state }) => state === 'ambiguous');
  for (const row of rows) {
    // With a refused key the remaining rows would fail alike; they stay ambiguous for a later
    // pass.
    if (ctx.report.authPaused) break;
    await resolveAmbiguous(ctx, row);
  }
  return ctx.report;
}

async function resolveAmbiguous(ctx: DrainContext, row: OutboxRow): Promise<void> {
  const { deps, report } = ctx;
  // Writes to an issue look at it before they change it, so they may simply be sent again.
  const isCreate = row.client_key !== null;
  if (!isCreate) {
    // Due at once, unless a newer write has overtaken it, in which case it is dropped.
    putBack(ctx, row, row.last_error ?? 'its answer was lost', deps.nowIso());
    report.ambiguousResolved += 1;
    return;
  }
  // A create for an idea is settled without a payload. One for a task needs it, because it names
  // the parent under which the issue has to be looked for.
  const payload = row.kind === 'create_issue' ? null : readCreatePayload(row);
  if (row.kind === 'create_sub_issue' && !payload) {
    report.ambiguousResolved += 1;
    return fail(ctx, row, 'what was to be filed cannot be read');
  }
  try {
    const issue = await findByClientKey(ctx, row, payload?.parentExternalId ?? null);
    report.ambiguousResolved += 1;
    // The search has answered that there is no such issue, so filing again cannot make a second
    // one. The row keeps its key.
    if (!issue) return void putBack(ctx, row, 'it had not arrived', deps.nowIso());
    const local = itemOf(deps.db, row);
    // The issue exists, but its item was archived or deleted before the answer was known. It is
    // not linked to anything; the row ends, with the issue's identifier kept in the reason.
    if (!local || local.archived_at !== null) {
      const lastError = `${issue.identifier} was filed for something that is ${local ? 'archived' : 'gone'}`;
      resolveOutbox(deps.db, row.id, 'done', { lastError });
      report.orphanedCreates += 1;
      return;
    }
    const parentExternalId = payload?.parentExternalId ?? null;
    // What was sent is known of a task only; an idea's text was composed on its way.
    const draft = { description: payload ? payload.description : issue.description };
    await adoptCreatedIssue(ctx, row, issue, { parentExternalId, draft });
  } catch (error) {
    // Whether the issue exists is still open, so it must not be filed again.
    if (judgeSendFailure(error, row.attempts).kind === 'pause') pauseForKey(ctx, error);
    // Holds for every failure, a final refusal included: it concerns the lookup and says nothing
    // about the create.
    parkAsAmbiguous(deps.db, row.id, errorMessage(error));
  }
}

/** By the key alone: others may have an issue of the same title. */
async function findByClientKey(
  { adapter, connection }: DrainContext,
  { client_key }: OutboxRow,
  parentExternalId: string | null,
): Promise<TrackerIssue | null> {
  // With idempotent creates the key doubles as the id of the issue, so no search is needed.
  if (adapter.capabilities.idempotentCreate) return adapter.getIssue(client_key!);
  // Caught in resolveAmbiguous, so the row stays parked and is not filed again.
  if (!adapter.findIssueByClientKey) throw new Error(`${connection.provider} cannot look for a lost issue`);
  const { containerId, narrowKind } = parseSourceSelection(connection);
  // A sub-issue is looked for under its parent alone; the container and kind of the source narrow
  // the search only for issues at the top.
  const scope =
    parentExternalId === null
      ? { containerId, narrowKind, parentExternalId }
      : { containerId: null, parentExternalId };
  return adapter.findIssueByClientKey(scope, client_key!);
}
