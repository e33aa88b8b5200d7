/** What runs on this machine for a project: processes, worktrees and ports. Plain data for the page. */

export type ProcessOwner =
  | { kind: 'cli'; panelId: string; sessionId: string }
  | { kind: 'run-shell'; runId: string; terminalId: string }
  | { kind: 'host-terminal'; hostId: string; terminalId: string };

interface ProcessDescription {
  processType: string;
  command: string;
  worktreePath: string | null;
}

interface OwnProcess extends ProcessDescription {
  pid: number;
  ppid: number;
  pcpu: number;
  pmem: number;
  etimeSeconds: number;
  owner: ProcessOwner | null;
}

export type SystemProcessEntry =
  | ({ bucket: 'owned' | 'suspected' } & OwnProcess)
  /** Left behind by an instance that is gone. Only these may be swept. */
  | ({ bucket: 'orphan'; sweepEligible: true; instanceId: string } & OwnProcess)
  /** Another instance's. Carries no number with which the page could act on it. */
  | ({
      bucket: 'foreign';
      readOnly: true;
      pidLabel: string;
      display: Record<string, string>;
      foreignInstanceId: string | null;
    } & ProcessDescription);

export type DiskUsage =
  | { status: 'queued' }
  | { status: 'measuring' }
  | { status: 'measured'; bytes: number }
  | { status: 'unsupported'; reason: string };

export interface WorktreeRegistryEntry {
  path: string;
  branch: string | null;
  /** Whose worktree it is. */
  tag: string;
  sessionId: string | null;
  runId: string | null;
}

export interface WatchedPort {
  port: number;
  label: string;
}

export interface TcpPortEntry extends WatchedPort {
  isOpen: boolean;
}

export type DiskSizingCapability = { supported: true } | { supported: false; reason: string };

export interface SystemSnapshot {
  /** "starting" until the services behind it stand. */
  status: 'starting' | 'ready';
  /** Milliseconds since the epoch. */
  generatedAt: number;
  capabilities: { diskSizing: DiskSizingCapability };
  processes: SystemProcessEntry[];
  worktrees: (WorktreeRegistryEntry & { usage: DiskUsage })[];
  ports: {
    tcp: TcpPortEntry[];
    orchSocket: { connectionCount: number; runBindings: Record<string, number> };
  };
}
