/** What a connection tells of its last pass. */
import type { DatabaseLike } from '../../../../shared/types/seams';
import {
  type DirectionMode,
  type GatedMode,
  LOG_MARKERS,
  type SyncLogEntry,
} from '../../../../shared/types/trackerSync';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import type { SweepReport } from './deletionSweep';
import { directionRuns, type Trigger } from './directions';
import type { DrainReport } from './outboxWorker';
import { toSqliteUtc } from './sqliteTime';
import {
  type ConnectionRow,
  effectiveStatusSyncMode,
  getConnection,
  updateConnectionSettings,
} from './store';
import type { InboundReport } from './syncContext';

/**
 * Limits what `persistLog` adds to a stored log. The entries of a finished pass are stored uncut.
 */
export const MAX_LOG_ENTRIES = 50;

/**
 * A pass that came to its end, at `syncedAtIso`, replaces what is stored. Everything else is added, unless it only
 * repeats what was said last.
 */
export function persistLog(
  db: DatabaseLike,
  connectionId: string,
  entries: readonly SyncLogEntry[],
  syncedAtIso: string | null,
): void {
  // Written even when `entries` is empty, so that a pass with nothing to tell clears older
  // messages. In this function only this branch moves `last_sync_at`; an added message leaves it
  // as it was.
  if (syncedAtIso !== null) {
    updateConnectionSettings(db, connectionId, {
      last_sync_log_json: JSON.stringify(entries),
      last_sync_at: toSqliteUtc(syncedAtIso),
    });
    return;
  }
  const stored = readStoredLog(db, connectionId);
  // Takes as many entries from the end as are new. With a, b, c stored, a repeated b, c is
  // dropped, while c, d is added as a whole, including the second c. For no entries `slice(-0)`
  // would give the whole log, which is why the next line asks for the length first.
  const latest = stored.slice(-entries.length);
  // The comparison is one of text, so the order of the properties matters. `parseLog` and `note`
  // both build `marker` before `line`; an entry built the other way round would look new each
  // time.
  if (entries.length === 0 || JSON.stringify(latest) === JSON.stringify(entries)) return;
  // The oldest go first: 49 stored and 3 new make 52, and the first 2 are dropped.
  const kept = [...stored, ...entries].slice(-MAX_LOG_ENTRIES);
  updateConnectionSettings(db, connectionId, { last_sync_log_json: JSON.stringify(kept) });
}

/**
 * An unknown connection reads like one without a log: both give an empty list.
 */
export function readStoredLog(db: DatabaseLike, connectionId: string): SyncLogEntry[] {
  return parseLog(getConnection(db, connectionId)?.last_sync_log_json ?? null);
}

/**
 * Anything but an array counts as an empty log. Inside an array, a malformed entry is left out by
 * itself and the others stay. Each entry is rebuilt from its two texts, so further properties are
 * lost.
 */
export function parseLog(logJson: string | null): SyncLogEntry[] {
  const stored = parsedJson(logJson);
  if (!Array.isArray(stored)) return [];
  return stored.flatMap((entry: unknown) => {
    const { marker, line } = isRecord(entry) ? entry : {};
    return typeof marker === 'string' && typeof line === 'string' ? [{ marker, line }] : [];
  });
}

/**
 * The default also applies when `undefined` is passed, which `appendCounts` relies on for rows
 * without a marker.
 */
export function note(line: string, marker: string = LOG_MARKERS.note): SyncLogEntry {
  return { marker, line };
}

/**
 * Only adds an "s", so the noun has to stand last and form its plural that way: 1 gives "1 deleted
 * issue", 0 and 2 give "0 deleted issues" and "2 deleted issues".
 */
export function plural(count: number, noun: string): string {
  return `${count} ${noun}${count === 1 ? '' : 's'}`;
}

/** Why a pass did less than it could. */
export function appendHeldDirectionLines(
  entries: SyncLogEntry[],
  connection: ConnectionRow,
  trigger: Trigger,
): void {
  // Pull and push are only ever reported as held here, while the other three can also be "off".
  // The status mode is the effective one, because the status switch can turn it off whatever the
  // connection's mode says.
  const { pull_mode, push_mode, content_sync_mode, archive_sync_mode } = connection;
  if (!directionRuns(pull_mode, trigger)) entries.push(note('import held · manual — use Sync now'));
  if (!directionRuns(push_mode, trigger)) entries.push(note('push held · manual — use Sync now'));
  appendGatedModeLine(entries, 'status', effectiveStatusSyncMode(connection), trigger);
  appendGatedModeLine(entries, 'content changes', content_sync_mode, trigger);
  appendGatedModeLine(entries, 'archive', archive_sync_mode, trigger);
}

export function appendGatedModeLine(
  entries: SyncLogEntry[],
  label: string,
  mode: GatedMode | DirectionMode,
  trigger: Trigger,
): void {
  // "off" is asked first: it must not end up in the second line, whose advice to use "Sync now" is
  // meant for manual modes. A mode that runs adds nothing.
  if (mode === 'off') entries.push(note(`${label} off`));
  else if (!directionRuns(mode, trigger)) entries.push(note(`${label} held (manual) · use Sync now`));
}

