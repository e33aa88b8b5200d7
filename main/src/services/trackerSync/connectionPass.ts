/** One pass of a connection: first what waits here goes out, then what has changed there comes in. */
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import {
  type ClaimDecision,
  LOG_MARKERS,
  PAUSED,
  providerNeedsSecret,
  type SyncLogEntry,
  type SyncPassResult,
  TRACKER_NAMES,
} from '../../../../shared/types/trackerSync';
import { errorMessage } from '../../utils/errorMessage';
import type { TrackerAdapter } from './adapterTypes';
import { parseBaseline, wasCompared } from './baseline';
import { runDeletionSweep } from './deletionSweep';
import { drainKinds, inboundDirections, type Trigger, undrainableKinds } from './directions';
import { TrackerAuthError, TrackerCredentialsError } from './errors';
import { runInboundSync } from './inboundSync';
import { undoInterruptedMerges } from './linkedIssue';
import { type DrainReport, drainOutbox, type OutboxDeps, processAmbiguous } from './outboxWorker';
import {
  type ConnectionRow,
  cancelWaitingWrites,
  getConnection,
  getLinkById,
  type LinkRow,
  listLinks,
  type OutboxKind,
  requeueInFlightAsAmbiguous,
  updateConnectionSettings,
} from './store';
import type { Directions, InboundDeps } from './syncContext';
import {
  appendHeldDirectionLines,
  appendInboundLines,
  appendSweepLines,
  appendWriteBackLines,
  countChanges,
  note,
  persistLog,
  plural,
} from './syncLog';
import type { TrackerAccess } from './trackerAccess';
import { type WriteBackDeps, writeWhatDiffers } from './writeBack';

/**
 * A pass claims the connection, opens the adapter, sends the outbox, reads the changes and then
 * sweeps for deletions. The connection may be retired or changed during each wait, so its row is
 * read again between the steps. `adapter` and `onAdopted` are left out because the pass supplies
 * them itself.
 */
export interface PassDeps extends Omit<InboundDeps, 'adapter' | 'onAdopted'> {
  access: Pick<TrackerAccess, 'buildAdapter'>;
  writeBack: WriteBackDeps;
  logger: LoggerLike;
  acquireClaim: (connection: ConnectionRow) => Promise<ClaimDecision>;
  /**
   * Called when the claim is denied and when the tracker refuses the key with an error.
   */
  pause: (connectionId: string) => void;
}

const NOT_RUNNING = 'The connection does not run.';

export async function runPass(
  deps: PassDeps,
  connectionId: string,
  trigger: Trigger,
): Promise<SyncPassResult> {
  const connection = getConnection(deps.db, connectionId);
  if (connection?.status !== 'active') return { entries: [], error: NOT_RUNNING };
  // Claimed before the adapter is built, so a denied pass sends nothing. It also returns before
  // `reporting`, so its line is handed to the caller but not stored in the log.
  const claim = await deps.acquireClaim(connection);
  if (!claim.allowed) {
    deps.pause(connectionId);
    return { entries: [note(claim.reason)], error: claim.reason };
  }
  const result = await reporting(deps, connection, async (entries) => {
    const adapter = await openAdapter(deps, connection, trigger);
    // Writes go out before anything is read, so that the reading meets a tracker that already has
    // our changes.
    const writes = await runWriteBack(deps, connection, adapter, drainKinds(connection, trigger), entries);
    // The connection may have been retired or paused during the wait. Answering false ends the
    // pass without recording a sync time.
    if (!isStillActive(deps.db, connectionId)) return false;

    const directions = inboundDirections(connection, trigger);
    const inboundDeps = inboundDepsOf(deps, adapter);
    // Must be taken before the reading, which may compare these links; afterwards they could no
    // longer be told from the rest.
    const uncompared = listUncompared(deps.db, connectionId);
    const inbound = await readChanges(inboundDeps, connection, directions);
    for (const { id } of uncompared) writeOnceCompared(deps, connection, id);
    appendInboundLines(entries, inbound, directions.status === 'held');
    if (!isStillActive(deps.db, connectionId)) return false;

    // The cursor has moved, and issues may have been linked.
    const current = getConnection(deps.db, connectionId)!;
    const sweep = await runDeletionSweep(inboundDeps, current, directions);
    appendSweepLines(entries, sweep);
    appendHeldDirectionLines(entries, current, trigger);
    entries.push(note(`sync complete · ${plural(countChanges(writes, inbound, sweep), 'change')}`));
    return true;
  });
  // A pass that stopped halfway has no error of its own, so the status is asked again. A real
  // failure keeps its message.
  const hasStopped = getConnection(deps.db, connectionId)?.status !== 'active';
  return { ...result, error: result.error ?? (hasStopped ? NOT_RUNNING : null) };
}

