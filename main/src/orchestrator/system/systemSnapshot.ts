/*
 * Gathers worktrees, processes, ports and memory into one snapshot of the machine, through a
 * provider that supplies the parts. Worktrees are loaded first, because their paths are needed to
 * load the processes; processes and ports are then read side by side. Disk usage is asked for
 * last, and nested worktrees are subtracted from the checkouts around them.
 */
import { totalmem } from 'node:os';
import { isAbsolute, relative } from 'node:path';
import type {
  DiskSizingCapability,
  DiskUsage,
  SystemProcessEntry,
  SystemSnapshot,
  TcpPortEntry,
  WatchedPort,
  WorktreeRegistryEntry,
} from '../../../../shared/types/systemSnapshot';
import { probePort } from './probePort';

export const DISK_SIZING_UNSUPPORTED_REASON =
  'Worktree disk sizing is not supported on Windows yet (it relies on `du`).';

export interface SystemSnapshotProvider {
  /** Empty for a project that does not exist. */
  loadWorktrees(projectId: number): Promise<WorktreeRegistryEntry[]>;
  /** Answers at once; asking may queue a measurement. */
  getDiskUsage(path: string): DiskUsage;
  loadProcesses(knownWorktreePaths: ReadonlySet<string>): Promise<SystemProcessEntry[]>;
  orchSocket: { getConnectionCount(): number; getRunBindingCounts(): Record<string, number> };
  /**
   * This and the two below are optional: without them no port is probed, `probePort.ts` does the
   * probing, and the platform is that of this process.
   */
  watchedPorts?: () => WatchedPort[];
  probePort?: (port: number, label: string) => Promise<TcpPortEntry>;
  platform?: NodeJS.Platform;
}

export async function buildSystemSnapshot(
  provider: SystemSnapshotProvider,
  projectId: number,
): Promise<SystemSnapshot> {
  const diskSizing = diskSizingOn(provider.platform ?? process.platform);
  const probe = provider.probePort ?? probePort;
  const registry = await provider.loadWorktrees(projectId);
  const generatedAt = Date.now(); // the ages of processes count from here
  // A failure to load the processes fails the whole snapshot, while the default probe turns a
  // closed port into an entry.
  const [processes, tcp] = await Promise.all([
    provider.loadProcesses(new Set(registry.map(({ path }) => path))),
    Promise.all((provider.watchedPorts?.() ?? []).map(({ port, label }) => probe(port, label))),
  ]);
  // Where sizing is unsupported the provider is never asked, so no measurement gets queued.
  const usageOf = (path: string): DiskUsage =>
    diskSizing.supported ? provider.getDiskUsage(path) : { status: 'unsupported', reason: diskSizing.reason };

  return {
    status: 'ready',
    generatedAt,
    capabilities: { diskSizing },
    memoryBytes: totalmem(),
    processes,
    worktrees: excludeNestedWorktreeUsage(
      registry.map((entry) => ({ ...entry, usage: usageOf(entry.path) })),
    ),
    ports: {
      tcp,
      orchSocket: {
        connectionCount: provider.orchSocket.getConnectionCount(),
        runBindings: provider.orchSocket.getRunBindingCounts(),
      },
    },
  };
}

/**
 * Stands in until a first real snapshot exists. It has no provider to ask, so it goes by the
 * platform of this process.
 */
export function startingSnapshot(): SystemSnapshot {
  return {
    status: 'starting',
    generatedAt: Date.now(),
    capabilities: { diskSizing: diskSizingOn(process.platform) },
    memoryBytes: totalmem(),
    processes: [],
    worktrees: [],
    ports: { tcp: [], orchSocket: { connectionCount: 0, runBindings: {} } },
  };
}

/**
 * A checkout is measured with every worktree inside it. Takes those out again, so that no byte counts twice; a
 * checkout is still being measured as long as one of them is.
 */
export function excludeNestedWorktreeUsage<Entry extends { path: string; usage: DiskUsage }>(
  entries: Entry[],
): Entry[] {
  return entries.map((entry) => {
    if (entry.usage.status !== 'measured') return entry;
    const inside = entries.filter((other) => contains(entry.path, other.path));
    // Only the outermost are subtracted. With 1000 bytes in /p, 300 in /p/a and 100 in /p/a/b, the
    // 300 include the 100, so /p keeps 700.
    const outermost = inside.filter(({ path }) => !inside.some((other) => contains(other.path, path)));
    let { bytes } = entry.usage;
    for (const { usage } of outermost) {
      if (usage.status !== 'measured') return { ...entry, usage: { status: 'measuring' } };
      // These are the sizes as measured, not as reduced: `map` leaves `entries` untouched, so the
      // order of the entries does not matter.
      bytes -= usage.bytes;
    }
    // Sizes measured at different times can exceed the whole, hence the floor of 0.
    return { ...entry, usage: { status: 'measured', bytes: Math.max(0, bytes) } };
  });
}

function diskSizingOn(platform: NodeJS.Platform): DiskSizingCapability {
  return platform === 'win32'
    ? { supported: false, reason: DISK_SIZING_UNSUPPORTED_REASON }
    : { supported: true };
}

/**
 * A folder does not contain itself. Comparing the whole first segment puts /p2 outside /p, yet
 * keeps a folder named "..x" inside. On Windows, a path on another drive comes back absolute.
 */
function contains(folder: string, path: string): boolean {
  const inside = relative(folder, path);
  return inside !== '' && inside.split(/[/\\]/)[0] !== '..' && !isAbsolute(inside);
}
