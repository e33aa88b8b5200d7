/** Read at every call, so that a change counts at once. Only "1" switches something off. */
import type { Environment } from '../../utils/spawnMarker';

export const REMOTE_HOSTS_KILL_SWITCH_ENV = 'HALVORAN_DISABLE_REMOTE_HOSTS';
export const HOST_PREFLIGHT_SCHEDULE_KILL_SWITCH_ENV = 'HALVORAN_DISABLE_HOST_PREFLIGHT_SCHEDULE';

export function isRemoteHostsKilled(env: Environment = process.env): boolean {
  return env[REMOTE_HOSTS_KILL_SWITCH_ENV] === '1';
}

export function isHostPreflightScheduleKilled(env: Environment = process.env): boolean {
  return env[HOST_PREFLIGHT_SCHEDULE_KILL_SWITCH_ENV] === '1';
}
