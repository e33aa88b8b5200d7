/** What runs on this machine for a project: processes, worktrees and ports. Plain data for the page. */

export type ProcessOwner =
  | { kind: 'cli'; panelId: string; sessionId: string }
  | { kind: 'run-shell'; runId: string; terminalId: string }
  | { kind: 'host-terminal'; hostId: string; terminalId: string };

export type ProcessType =
  'claude-cli' | 'codex-cli' | 'pi-cli' | 'omp-cli' | 'shell-pty' | 'codex-broker' | 'unknown';

interface ProcessDescription {
  processType: ProcessType;
  command: string;
  worktreePath: string | null;
}

interface OwnProcess extends ProcessDescription {
  pid: number;
  ppid: number;
  /** Percent of one processor, over the whole life of the process. Null, like the next two, when unknown. */
  pcpu: number | null;
  /** Percent of the machine's memory. */
  pmem: number | null;
  etimeSeconds: number | null;
  owner: ProcessOwner | null;
}

export type SystemProcessEntry =
  | ({ bucket: 'owned' } & OwnProcess)
  /** Looks like one of ours, but nobody here answers for it. */
  | ({
      bucket: 'suspected';
      /** An agent has started it and left it running, on purpose or not. May be ended by name, never swept. */
      isStray: boolean;
    } & OwnProcess)
  /** Left behind by an instance that is gone. Only these may be swept. */
  | ({ bucket: 'orphan'; sweepEligible: true; instanceId: string } & OwnProcess)
  /** Another instance's. Carries no number with which the page could act on it. */
  | ({
      bucket: 'foreign';
      readOnly: true;
      pidLabel: string;
      display: { cpu: string | null; memory: string | null; elapsed: string | null };
      foreignInstanceId: string | null;
    } & ProcessDescription);

export type DiskUsage =
  | { status: 'queued' }
  | { status: 'measuring' }
  | { status: 'measured'; bytes: number }
  | { status: 'unsupported'; reason: string };

/** Whose worktree it is. Only an orphaned one may be pruned without naming it. */
export type WorktreeTag =
  | 'project-checkout'
  | 'session-owned'
  | 'run-owned'
  /** Another project works in it. */
  | 'other-project'
  /** Another instance of the program keeps work in it. */
  | 'sibling-owned'
  /** Nobody here knows it, but not every other instance could be asked. */
  | 'unknown-owner'
  /** Made outside the program, by the user or a tool of theirs, who may be at work in it. */
  | 'made-elsewhere'
  | 'orphaned';

export interface WorktreeRegistryEntry {
  path: string;
  branch: string | null;
  tag: WorktreeTag;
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
  /** Of the whole machine. */
  memoryBytes: number;
  processes: SystemProcessEntry[];
  worktrees: (WorktreeRegistryEntry & { usage: DiskUsage })[];
  ports: {
    tcp: TcpPortEntry[];
    orchSocket: { connectionCount: number; runBindings: Record<string, number> };
  };
}