/** What was sent. */
export function appendWriteBackLines(entries: SyncLogEntry[], reports: readonly DrainReport[]): void {
  // Adds one counter up over all drains, and gives 0 when there were none. The two excluded fields
  // tell of a pause and are not counts.
  const sum = (counter: Exclude<keyof DrainReport, 'authPaused' | 'pausedBecause'>) =>
    reports.reduce((total, report) => total + report[counter], 0);
  // Two drains that created 1 and 2 issues make one line, "3 new issues filed". Only the last two
  // rows carry the failure marker.
  appendCounts(entries, [
    [sum('created'), 'new issue', 'filed'],
    [sum('sent'), 'issue', 'moved there'],
    [sum('contentWritten'), 'text', 'written there'],
    [sum('archived'), 'issue', 'archived there'],
    [sum('contentWithheld'), 'text', 'not written · somebody changed the same there'],
    [sum('orphanedCreates'), 'issue', 'filed for something that is gone here'],
    [sum('retriesScheduled'), 'change', 'not taken · tried again later', LOG_MARKERS.failure],
    [sum('failedTerminal'), 'change', 'refused for good', LOG_MARKERS.failure],
  ]);
}

/** What came in. */
export function appendInboundLines(
  entries: SyncLogEntry[],
  report: InboundReport,
  isStatusHeld: boolean,
): void {
  // The count alone is not enough: the advice to use "Sync now" is given only when the caller says
  // that the status is held.
  if (isStatusHeld && report.stageDeferred > 0)
    entries.push(note(`${plural(report.stageDeferred, 'status change')} held — use Sync now`));
  appendCounts(entries, [
    [report.imported, 'issue', 'imported'],
    [report.updated, 'item', 'updated'],
    [report.archivedRemotely, 'item', 'archived along with its issue'],
    [report.autoResolved, 'difference', 'settled by rule'],
    [report.entityLocked, 'change', 'waiting on an active run'],
    [report.crossScopeSkips, 'issue', 'left to another connection'],
    [report.unmappedFieldValues, 'value', 'without a counterpart here'],
  ]);
  appendConflicts(entries, report.conflictsOpened);
}

export function appendSweepLines(entries: SyncLogEntry[], report: SweepReport): void {
  const { reconcileFetched, reconcileSkipped, reconcileLedgered } = report;
  // The text is built in any case, but pushed only for a positive count.
  const add = (count: number, text: string) => {
    if (count > 0) entries.push(note(text));
  };
  add(report.sweepArchived, `swept ${plural(report.sweepArchived, 'deleted issue')}`);
  add(report.outOfScope, `${plural(report.outOfScope, 'issue')} out of scope · left linked`);
  add(report.entityLocked, `${plural(report.entityLocked, 'deleted issue')} waiting on an active run`);
  add(
    report.reconcileImported,
    `reconciled ${plural(report.reconcileImported, 'issue')} the cursor never saw`,
  );
  add(report.resurrected, `${plural(report.resurrected, 'issue')} came back · un-archived`);
  add(
    report.archivalDeferred,
    `${plural(report.archivalDeferred, 'deletion')} deferred — workspace changed mid-sweep`,
  );
  // Depends on the lookups alone: 3 lookups with 2 known and 1 recorded give "3 point lookups · 2
  // known, 1 recorded as skipped". Without a lookup the other two numbers are not shown.
  add(
    reconcileFetched,
    `${plural(reconcileFetched, 'point lookup')} · ${reconcileSkipped} known, ${reconcileLedgered} recorded as skipped`,
  );
  appendConflicts(entries, report.conflictsOpened);
}

function appendConflicts(entries: SyncLogEntry[], count: number): void {
  if (count > 0) entries.push(note(`conflicts ${count}`, LOG_MARKERS.conflict));
}

/**
 * The order of the rows is the order in the log, and a count of 0 leaves no line.
 */
function appendCounts(
  entries: SyncLogEntry[],
  counts: readonly (readonly [count: number, noun: string, fate: string, marker?: string])[],
): void {
  for (const [count, noun, fate, marker] of counts) {
    if (count > 0) entries.push(note(`${plural(count, noun)} ${fate}`, marker));
  }
}

/** Changes on either side. */
export function countChanges(
  writes: readonly DrainReport[],
  inbound: InboundReport,
  sweep: SweepReport,
): number {
  // Counts only what really changed something. Retries, refusals, withheld texts and conflicts
  // stay out. A drain with 1 created and 2 sent, plus 3 imported issues, makes 6.
  const sent = writes.map(
    ({ created, sent, contentWritten, archived }) => created + sent + contentWritten + archived,
  );
  const { imported, updated, archivedRemotely } = inbound;
  const { sweepArchived, reconcileImported, resurrected } = sweep;
  return [...sent, imported, updated, archivedRemotely, sweepArchived, reconcileImported, resurrected].reduce(
    (total, count) => total + count,
    0,
  );
}
