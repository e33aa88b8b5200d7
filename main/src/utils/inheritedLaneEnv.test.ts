/*
 * Checks which variables are removed from an inherited environment, and that the rest stay.
 */
import { expect, test } from 'vitest';
import { stripInheritedLaneEnv } from './inheritedLaneEnv';

const slot = '/data/lanes/1';

// "/data/lanes/1-other/cache" begins with the slot but not with "/data/lanes/1/", so it stays. An
// empty slot must end the work early: with a separator added it would be "/", which "/cache"
// begins with.
test.each([
  [
    'what points into the lane goes',
    {
      HALVORAN_LANE_SCRATCH_DIR: slot,
      CLANG_MODULE_CACHE_PATH: `${slot}/cache`,
      SWIFTPM_MODULECACHE_OVERRIDE: slot,
    },
    {},
  ],
  [
    "the user's own caches stay",
    { HALVORAN_LANE_SCRATCH_DIR: slot, CLANG_MODULE_CACHE_PATH: `${slot}-other/cache` },
    { CLANG_MODULE_CACHE_PATH: `${slot}-other/cache` },
  ],
  [
    'an empty lane touches nothing else',
    { HALVORAN_LANE_SCRATCH_DIR: '', CLANG_MODULE_CACHE_PATH: '/cache' },
    { CLANG_MODULE_CACHE_PATH: '/cache' },
  ],
  [
    'without a lane nothing changes',
    { CLANG_MODULE_CACHE_PATH: '/cache' },
    { CLANG_MODULE_CACHE_PATH: '/cache' },
  ],
])('%s', (_, inherited, left) => {
  const env = { PATH: '/bin', ...inherited };
  stripInheritedLaneEnv(env);
  expect(env).toEqual({ PATH: '/bin', ...left });
});