/** Sends what has just been changed here, and reads nothing. */
export async function runDrain(deps: PassDeps, connectionId: string): Promise<SyncPassResult> {
  // Takes no claim and uses the rules of an automatic pass. The false at the end keeps a drain
  // from counting as a sync.
  const connection = getConnection(deps.db, connectionId);
  if (connection?.status !== 'active') return { entries: [], error: NOT_RUNNING };
  return reporting(deps, connection, async (entries) => {
    const adapter = await openAdapter(deps, connection, 'auto');
    await runWriteBack(deps, connection, adapter, drainKinds(connection, 'auto'), entries);
    return false;
  });
}

/** `work` tells what it did in `entries`, and answers whether it was a whole pass. A failure ends the pass only. */
async function reporting(
  { db, logger, nowIso, pause }: PassDeps,
  connection: ConnectionRow,
  work: (entries: SyncLogEntry[]) => Promise<boolean>,
): Promise<SyncPassResult> {
  // `work` fills this list as it goes, so the lines written before a failure are still stored.
  const entries: SyncLogEntry[] = [];
  let error: string | null = null;
  let isWhole = false;
  try {
    isWhole = await work(entries);
  } catch (failure) {
    error = errorMessage(failure);
    // Only a refused key pauses the connection, since trying again would not help. After other
    // failures the next pass may run as usual.
    if (failure instanceof TrackerAuthError) {
      entries.push(keyRefusedLine(connection, error));
      pause(connection.id);
    } else {
      // The log line gets a plain reason here, while the returned error keeps the original
      // message.
      const isUnreadable = failure instanceof TrackerCredentialsError;
      const reason = isUnreadable ? 'the stored key cannot be read' : error;
      entries.push(note(`sync failed · ${reason}`, LOG_MARKERS.failure));
      logger.warn('[trackerSync] pass failed', { connectionId: connection.id, error });
    }
  }
  persistLog(db, connection.id, entries, isWhole ? nowIso() : null);
  return { entries, error };
}

/** A workspace on this computer can be gone, replaced, or out of reach of an older tool. */
function keyRefusedLine({ provider }: ConnectionRow, reason = ''): SyncLogEntry {
  // The given reason shows only for a provider that needs no key; the others get the fixed
  // sentence.
  const cause = providerNeedsSecret(provider) ? `${TRACKER_NAMES[provider]} no longer takes the key` : reason;
  return note(`${PAUSED}${cause}`, LOG_MARKERS.keyRefused);
}

/** Before anything is sent or read, what an earlier run left half done is put in order. */
async function openAdapter(
  { access, db }: PassDeps,
  connection: ConnectionRow,
  trigger: Trigger,
): Promise<TrackerAdapter> {
  // Built first: if it throws, the outbox has not been touched.
  const adapter = await access.buildAdapter(connection, trigger === 'manual');
  // Nobody knows whether a write that was cut off has arrived. As ambiguous it goes to
  // `processAmbiguous`, which runs before the ordinary drain.
  requeueInFlightAsAmbiguous(db, connection.id);
  undoInterruptedMerges({ db }, connection.id);
  settleUndrainable(db, connection);
  return adapter;
}

