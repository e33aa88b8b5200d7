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
export async function endStrays(owner: StrayOwner = {}): Promise<void> {
  if (process.platform === 'win32') return;
  const rows = await listProcessGroups().catch(() => []);
  const strays = selectStrays(rows);
  const markers = await createSpawnMarkerReader()(strays);
  const ours = strays.filter(({ pid }) => isMeant(markers.get(pid), owner)).map(({ pid }) => pid);
  if (ours.length > 0) await endProcesses(ours, GRACE_MS);
}

/**
 * Whatever does not descend from us any more, except for daemons: the servers of build tools and the like begin a session
 * of their own in order to serve others, too.
 */
function selectStrays(rows: readonly PsGroupRow[]): PsGroupRow[] {
  const living = new Set(rows.map(({ pid }) => pid));
  const family = collectProcessTree([process.pid], rows);
  // Sessions go by the number of whoever began them. macOS tells that only of groups.
  const beganBy = ({ session, pgid }: PsGroupRow) => Number(session) || pgid;
  return rows.filter((row) => !family.has(row.pid) && !living.has(beganBy(row)));
}

function isMeant(marker: SpawnMarker | undefined, { spawnKey, worktree }: StrayOwner): boolean {
  if (marker?.instanceId !== getInstanceId()) return false;
  return (
    (spawnKey === undefined || marker.spawnKey === spawnKey) &&
    (worktree === undefined || marker.worktree === worktree)
  );
}
