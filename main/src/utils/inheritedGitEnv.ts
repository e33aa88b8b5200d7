import type { Environment } from './spawnMarker';

/** What git hands to its hooks, and to everything that is started from one. */
const REPOSITORY_ENV_KEYS = [
  'GIT_DIR',
  'GIT_WORK_TREE',
  'GIT_INDEX_FILE',
  'GIT_COMMON_DIR',
  'GIT_OBJECT_DIRECTORY',
  'GIT_ALTERNATE_OBJECT_DIRECTORIES',
  'GIT_NAMESPACE',
  'GIT_PREFIX',
] as const;

/** With these set, git works on the repository that they name, in whatever folder it is started. */
export function stripInheritedGitEnv(env: Environment): void {
  for (const key of REPOSITORY_ENV_KEYS) delete env[key];
}
