import { collectProcessTree, type PsGroupRow } from './processes/processTable';
import { createSpawnMarkerReader, type SpawnMarker } from './processes/spawnMarkerReader';
import { listProcessGroups } from './processListing';
import { endProcesses } from './processTree';
import { getInstanceId } from './spawnMarker';

const GRACE_MS = 500;

/** Whose strays are meant; everybody's when nothing is given. */
export type StrayOwner = Partial<Pick<SpawnMarker, 'spawnKey' | 'worktree'>>;

/**
 * Ends what runs on in the background after whoever started it has ended. A server that an agent starts with "&"
 * outlives the agent's shell, and from then on no tree leads to it, only the marker in its environment.
 *
 * Does nothing on Windows, where a tree is ended by its root. Never rejects.
 */
export function endStrays({ spawnKey, worktree }: StrayOwner = {}): Promise<void> {
  return endMarked(
    ({ strays }) => strays,
    (marker) =>
      marker.instanceId === getInstanceId() &&
      (spawnKey === undefined || marker.spawnKey === spawnKey) &&
      (worktree === undefined || marker.worktree === worktree),
  );
}

/** The last step of a quit. Takes what still descends from us along, such as an agent that ignores being asked. */
export function endOwnProcesses(): Promise<void> {
  return endMarked(
    ({ strays, family }) => [...strays, ...family],
    ({ instanceId }) => instanceId === getInstanceId(),
  );
}

async function endMarked(
  select: (groups: ProcessGroups) => PsGroupRow[],
  isMeant: (marker: SpawnMarker) => boolean,
): Promise<void> {
  if (process.platform === 'win32') return;
  const rows = select(groupProcesses(await listProcessGroups().catch(() => [])));
  const markers = await createSpawnMarkerReader()(rows);
  const meant = [...markers].flatMap(([pid, marker]) => (isMeant(marker) ? pid : []));
  if (meant.length > 0) await endProcesses(meant, GRACE_MS);
}

interface ProcessGroups {
  /** Whatever descends from us. */
  family: PsGroupRow[];
  /**
   * Whatever does not any more, except for daemons: the servers of build tools and the like begin a session of their
   * own in order to serve others, too.
   */
  strays: PsGroupRow[];
}

function groupProcesses(rows: readonly PsGroupRow[]): ProcessGroups {
  const living = new Set(rows.map(({ pid }) => pid));
  const descendants = collectProcessTree([process.pid], rows);
  // Sessions go by the number of whoever began them. macOS tells that only of groups.
  const beganBy = ({ session, pgid }: PsGroupRow) => Number(session) || pgid;
  const own = rows.find(({ pid }) => pid === process.pid);
  // Whoever began our own session is the user's terminal or desktop, and no daemon.
  const isDaemon = (row: PsGroupRow) => living.has(beganBy(row)) && !(own && beganBy(row) === beganBy(own));
  return {
    family: rows.filter(({ pid }) => descendants.has(pid) && pid !== process.pid),
    strays: rows.filter((row) => !descendants.has(row.pid) && !isDaemon(row)),
  };
}
