/** Decides for whom a process works. Doubt never makes it one that may be swept. */
import { basename } from 'node:path';
import type { ProcessOwner } from '../../../../shared/types/systemSnapshot';
import { isWithin } from '../../utils/isWithin';
import type { SpawnMarker } from '../../utils/processes/spawnMarkerReader';
import { firstCommandToken } from '../../utils/processListing';
import { STARTED_BY_PERSON } from '../../utils/spawnMarker';
import type { InstanceRecord } from './instanceRecords';
import type { SnapshotProcessRow } from './processSnapshotService';

const MAX_ANCESTRY_DEPTH = 32;

export interface MarkedRow extends SnapshotProcessRow {
  marker: SpawnMarker | null;
  /** The living agent that the marker names, for what no parent ties to it any more. */
  startedBy?: ProcessOwner;
}

export interface LiveInstanceSet {
  selfInstanceId: string;
  selfPid: number;
  /** Of this data directory, with this one. */
  liveInstanceIds: ReadonlySet<string>;
  /** Only instances of which a record tells. */
  deadInstanceIds: ReadonlySet<string>;
  /** By main process, also those of other data directories. */
  liveMainPids: ReadonlyMap<number, string>;
}

/** What the program knows of the project that is looked at. */
export interface WorktreeTruth {
  knownWorktreePaths: ReadonlySet<string>;
}

interface OwnVerdict {
  /** With the owner and worktree that were found for it. */
  process: MarkedRow;
}

export type ClassifiedProcess =
  | ({ bucket: 'owned' } & OwnVerdict)
  | ({ bucket: 'suspected'; isStray: boolean } & OwnVerdict)
  | ({ bucket: 'orphan'; sweepEligible: true; instanceId: string } & OwnVerdict)
  /** Null for a process that has to do with no instance. */
  | ({ bucket: 'foreign'; foreignInstanceId: string | null } & OwnVerdict);

export function buildLiveInstanceSet(
  selfInstanceId: string,
  selfPid: number,
  records: readonly InstanceRecord[],
  isPidAlive: (pid: number) => boolean,
  siblingMainPids: ReadonlyMap<number, string> = new Map(),
): LiveInstanceSet {
  const others = records.filter(({ instanceId }) => instanceId !== selfInstanceId);
  const live = others.filter(({ pid }) => isPidAlive(pid));
  const dead = others.filter((record) => !live.includes(record));
  return {
    selfInstanceId,
    selfPid,
    liveInstanceIds: new Set([selfInstanceId, ...live.map(({ instanceId }) => instanceId)]),
    deadInstanceIds: new Set(dead.map(({ instanceId }) => instanceId)),
    // The last entry of a pid counts, and our own pid is ours.
    liveMainPids: new Map([
      ...siblingMainPids,
      ...live.map(({ pid, instanceId }): [number, string] => [pid, instanceId]).reverse(),
      [selfPid, selfInstanceId],
    ]),
  };
}

/** One verdict for each row of the whole table, in its order. */
export function classify(
  rows: readonly MarkedRow[],
  live: LiveInstanceSet,
  { knownWorktreePaths }: WorktreeTruth,
): ClassifiedProcess[] {
  const { selfInstanceId, liveInstanceIds, deadInstanceIds, liveMainPids } = live;
  const byPid = new Map(rows.map((row) => [row.pid, row]));
  const siblingIds = new Set(liveMainPids.values());
  const programs = findPrograms(byPid, live);

  const isOfAnother = ({ marker }: MarkedRow) => marker !== null && marker.instanceId !== selfInstanceId;
  const ownerOf = (row: MarkedRow) => (isOfAnother(row) ? null : (row.owner ?? row.startedBy ?? null));
  const isKnownInstance = (id: string) =>
    liveInstanceIds.has(id) || deadInstanceIds.has(id) || siblingIds.has(id);

  const looksLikeOurs = remember(
    ({ processType, owner, command }: MarkedRow) =>
      processType !== 'unknown' ||
      owner !== null ||
      [...knownWorktreePaths].some((path) => mentionsPath(command, path)),
  );
  const isPersonsOwn = ({ spawnKey }: SpawnMarker) => spawnKey === STARTED_BY_PERSON;
  /** Left behind on purpose or not, by us or, in this project, by an instance of which no record tells. */
  const isStrayLike = ({ marker }: MarkedRow) =>
    marker !== null &&
    (marker.instanceId === selfInstanceId ||
      (deadInstanceIds.has(marker.instanceId) && isPersonsOwn(marker)) ||
      (!isKnownInstance(marker.instanceId) &&
        [...knownWorktreePaths].some((path) => marker.worktree && isWithin(marker.worktree, path))));
  const isStray = (row: MarkedRow, ancestors: readonly Ancestor[]) =>
    isStrayLike(row) &&
    ancestors.every(({ pid, row: above }) => pid <= 1 || !above || isSystem(above) || isStrayLike(above));

  return rows.map((row): ClassifiedProcess => {
    const verdict = { process: withMarkedWorktree(row) };
    const program = programs.get(row.pid);
    if (program !== undefined) return { bucket: 'foreign', foreignInstanceId: program, ...verdict };

    const ancestors = ancestorsOf(row, byPid);
    const suspected = (): ClassifiedProcess => ({
      bucket: 'suspected',
      isStray: isStray(row, ancestors),
      ...verdict,
    });
    const { marker } = row;
    if (marker && isOfAnother(row)) {
      const { instanceId } = marker;
      if (deadInstanceIds.has(instanceId)) {
        if (isPersonsOwn(marker)) return suspected();
        return { bucket: 'orphan', sweepEligible: true, instanceId, ...verdict };
      }
      if (isKnownInstance(instanceId))
        return { bucket: 'foreign', foreignInstanceId: instanceId, ...verdict };
      return suspected();
    }
    const owner = ownerOf(row);
    if (owner) return { bucket: 'owned', process: withMarkedWorktree({ ...row, owner }) };

    for (const { pid, row: above } of ancestors) {
      const instanceId = liveMainPids.get(pid);
      // The program at work: its browsers, git, a question to an agent's tool.
      if (instanceId === selfInstanceId) return { bucket: 'foreign', foreignInstanceId: null, ...verdict };
      if (instanceId !== undefined) return { bucket: 'foreign', foreignInstanceId: instanceId, ...verdict };
      if (!above || isOfAnother(above)) break;
      const inherited = ownerOf(above);
      if (inherited) {
        const worktreePath = above.worktreePath ?? row.worktreePath;
        return { bucket: 'owned', process: withMarkedWorktree({ ...row, owner: inherited, worktreePath }) };
      }
    }
    if (marker) return suspected();
    return looksLikeOurs(row) || ancestors.some(({ row: above }) => above && looksLikeOurs(above))
      ? suspected()
      : { bucket: 'foreign', foreignInstanceId: null, ...verdict };
  });
}

