/** The machines that work can run on: this computer, and those the user reaches over SSH. */

export const LOCAL_HOST_ID = 'local';

export const HOST_KINDS = ['local', 'ssh'] as const;
export type HostKind = (typeof HOST_KINDS)[number];

/** "full" runs agents through their interfaces for programs, "cli" only their command-line tools. */
export const CAPABILITY_TIERS = ['full', 'cli'] as const;
export type CapabilityTier = (typeof CAPABILITY_TIERS)[number];

export const LIFECYCLE_STATES = ['online', 'unreachable'] as const;
export type LifecycleState = (typeof LIFECYCLE_STATES)[number];

/** In the order in which a preflight answers them. */
export const PREFLIGHT_CHECK_IDS = [
  'ssh-reachable',
  'arch',
  'os-version',
  'git',
  'node22',
  'claude-auth',
  'sleep-settings',
  'repo-root-tcc',
  'disk-free',
  'sdk-binary-hash',
] as const;
export type PreflightCheckId = (typeof PREFLIGHT_CHECK_IDS)[number];

export const HOST_LABEL_MAX_LENGTH = 48;

/** Names of ssh's own configuration, host names and addresses. Nothing that ssh or a shell could read otherwise. */
export const SSH_TARGET_RE = /^(?!-)[\w.+:@[\]-]{1,253}$/;
export const SSH_TARGET_REFUSAL = 'That is no name or address that ssh could connect to.';

/** By which callers tell the refusals apart; a class would tie them to whoever throws. */
export const HOSTS_ERROR_NAMES = {
  notFound: 'HostNotFoundError',
  labelTaken: 'HostLabelTakenError',
  invalidTarget: 'InvalidSshTargetError',
  capAboveDetected: 'TierCapAboveDetectedError',
  localImmutable: 'LocalHostImmutableError',
  hasActiveWork: 'HostHasActiveWorkError',
  killed: 'RemoteHostsDisabledError',
  terminalUnavailable: 'HostTerminalUnavailableError',
  invalidLabel: 'InvalidHostLabelError',
  disabled: 'HostsDisabledError',
} as const;
export type HostsErrorKey = keyof typeof HOSTS_ERROR_NAMES;

/** What one check of a machine found. */
export interface PreflightCheck {
  id: PreflightCheckId;
  label: string;
  /** "skipped" where there was nothing to judge. */
  status: 'pass' | 'warn' | 'fail' | 'skipped';
  /** What was seen, or what is wrong. */
  detail: string;
  /** What mends it, usually a command to run on that machine. */
  fix?: string;
  /** The tier that a machine without this cannot have. */
  tierImpact: 'none' | 'blocks-cli' | 'blocks-full';
  durationMs: number;
}

/** Which agents could work there, and how. */
export interface PreflightRuntimes {
  claudeSdk: boolean;
  codexSdk: boolean;
  claudeCli: boolean;
  codexCli: boolean;
}

export interface PreflightResult {
  hostId: string;
  mode: string;
  startedAt: string;
  finishedAt: string;
  results: PreflightCheck[];
  reachable: boolean;
  /** False when the connection was lost on the way. Such a result says nothing about the machine. */
  probeComplete: boolean;
  detectedTier: CapabilityTier | null;
  runtimes: PreflightRuntimes;
  arch: string | null;
  osVersion: string | null;
  toolchainHash: string | null;
  /** Of the application that checked. */
  appVersion: string;
}

export interface HostLastAttempt {
  at: string;
  reachable: boolean;
  /** One line for the person. */
  summary: string;
}

/** A machine as the page shows it. */
export interface HostView {
  id: string;
  label: string;
  kind: HostKind;
  sshTarget: string | null;
  remoteRoot: string | null;
  arch: string | null;
  osVersion: string | null;
  detectedTier: CapabilityTier | null;
  userCapTier: CapabilityTier | null;
  effectiveTier: CapabilityTier | null;
  tierSource: 'fixed' | 'detected';
  /** Null until it was first checked. */
  lifecycleState: LifecycleState | null;
  lastSeenAt: string | null;
  /** The last check that came to its end. */
  preflight: PreflightResult | null;
  preflightAt: string | null;
  /** Since the application started. */
  lastAttempt: HostLastAttempt | null;
  preflightRunning: boolean;
  runningSessions: number;
  runningRuns: number;
  archivedAt: string | null;
  createdAt: string;
}

export interface HostsStatus {
  /** Whether this build has the feature. */
  available: boolean;
  enabled: boolean;
  /** Other machines are shut off by the environment; this computer is not. */
  killed: boolean;
  scheduleKilled: boolean;
  running: boolean;
}

export interface HostsChangedEvent {
  kind: 'hosts';
  /** Absent when it concerns no single machine. */
  hostId?: string;
}

/** `check` is null and `done` true once the whole check has ended. */
export interface PreflightProgressEvent {
  hostId: string;
  check: PreflightCheck | null;
  done: boolean;
}

export interface HostTerminalExitEvent {
  terminalId: string;
  exitCode: number | null;
}