/**
 * Cancels the waiting writes that the present settings cannot send, each group with its own
 * reason. A change of settings calls it as well, so they do not wait for the next pass.
 */
export function settleUndrainable(db: DatabaseLike, connection: ConnectionRow): void {
  for (const { kinds, reason } of undrainableKinds(connection))
    cancelWaitingWrites(db, connection.id, kinds, reason);
}

async function runWriteBack(
  deps: PassDeps,
  connection: ConnectionRow,
  adapter: TrackerAdapter,
  allowedKinds: readonly OutboxKind[],
  entries: SyncLogEntry[],
): Promise<DrainReport[]> {
  const { db, router, nowIso, logger } = deps;
  const outbox: OutboxDeps = { db, router, nowIso, logger, adapterFor: () => adapter };
  // Uncertain writes are settled first and whatever their kind; only the drain is limited to the
  // allowed kinds.
  const reports = [await processAmbiguous(outbox, connection)];
  if (isStillActive(db, connection.id)) reports.push(await drainOutbox(outbox, connection, allowedKinds));
  appendWriteBackLines(entries, reports);
  // Here a refused key comes back as a flag and not as an error, so `reporting` does not see it
  // and its line is added here.
  const paused = reports.find(({ authPaused }) => authPaused);
  if (paused) entries.push(keyRefusedLine(connection, paused.pausedBecause));
  return reports;
}

function isStillActive(db: DatabaseLike, connectionId: string): boolean {
  // Asks the database, because the row that a pass holds was read at its start.
  return getConnection(db, connectionId)?.status === 'active';
}

function inboundDepsOf(deps: PassDeps, adapter: TrackerAdapter): InboundDeps {
  const { db, router, reviewRouter, nowIso, logger, writeBack } = deps;
  return {
    ...{ db, router, reviewRouter, nowIso, logger, adapter },
    // Binds the write-back in, so the inbound sync can hand over a link it has adopted without
    // knowing how the item's values get to the tracker.
    onAdopted: (connection, link) => writeWhatDiffers(writeBack, connection, link),
  };
}

/**
 * Picks active links whose baseline says that the sides were never compared, as for pairs made
 * while connecting. A baseline that cannot be read is left out.
 */
function listUncompared(db: DatabaseLike, connectionId: string): LinkRow[] {
  return listLinks(db, connectionId, { activeOnly: true }).filter(({ baseline_json }) => {
    const baseline = parseBaseline(baseline_json);
    return baseline !== null && !wasCompared(baseline);
  });
}

/** What only the item had is still missing in its issue. */
function writeOnceCompared({ db, writeBack }: PassDeps, connection: ConnectionRow, linkId: number): void {
  // Read again, because the comparison is noted in the stored baseline. A link that is still
  // uncompared is passed over and listed again by the next pass.
  const link = getLinkById(db, linkId);
  const baseline = parseBaseline(link?.baseline_json ?? null);
  if (link && baseline && wasCompared(baseline)) writeWhatDiffers(writeBack, connection, link);
}

async function readChanges(deps: InboundDeps, connection: ConnectionRow, directions: Directions) {
  // The check below also runs when the reading fails, since the cursor may have moved before the
  // failure.
  try {
    return await runInboundSync(deps, connection, directions);
  } finally {
    // Settings that changed meanwhile judge all issues anew, also those that the cursor has just passed.
    const generation = getConnection(deps.db, connection.id)?.config_generation;
    // With a start at generation 4 and settings saved during the reading, the row now says 5. The
    // cursor that was just written would hide older issues from the new settings, so it is
    // cleared.
    if (generation !== connection.config_generation)
      updateConnectionSettings(deps.db, connection.id, { cursor_updated_at: null, cursor_external_id: null });
  }
}
