import { randomUUID } from 'node:crypto';
import type { PreflightResult } from '../../../../shared/types/hosts';
import type { LoggerLike } from '../../../../shared/types/seams';
import {
  DEFAULT_EXEC_TIMEOUT_MS,
  type ExecutionHost,
  type HostExecOptions,
  type HostFiles,
  type HostPath,
  pathOn,
} from './executionHost';
import type { ExecResult } from './spawnCapture';
import { lastErrorLine } from './sshFailure';
import { type OnCheck, runSshPreflight } from './sshPreflight';
import type { SshTransport } from './sshTransport';

export interface SshHostOptions {
  id: string;
  label: string;
  sshTarget: string;
  remoteRoot: string;
  appVersion: string;
  transport: SshTransport;
  logger?: LoggerLike;
}

const FILE_TIMEOUT_MS = 30_000;
const MAX_ERROR_LENGTH = 300;

/** A file or git operation on another machine that did not work. */
export class RemoteOperationError extends Error {
  override readonly name = 'RemoteOperationError';

  constructor(
    operation: string,
    readonly result: ExecResult,
  ) {
    const said = lastErrorLine(result.stderr).slice(0, MAX_ERROR_LENGTH);
    super(`Remote ${operation} failed${result.timedOut ? ' (timed out)' : ''}${said && `: ${said}`}`);
  }
}

/**
 * Each gets the path in $1 and answers on standard output. The text before `begin` is what the login's start-up files
 * print.
 */
const PROGRAMS = {
  mkdirp: 'begin; mkdir -p -- "$path"',
  exists: 'begin; if [ -e "$path" ]; then printf yes; fi',
  // Whoever reads it meanwhile sees the old text or the new one, and a lost connection leaves the old.
  writeFile: `part="$path.part-$$"; umask 077; trap 'rm -f -- "$part"' EXIT
if [ -d "$path" ]; then echo "$path is a folder" >&2; exit 1; fi
cat >"$part" && [ "$(wc -c <"$part")" -eq "$2" ] && chmod "$3" "$part" && begin && mv -f -- "$part" "$path"`,
  readFile: 'exec 4<"$path" || exit 1; begin; if [ -n "$2" ]; then head -c "$2" <&4; else cat <&4; fi',
};

/** A machine that is reached over ssh. Holds nothing but how to get there. */
export class SshHost implements ExecutionHost {
  readonly info: ExecutionHost['info'];

  constructor(private readonly options: SshHostOptions) {
    this.info = { id: options.id, kind: 'ssh', label: options.label };
  }

  preflight(mode: string, onCheck?: OnCheck, signal?: AbortSignal): Promise<PreflightResult> {
    const { id: hostId, ...context } = this.options;
    const clocks = { now: Date.now, clock: () => performance.now() };
    return runSshPreflight({ ...context, ...clocks, hostId }, mode, onCheck, signal);
  }

  exec(argv: readonly [string, ...string[]], options: HostExecOptions = {}): Promise<ExecResult> {
    const { sshTarget, transport } = this.options;
    return transport.exec(sshTarget, argv, { timeoutMs: DEFAULT_EXEC_TIMEOUT_MS, ...options });
  }

  git(folder: HostPath, args: readonly string[], options?: HostExecOptions): Promise<ExecResult> {
    const program = `${RESOLVE_PATH}shift; exec git -C "$path" "$@"`;
    return this.exec(['/bin/sh', '-c', program, 'sh', pathOn(this.info.id, folder), ...args], options);
  }

  readonly fs: HostFiles = {
    mkdirp: async (folder) => {
      await this.runFileProgram('mkdirp', folder);
    },
    exists: async (file) => (await this.runFileProgram('exists', file)) === 'yes',
    writeFile: async (file, text, mode) => {
      const size = String(Buffer.byteLength(text));
      await this.runFileProgram('writeFile', file, [size, mode.toString(8)], text);
    },
    readFile: (file, limitBytes) => this.runFileProgram('readFile', file, [limitBytes?.toString() ?? '']),
  };

  private async runFileProgram(
    operation: keyof typeof PROGRAMS,
    file: HostPath,
    args: readonly string[] = [],
    stdin?: string,
  ): Promise<string> {
    const { sshTarget, transport } = this.options;
    const begin = randomUUID();
    const program = `begin() { printf ${begin}; }\n${RESOLVE_PATH}${PROGRAMS[operation]}`;
    const argv = ['/bin/sh', '-c', program, 'sh', pathOn(this.info.id, file), ...args];
    const result = await transport.exec(sshTarget, argv, { stdin, timeoutMs: FILE_TIMEOUT_MS });
    const start = result.stdout.indexOf(begin);
    if (result.code !== 0 || start < 0) throw new RemoteOperationError(operation, result);
    return result.stdout.slice(start + begin.length);
  }
}

/** Everything behind a leading "~/" is taken as it stands. */
const RESOLVE_PATH = `case "$1" in '~') path=$HOME ;; '~/'*) path=$HOME/\${1#??} ;; *) path=$1 ;; esac\n`;
