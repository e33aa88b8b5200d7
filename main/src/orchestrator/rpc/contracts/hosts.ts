/*
 * Declares what procedures can ask of the user's machines and the terminals on them, and adds it
 * to the context. A terminal begins with `terminalOpen`, whose `terminalId` the other terminal
 * calls take.
 */
import type {
  CapabilityTier,
  HostsStatus,
  HostView,
  PreflightResult,
} from '../../../../../shared/types/hosts';

/** The user's machines. Refuses with the errors of `HOSTS_ERROR_NAMES`. */
export interface HostsFacade {
  status(): HostsStatus;
  list(options: { includeArchived: boolean }): HostView[];
  get(id: string): HostView;
  addSsh(host: { label: string; sshTarget: string }): Promise<{ id: string }>;
  update(id: string, change: { label?: string; sshTarget?: string }): Promise<void>;
  setUserCap(id: string, cap: CapabilityTier | null): Promise<void>;
  archive(id: string): Promise<void>;
  setProjectDefault(projectId: number, hostId: string | null): Promise<void>;
  runPreflight(id: string): Promise<PreflightResult>;
  /** What the terminal prints is pushed on `halvoran:shell:<terminalId>`. */
  terminalOpen(hostId: string): Promise<{ terminalId: string }>;
  terminalInput(terminalId: string, text: string): void;
  terminalResize(terminalId: string, cols: number, rows: number): void;
  terminalBacklog(terminalId: string): { backlog: string; exited: boolean; exitCode: number | null };
  terminalClose(terminalId: string): void;
}

/**
 * Merged into the interface in `context.ts`, so `requireField(context, 'hosts')` type-checks, and
 * throws PRECONDITION_FAILED when the field is absent.
 */
declare module '../context' {
  interface RpcContext {
    /** Absent reads as "not running". */
    hosts?: HostsFacade;
  }
}
