/** Read at every call, so that a change counts at once. Only "1" switches something off. */
import type { Environment } from '../../utils/spawnMarker';

export const PERSISTENT_AGENTS_KILL_SWITCH_ENV = 'HALVORAN_DISABLE_PERSISTENT_AGENTS';
export const BRIDGE_KILL_SWITCH_ENV = 'HALVORAN_DISABLE_BRIDGE';

export function isPersistentAgentsKilled(env: Environment = process.env): boolean {
  return env[PERSISTENT_AGENTS_KILL_SWITCH_ENV] === '1';
}

export function isBridgeKilled(env: Environment = process.env): boolean {
  return env[BRIDGE_KILL_SWITCH_ENV] === '1';
}
