import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { getHalvoranSubdirectory } from './halvoranDirectory';
import { getInstanceId } from './spawnMarker';

/**
 * Tells other instances that this one runs, so that they leave its processes alone. Call it once the data
 * directory is ours, and the returned function on a clean exit; after a crash the record stays, and its process
 * id tells.
 */
export function writeInstanceRecord(): () => void {
  const folder = getHalvoranSubdirectory('instances');
  const path = join(folder, `${getInstanceId()}.json`);
  const record = { instanceId: getInstanceId(), pid: process.pid, startedAt: new Date().toISOString() };
  mkdirSync(folder, { recursive: true });
  writeFileSync(`${path}.tmp`, JSON.stringify(record));
  renameSync(`${path}.tmp`, path); // readers never see half a record
  return () => rmSync(path, { force: true });
}
