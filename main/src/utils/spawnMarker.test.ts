/*
 * Checks on plain objects which variables are removed from the program's own environment and which
 * a child receives.
 */
import { expect, test } from 'vitest';
import { getInstanceId, stampSpawnMarker, stripInheritedRunEnv } from './spawnMarker';

test('what a hosting instance handed down is gone, what the user set stays', () => {
  const env = {
    HALVORAN_RUN_ID: 'r',
    HALVORAN_SESSION_ID: 's',
    HALVORAN_ORCH_SOCKET: '/sock',
    HALVORAN_ORCH_TOKEN: 'key',
    HALVORAN_RUN_ARTIFACTS_DIR: '/a',
    HALVORAN_SUBSTRATE: 'sdk',
    HALVORAN_EXECUTION_MODEL: 'programmatic',
    HALVORAN_INSTANCE: 'host',
    HALVORAN_DIR: '/data',
    HALVORAN_DISABLE_WARM_SDK: '1',
  };
  stripInheritedRunEnv(env);
  // Removal goes by listed names, not by the prefix, so these two survive.
  expect(env).toEqual({ HALVORAN_DIR: '/data', HALVORAN_DISABLE_WARM_SDK: '1' });
});

test('a child carries this instance and its own worktree, never an inherited one', () => {
  const inherited = { PATH: '/bin', HALVORAN_INSTANCE: 'host', HALVORAN_WORKTREE: '/theirs' };
  // A copy, since comparing the object with itself would hide a change.
  const before = { ...inherited };
  expect(stampSpawnMarker(inherited, '/ours')).toEqual({
    PATH: '/bin',
    HALVORAN_INSTANCE: getInstanceId(),
    HALVORAN_WORKTREE: '/ours',
  });
  // Without a worktree the inherited one is deleted, not passed on.
  expect(stampSpawnMarker(inherited)).toEqual({ PATH: '/bin', HALVORAN_INSTANCE: getInstanceId() });
  expect(inherited).toEqual(before);
});
