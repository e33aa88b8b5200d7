/*
 * Checks how nested worktrees are taken out of a checkout's disk usage, and how a whole snapshot
 * is put together from a provider. The first test works on made-up sizes alone; the second opens a
 * real port and uses the default probe.
 */
import type { AddressInfo } from 'node:net';
import { createServer } from 'node:net';
import { expect, test, vi } from 'vitest';
import type { DiskUsage, WorktreeRegistryEntry } from '../../../../shared/types/systemSnapshot';
import {
  buildSystemSnapshot,
  excludeNestedWorktreeUsage,
  type SystemSnapshotProvider,
} from './systemSnapshot';

const measured = (bytes: number): DiskUsage => ({ status: 'measured', bytes });
const measuring: DiskUsage = { status: 'measuring' };

// With b inside a, the 300 bytes of a already hold the 100 of b, so 700 remain and not 600. Sizes
// taken at different moments may add up to more than the whole, which ends at 0.
test.each<[string, Record<string, DiskUsage>, DiskUsage]>([
  ['one worktree inside', { '/p/w/a': measured(300) }, measured(700)],
  ['one inside another', { '/p/w/a': measured(300), '/p/w/a/b': measured(100) }, measured(700)],
  ['one that is still measured', { '/p/w/a': measured(300), '/p/w/c': measuring }, measuring],
  ['more inside than the whole', { '/p/w/a': measured(1300) }, measured(0)],
  ['a neighbour of a similar name', { '/p2': measured(300), '/p..x': measured(1) }, measured(1000)],
])('a checkout of 1000 bytes with %s', (_, others, usage) => {
  const entries = Object.entries({ '/p': measured(1000), ...others }).map(([path, usage]) => ({
    path,
    usage,
  }));
  // The checkout itself is the first entry, and the order is kept.
  expect(excludeNestedWorktreeUsage(entries)[0]).toEqual({ path: '/p', usage });
});

test('the snapshot probes every watched port and asks for no disk usage where there is none', async () => {
  // Port 0 lets the system pick a free one, read back below once the server listens.
  const server = createServer().listen(0, 'localhost');
  await new Promise((resolve) => server.once('listening', resolve));
  const { port } = server.address() as AddressInfo;
  const getDiskUsage = vi.fn(() => measured(1));
  const loadProcesses = vi.fn(async () => []);
  // Without a `probePort` of its own, the provider gets the real one. The platform is set to
  // Windows, whatever machine runs the test, to switch disk sizing off.
  const provider: SystemSnapshotProvider = {
    loadWorktrees: async () => [{ path: 'C:\\p' } as WorktreeRegistryEntry],
    getDiskUsage,
    loadProcesses,
    orchSocket: { getConnectionCount: () => 2, getRunBindingCounts: () => ({ run: 2 }) },
    watchedPorts: () => [
      { port, label: 'ours' },
      { port: 1, label: 'nobody' },
    ],
    platform: 'win32',
  };
  const snapshot = await buildSystemSnapshot(provider, 7);
  // Closed only now, since the port has to answer while the snapshot is built.
  server.close();
  expect(snapshot.ports).toEqual({
    tcp: [
      { port, label: 'ours', isOpen: true },
      { port: 1, label: 'nobody', isOpen: false },
    ],
    orchSocket: { connectionCount: 2, runBindings: { run: 2 } },
  });
  expect(snapshot.worktrees[0]?.usage.status).toBe('unsupported');
  expect(getDiskUsage).not.toHaveBeenCalled();
  expect(loadProcesses).toHaveBeenCalledWith(new Set(['C:\\p']));
});
