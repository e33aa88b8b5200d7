/**
 * The variables by which the processes this program starts can be told from others.
 *
 * The entry calls `stripInheritedRunEnv` before anything else is loaded, so this module imports only what reads
 * no such variable.
 */
import { randomUUID } from 'node:crypto';

export type Environment = Record<string, string | undefined>;

export const SPAWN_MARKER_INSTANCE_ENV = 'HALVORAN_INSTANCE';
export const SPAWN_MARKER_WORKTREE_ENV = 'HALVORAN_WORKTREE';
/** The agent for which the child works. */
export const SPAWN_MARKER_KEY_ENV = 'HALVORAN_SPAWN_KEY';
/** In its place for what a person starts in a terminal: an editor, or a session that shall outlive the program. */
export const STARTED_BY_PERSON = 'person';

/** What an agent's terminal of another instance hands down. Here it names foreign runs, or is a foreign key. */
export const INHERITED_RUN_ENV_KEYS = [
  'HALVORAN_RUN_ID',
  'HALVORAN_SESSION_ID',
  'HALVORAN_PANEL_ID',
  'HALVORAN_ORCH_SOCKET',
  'HALVORAN_ORCH_TOKEN',
  'HALVORAN_RUN_ARTIFACTS_DIR',
  'HALVORAN_SUBSTRATE',
  'HALVORAN_EXECUTION_MODEL',
  SPAWN_MARKER_INSTANCE_ENV,
  SPAWN_MARKER_KEY_ENV,
] as const;

const instanceId = randomUUID();

/** The id of this running program, new at every start. */
export function getInstanceId(): string {
  return instanceId;
}

export function stripInheritedRunEnv(env: Environment): void {
  for (const key of INHERITED_RUN_ENV_KEYS) delete env[key];
}

/**
 * The environment for a child that works in `worktree`. Stamp last: whatever is merged in afterwards could
 * replace the marker.
 */
export function stampSpawnMarker(
  env: Environment,
  worktree?: string,
  spawnKey?: string,
): Record<string, string> {
  const stamped: Record<string, string> = {};
  for (const [name, value] of Object.entries(env)) if (value !== undefined) stamped[name] = value;
  stamped[SPAWN_MARKER_INSTANCE_ENV] = instanceId;
  // An inherited value would file the child under somebody else's.
  delete stamped[SPAWN_MARKER_WORKTREE_ENV];
  delete stamped[SPAWN_MARKER_KEY_ENV];
  if (worktree) stamped[SPAWN_MARKER_WORKTREE_ENV] = worktree;
  if (spawnKey) stamped[SPAWN_MARKER_KEY_ENV] = spawnKey;
  return stamped;
}

/** For what belongs to the program itself: with a marker it would look like something an agent has left behind. */
export function withoutSpawnMarker(env: Environment): Environment {
  const { [SPAWN_MARKER_INSTANCE_ENV]: _instance, [SPAWN_MARKER_WORKTREE_ENV]: _worktree, ...rest } = env;
  return rest;
}
