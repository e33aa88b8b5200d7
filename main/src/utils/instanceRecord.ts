import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { getHalvoranSubdirectory } from './halvoranDirectory';
import { createSpawnMarkerReader } from './processes/spawnMarkerReader';
import { listPidPpidTable } from './processListing';
import { replaceFileSync } from './replaceFile';
import { getInstanceId } from './spawnMarker';

/**
 * Tells other instances that this one runs, so that they leave its processes alone. Call it once the data
 * directory is ours, and the returned function on a clean exit; after a crash the record stays, and its process
 * id tells.
 */
export function writeInstanceRecord(): () => void {
  const instanceId = getInstanceId();
  const path = getHalvoranSubdirectory('instances', `${instanceId}.json`);
  const record = { instanceId, pid: process.pid, startedAt: new Date().toISOString() };
  replaceFileSync(path, JSON.stringify(record));
  return () => rmSync(path, { force: true });
}

/**
 * Drops the records of crashed runs of which nothing is left. Only one process at a time holds the data directory, so
 * every other record is of a run that has ended.
 */
export async function forgetCrashes(): Promise<void> {
  const folder = getHalvoranSubdirectory('instances');
  const crashed = readdirSync(folder).filter((name) => name !== `${getInstanceId()}.json`);
  if (crashed.length === 0) return;
  const markers = await createSpawnMarkerReader()(await listPidPpidTable());
  const remaining = new Set([...markers.values()].map(({ instanceId }) => `${instanceId}.json`));
  for (const name of crashed) if (!remaining.has(name)) rmSync(join(folder, name), { force: true });
}
