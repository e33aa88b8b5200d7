import { readdirSync, rmSync } from 'node:fs';
import { basename } from 'node:path';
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
  const path = recordOf(instanceId);
  const record = { instanceId, pid: process.pid, startedAt: new Date().toISOString() };
  replaceFileSync(path, JSON.stringify(record));
  return () => rmSync(path, { force: true });
}

/** How we start the agents that we speak to over their streams. */
const OUR_AGENTS = /--output-format stream-json|--mode (rpc-ui|json)\b|\bapp-server -c features\./;
const GRACE_MS = 500;

/**
 * Ends the agents that a crash has left in the middle of a turn, before others take up their conversations and
 * worktrees.
 */
export async function endLeftAgents(): Promise<void> {
  const crashed = crashedInstances();
  if (crashed.length === 0) return;
  const agents = (await listProcessTable()).filter(({ command }) => OUR_AGENTS.test(command));
  const markers = await createSpawnMarkerReader()(agents);
  const left = [...markers].filter(
    ([, { instanceId, spawnKey }]) => crashed.includes(instanceId) && spawnKey !== STARTED_BY_PERSON,
  );
  await endProcesses(
    left.map(([pid]) => pid),
    GRACE_MS,
  );
}

/** Drops the records of crashed runs of which nothing is left. */
export async function forgetCrashes(): Promise<void> {
  const crashed = crashedInstances();
  if (crashed.length === 0) return;
  const markers = await createSpawnMarkerReader()(await listProcessTable());
  const remaining = new Set([...markers.values()].map(({ instanceId }) => instanceId));
  for (const id of crashed) if (!remaining.has(id)) rmSync(recordOf(id), { force: true });
}

/** Only one process at a time holds the data directory, so every record but our own is of a run that has ended. */
function crashedInstances(): string[] {
  const records = readdirSync(getHalvoranSubdirectory('instances'));
  return records.map((name) => basename(name, '.json')).filter((id) => id !== getInstanceId());
}

const recordOf = (instanceId: string) => getHalvoranSubdirectory('instances', `${instanceId}.json`);
