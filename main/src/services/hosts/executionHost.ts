import type { HostKind, PreflightResult } from '../../../../shared/types/hosts';
import type { ExecResult } from './spawnCapture';
import type { OnCheck } from './sshPreflight';

/** A file or folder on one of the machines. "~/" is the home of whoever works there. */
export interface HostPath {
  hostId: string;
  path: string;
}

export interface HostExecOptions {
  timeoutMs?: number;
  signal?: AbortSignal;
}

/** One machine, wherever it stands. */
export interface ExecutionHost {
  readonly info: { id: string; kind: HostKind; label: string };
  /** Resolves whatever the machine does, also when it is cancelled. */
  preflight(mode: string, onCheck?: OnCheck, signal?: AbortSignal): Promise<PreflightResult>;
  /** Never rejects for a failure of the command. */
  exec(argv: readonly [string, ...string[]], options?: HostExecOptions): Promise<ExecResult>;
  git(folder: HostPath, args: readonly string[], options?: HostExecOptions): Promise<ExecResult>;
  readonly fs: HostFiles;
}

export interface HostFiles {
  mkdirp(folder: HostPath): Promise<void>;
  exists(file: HostPath): Promise<boolean>;
  writeFile(file: HostPath, text: string, mode: number): Promise<void>;
  /** At most the first `limitBytes`. */
  readFile(file: HostPath, limitBytes?: number): Promise<string>;
}

export const DEFAULT_EXEC_TIMEOUT_MS = 60_000;

/** The path, once it is sure that it is one of this machine. */
export function pathOn(hostId: string, file: HostPath): string {
  if (file.hostId === hostId) return file.path;
  throw new Error(`${file.path} is a path on ${file.hostId}, not on ${hostId}`);
}
