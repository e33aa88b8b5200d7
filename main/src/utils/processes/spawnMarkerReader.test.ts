/*
 * Checks that markers are parsed from NUL-ended entries and, for macOS, from the difference
 * between two `ps` listings. `runPs` is a stub and the platform is passed in, so the test needs
 * neither a Mac nor live processes.
 */
import { expect, test } from 'vitest';
import { createSpawnMarkerReader, parseMarkerFromEnviron } from './spawnMarkerReader';

test.each([
  [['A=1', 'HALVORAN_INSTANCE=i2', 'HALVORAN_WORKTREE=/a b/c'], { instanceId: 'i2', worktree: '/a b/c' }],
  [
    ['HALVORAN_INSTANCE=i2', 'HALVORAN_WORKTREE=', 'HALVORAN_SPAWN_KEY=run:1'],
    { instanceId: 'i2', worktree: null, spawnKey: 'run:1' },
  ],
  [['LINE=env HALVORAN_INSTANCE=i2 node', 'HALVORAN_INSTANCE='], null],
])('the environment %j', (entries, marker) => {
  expect(parseMarkerFromEnviron(entries.map((entry) => `${entry}\0`).join(''))).toEqual(marker);
});

test('on macOS the environment stands behind the command line, in which no marker counts', async () => {
  const commands = ['  11 node a.js HALVORAN_INSTANCE=fake', '  12 sh -c echo', 'two lines', '  13 old'];
  // Pid 11 has the name only among its arguments, 12 gains a real marker after a two-line command,
  // and 13 changed its command between the listings, so its text no longer starts with the plain
  // one.
  const withEnv = [
    `${commands[0]} PATH=/bin`,
    commands[1],
    `${commands[2]} HALVORAN_INSTANCE=i2 HALVORAN_WORKTREE=/a b/c TERM=x=y`,
    '  13 new HALVORAN_INSTANCE=i2',
  ];
  const runPs = async (_pids: readonly number[], isWithEnv: boolean) =>
    (isWithEnv ? withEnv : commands).join('\n');
  const readMarkers = createSpawnMarkerReader({ platform: 'darwin', runPs });
  expect([...(await readMarkers([{ pid: 11 }, { pid: 12 }, { pid: 13 }]))]).toEqual([
    [12, { instanceId: 'i2', worktree: '/a b/c' }],
  ]);
});
