import { readdirSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { getHalvoranSubdirectory } from './halvoranDirectory';
import { replaceFileSync } from './replaceFile';
import { getInstanceId } from './spawnMarker';
import { endStraysOf } from './strayProcesses';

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
 * Ends what crashed runs of this data directory have left running. Only one process at a time holds the directory, so
 * every other record is of a run that has ended.
 */
export async function endStraysOfCrashes(): Promise<void> {
  const folder = getHalvoranSubdirectory('instances');
  const records = readdirSync(folder).filter((name) => name !== `${getInstanceId()}.json`);
  if (records.length === 0) return;
  await endStraysOf(records.map((name) => basename(name, '.json')));
  for (const name of records) rmSync(join(folder, name), { force: true });
}