export function isOrphanProcess<Process extends { bucket: string }>(
  process: Process,
): process is Extract<Process, { bucket: 'orphan' }> {
  return process.bucket === 'orphan';
}

/** The only way to a list of processes that are ended without being named. */
export function selectSweepSet<Process extends { bucket: string }>(
  classified: readonly Process[],
): Extract<Process, { bucket: 'orphan' }>[] {
  return classified.filter(isOrphanProcess);
}

/** Whether a command line names the folder or something in it, and not only a longer name that begins alike. */
export function mentionsPath(command: string, folder: string): boolean {
  if (!folder) return false;
  for (let at = command.indexOf(folder); at >= 0; at = command.indexOf(folder, at + 1)) {
    const next = command[at + folder.length];
    if (next === undefined || /[/\\\s"'=:]/.test(next)) return true;
  }
  return false;
}

interface Ancestor {
  pid: number;
  /** Absent for one that has ended. */
  row: MarkedRow | undefined;
}

/** Nearest first. */
function ancestorsOf(row: MarkedRow, byPid: ReadonlyMap<number, MarkedRow>): Ancestor[] {
  const ancestors: Ancestor[] = [];
  const seen = new Set([row.pid]);
  for (let next: MarkedRow | undefined = row; next && ancestors.length < MAX_ANCESTRY_DEPTH; ) {
    const pid: number = next.ppid;
    if (pid <= 1 || seen.has(pid)) break;
    seen.add(pid);
    next = byPid.get(pid);
    ancestors.push({ pid, row: next });
  }
  return ancestors;
}

/**
 * The main processes of all living instances, with the shells and package runners that started them, and whose they
 * are. A program that was started in another instance's terminal keeps that marker for life, so none may count here.
 */
function findPrograms(
  byPid: ReadonlyMap<number, MarkedRow>,
  { liveMainPids, selfInstanceId }: LiveInstanceSet,
): Map<number, string | null> {
  const programs = new Map<number, string | null>();
  for (const [pid, instanceId] of liveMainPids) {
    const main = byPid.get(pid);
    if (!main) continue;
    const isSelf = instanceId === selfInstanceId;
    programs.set(pid, isSelf ? null : instanceId);
    for (const { pid: above, row } of ancestorsOf(main, byPid)) {
      if (!row || row.owner || liveMainPids.has(above)) break;
      // Without a marker it may as well be the desktop.
      if (!programs.has(above)) programs.set(above, isSelf || !row.marker ? null : instanceId);
    }
  }
  return programs;
}

function withMarkedWorktree(row: MarkedRow): MarkedRow {
  return row.worktreePath || !row.marker?.worktree ? row : { ...row, worktreePath: row.marker.worktree };
}

function isSystem({ command }: MarkedRow): boolean {
  return basename(firstCommandToken(command)) === 'systemd';
}

/** Asks once for each row: many share their ancestors. */
function remember<Row extends object>(question: (row: Row) => boolean): (row: Row) => boolean {
  const answers = new WeakMap<Row, boolean>();
  return (row) => {
    const known = answers.get(row) ?? question(row);
    answers.set(row, known);
    return known;
  };
}
