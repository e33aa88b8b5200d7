import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { getHalvoranSubdirectory } from './halvoranDirectory';
import { createSpawnMarkerReader } from './processes/spawnMarkerReader';
import { listProcessTable } from './processListing';
import { endProcesses } from './processTree';
import { replaceFileSync } from './replaceFile';
import { getInstanceId, STARTED_BY_PERSON } from './spawnMarker';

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

/** How we start the agents that we speak to over their streams. */
const OUR_AGENTS = /--output-format stream-json|--mode (rpc-ui|json)\b|\bapp-server -c features\./;
const GRACE_MS = 500;

/**
 * Ends the agents that a crash has left in the middle of a turn: they would go on with conversations that others have
 * taken up. Then drops the records of crashed runs of which nothing is left. Only one process at a time holds the data
 * directory, so every other record is of a run that has ended.
 */
export async function settleCrashes(): Promise<void> {
  const folder = getHalvoranSubdirectory('instances');
  const crashed = readdirSync(folder).filter((name) => name !== `${getInstanceId()}.json`);
  if (crashed.length === 0) return;
  const processes = await listProcessTable();
  const markers = await createSpawnMarkerReader()(processes);
  const recordOf = (pid: number) => `${markers.get(pid)?.instanceId}.json`;
  const isPersonsOwn = (pid: number) => markers.get(pid)?.spawnKey === STARTED_BY_PERSON;
  const agents = processes.filter(
    ({ pid, command }) => crashed.includes(recordOf(pid)) && !isPersonsOwn(pid) && OUR_AGENTS.test(command),
  );
  await endProcesses(
    agents.map(({ pid }) => pid),
    GRACE_MS,
  );
  const remaining = new Set(processes.flatMap((one) => (agents.includes(one) ? [] : recordOf(one.pid))));
  for (const name of crashed) if (!remaining.has(name)) rmSync(join(folder, name), { force: true });
}
