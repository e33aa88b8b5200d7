/*
 * Builds the system snapshot's list of processes and hands worktree questions on to the worktree
 * monitor. A load takes one process listing, reads instance records, environment markers and
 * sibling pids for it, works out which instances are alive, marks each row and classifies it.
 * Foreign processes without an instance are then dropped, and the rest are turned into entries for
 * display. The steps build on each other: markers and ages come from the same rows that are
 * classified.
 */
import { join } from 'node:path';
import type { SystemProcessEntry, WatchedPort } from '../../../../shared/types/systemSnapshot';
import type { SystemSnapshotProvider } from '../../orchestrator/system';
import { locateHalvoranDirectory } from '../../utils/halvoranDirectory';
import { createSpawnMarkerReader, type ReadMarkers } from '../../utils/processes/spawnMarkerReader';
import { isAlive } from '../../utils/processTree';
import { getInstanceId } from '../../utils/spawnMarker';
import type { WorktreeMonitorProvider } from '../worktreeMonitorProvider';
import { buildLiveInstanceSet, type ClassifiedProcess, classify } from './classify';
import { type InstanceRecord, scanInstanceRecords } from './instanceRecords';
import type { ProcessSnapshotService } from './processSnapshotService';
import type { SiblingInstances } from './siblingInstances';

/**
 * The optional readers have defaults that look at the real system, apart from
 * `readSiblingMainPids`, without which no sibling pids are passed on. Whatever the factory does
 * not take out by name, such as `orchSocket` or `probePort`, goes into the provider as it is.
 */
export interface SystemSnapshotProviderDeps extends Pick<SystemSnapshotProvider, 'orchSocket' | 'probePort'> {
  processSnapshot: Pick<ProcessSnapshotService, 'snapshot' | 'mark'>;
  worktrees: Pick<WorktreeMonitorProvider, 'loadRegistry' | 'getDiskUsage'>;
  watchedPorts?: () => WatchedPort[];
  platform?: NodeJS.Platform;
  readInstanceRecords?: () => Promise<InstanceRecord[]>;
  isPidAlive?: (pid: number) => boolean;
  getSelfInstanceId?: () => string;
  selfPid?: number;
  readMarkers?: ReadMarkers;
  readSiblingMainPids?: SiblingInstances['liveMainPids'];
}

/** What the snapshot of the system is made of. Everything is read when somebody asks, and nothing is kept. */
export function createSystemSnapshotProvider({
  processSnapshot,
  worktrees,
  readInstanceRecords = async () =>
    (await scanInstanceRecords(join(locateHalvoranDirectory(), 'instances'))).records,
  isPidAlive = isAlive,
  getSelfInstanceId = getInstanceId,
  selfPid = process.pid,
  readMarkers = createSpawnMarkerReader(),
  readSiblingMainPids,
  ...passedOn
}: SystemSnapshotProviderDeps): SystemSnapshotProvider {
  return {
    ...passedOn,
    loadWorktrees: (projectId) => worktrees.loadRegistry(projectId),
    getDiskUsage: (path) => worktrees.getDiskUsage(path),
    async loadProcesses(knownWorktreePaths) {
      const rows = await processSnapshot.snapshot();
      // Rows of unknown age are left out, so looking up their pid gives undefined and not a
      // misleading zero.
      const ages = new Map(rows.flatMap(({ pid, etimeSeconds: age }) => (age === null ? [] : [[pid, age]])));
      // These three do not depend on each other and run side by side. If one of them rejects, the
      // whole load rejects.
      const [records, markers, siblingMainPids] = await Promise.all([
        readInstanceRecords(),
        readMarkers(rows),
        readSiblingMainPids?.(() => ages),
      ]);
      const selfId = getSelfInstanceId();
      const live = buildLiveInstanceSet(selfId, selfPid, records, isPidAlive, siblingMainPids);
      // A process whose markers were not found is marked with null, so it still gets classified.
      const marked = rows.map((row) =>
        processSnapshot.mark(row, markers.get(row.pid) ?? null, selfId, selfPid),
      );
      // The filter comes before the mapping because it reads the classified form, in which a
      // foreign process may have a null instance.
      return classify(marked, live, { knownWorktreePaths })
        .filter((one) => !isUnrelatedHostProcess(one))
        .map(toSystemProcessEntry);
    },
  };
}

/**
 * Foreign with a null instance id means that no instance could be named for it. A foreign process
 * with an id, say 'sibling', stays in the list.
 */
export function isUnrelatedHostProcess(classified: ClassifiedProcess): boolean {
  return classified.bucket === 'foreign' && classified.foreignInstanceId === null;
}

/**
 * The first three buckets keep the pid and raw numbers. A foreign entry gets a label in place of
 * its pid and ready-made texts in place of its numbers, so a reader must check the bucket, or
 * `'pid' in entry`, before using a pid.
 */
export function toSystemProcessEntry(classified: ClassifiedProcess): SystemProcessEntry {
  const { processType, command, worktreePath, pid, ppid, pcpu, pmem, etimeSeconds, owner } =
    classified.process;
  const description = { processType, command, worktreePath };
  const own = { ...description, pid, ppid, pcpu, pmem, etimeSeconds, owner };
  switch (classified.bucket) {
    case 'owned':
      return { bucket: 'owned', ...own };
    case 'suspected':
      return { bucket: 'suspected', isStray: classified.isStray, ...own };
    case 'orphan':
      return { bucket: 'orphan', sweepEligible: true, instanceId: classified.instanceId, ...own };
    case 'foreign':
      return {
        bucket: 'foreign',
        readOnly: true,
        ...description,
        pidLabel: 'Another Halvoran',
        display: {
          cpu: formatPercentDisplay(pcpu),
          memory: formatPercentDisplay(pmem),
          elapsed: formatElapsedDisplay(etimeSeconds),
        },
        foreignInstanceId: classified.foreignInstanceId,
      };
  }
}

/**
 * One decimal is always shown: 12 becomes "12.0%". Null stays null, so an unknown value cannot be
 * mistaken for 0.0%.
 */
export function formatPercentDisplay(percent: number | null): string | null {
  return percent === null ? null : `${percent.toFixed(1)}%`;
}

/** "45s", "12m", "3h 4m" or "5d". */
export function formatElapsedDisplay(seconds: number | null): string | null {
  // Each step rounds down, so 119 seconds are "1m". For 11,040 seconds there are 184 minutes,
  // which is 3 hours and 4 minutes: "3h 4m". From 24 hours on the remaining hours are dropped, and
  // 47 hours read "1d".
  if (seconds === null) return null;
  if (seconds < 60) return `${seconds}s`;
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return `${minutes}m`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `${hours}h ${minutes % 60}m` : `${Math.floor(hours / 24)}d`;
}
