import { sep } from 'node:path';
import type { Environment } from './spawnMarker';

/** Names the private build folder of one task's agents. */
export const LANE_SCRATCH_DIR_ENV = 'HALVORAN_LANE_SCRATCH_DIR';

/** Where compilers keep modules; a lane points them into its own folder. */
export const MODULE_CACHE_ENV_KEYS = ['CLANG_MODULE_CACHE_PATH', 'SWIFTPM_MODULECACHE_OVERRIDE'] as const;

/**
 * Takes back what an agent's lane set up for its own builds. A program started from there would otherwise build
 * everything of its own in the folder of a foreign task. The user's own cache settings stay.
 */
export function stripInheritedLaneEnv(env: Environment): void {
  const scratchDir = env[LANE_SCRATCH_DIR_ENV];
  delete env[LANE_SCRATCH_DIR_ENV];
  if (!scratchDir) return;
  const inside = scratchDir.endsWith(sep) ? scratchDir : scratchDir + sep;
  for (const key of MODULE_CACHE_ENV_KEYS) {
    const path = env[key];
    if (path === scratchDir || path?.startsWith(inside)) delete env[key];
  }
}
