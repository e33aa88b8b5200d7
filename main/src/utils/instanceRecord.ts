import { rmSync } from 'node:fs';
import { getHalvoranSubdirectory } from './halvoranDirectory';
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
