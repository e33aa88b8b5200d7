/** The registry in which OMP's fleet extension keeps its workers, as that extension publishes it. */

export const SUPPORTED_REGISTRY_VERSION = 1;

/** What a worker of the fleet runs on unless somebody says otherwise. */
export const DEFAULT_OMP_MODEL = 'zai/glm-5.2:high';

export const REPO_ACCESS_LEVELS = ['none', 'read', 'overlay_write', 'write'] as const;
export const FAILURE_REPORT_STATES = ['pending', 'claimed', 'acknowledged'] as const;

/** What a worker may touch. A section that is absent says nothing about it. */
export interface WorkerScope {
  repo?: {
    path: string;
    access: (typeof REPO_ACCESS_LEVELS)[number];
    include?: string[];
    exclude?: string[];
  };
  shell?: { allowed: boolean; commands?: string[] };
  network?: { allowed: boolean; domains?: string[] };
  secrets?: { allowed: boolean; names?: string[] };
}

export interface WorkerFailureReport {
  state: (typeof FAILURE_REPORT_STATES)[number];
  idempotencyKey: string;
  transitionStatus: 'failed' | 'dead';
  output: string;
  traceId?: string;
  claimedBy?: string;
  claimExpiresAt?: number;
  acknowledgedAt?: string;
}

/** Its task, output and paths never reach the page. */
export interface FleetWorker {
  id: string;
  paneId: string;
  workspaceId: string;
  /** How it runs: "subprocess" or "pane". */
  backend: string;
  model: string;
  task: string;
  label: string;
  status: string;
  /** ISO 8601, like the next two. */
  spawnedAt: string;
  lastSeenAt: string;
  leaseExpiresAt: string;
  lastOutput: string;
  repoPath?: string;
  allowedPaths?: string[];
  scope?: WorkerScope;
  failureReport?: WorkerFailureReport;
}

export interface RegistrySnapshot {
  version: number;
  savedAt: string;
  workers: FleetWorker[];
}

/** What stands in `errors` when there is no registry at all. */
export const NO_REGISTRY = 'root: no such file';

export type RegistryFailure =
  /** Each error begins with its place: "workers[0].scope: expected object". */
  | { ok: false; reason: 'malformed'; errors: string[] }
  | { ok: false; reason: 'unsupported-version'; version: number };

export type RegistryResult = { ok: true; snapshot: RegistrySnapshot } | RegistryFailure;

export interface FleetView {
  version: number;
  savedAt: string;
  totalWorkers: number;
  workers: Pick<FleetWorker, 'id' | 'label' | 'model' | 'status' | 'backend' | 'spawnedAt' | 'lastSeenAt'>[];
}

/** Looks at the fleet, and can do nothing to it. */
export interface OmpControlPlaneAdapter {
  readonly authority: 'read';
  readSnapshot(): Promise<RegistryResult>;
}
