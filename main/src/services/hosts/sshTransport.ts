import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { LoggerLike } from '../../../../shared/types/seams';
import { buildCommandEnv } from '../../utils/commandRunner';
import { escapeShellArg } from '../../utils/shellEscape';
import { shellPathKnown } from '../../utils/shellPath';
import { preparePrivateFolder, socketFallbackRoot } from '../../utils/socketEndpoint';
import { type CaptureOptions, type ExecResult, spawnCapture } from './spawnCapture';

export type RemoteOptions = Pick<CaptureOptions, 'stdin' | 'timeoutMs' | 'signal'>;

const CONNECT_SECONDS = 10;
/** How long an unused connection stays open for the next command. */
const IDLE_SECONDS = 60;
/** Connections share sockets, which Windows' ssh cannot. */
const canShareConnections = process.platform !== 'win32';

/**
 * Commands on other machines, through the user's own ssh with its configuration, keys and agent. The commands to one
 * target share a connection. Nothing is ever asked: a machine whose key is unknown, or that wants a password, fails.
 */
export class SshTransport {
  constructor(
    /** Two running applications must not close each other's connections. */
    private readonly dataDirectory: string,
    private readonly logger: LoggerLike,
    /** Short, since the path of a socket is. */
    private readonly controlFolder = socketFallbackRoot(),
  ) {}

  /** Runs the program with exactly these arguments. The result says what went wrong; nothing rejects. */
  exec(target: string, argv: readonly string[], options: RemoteOptions): Promise<ExecResult> {
    return this.run(target, quoteRemoteArgv(argv), options);
  }

  runScript(target: string, script: string, options: Omit<RemoteOptions, 'stdin'>): Promise<ExecResult> {
    return this.run(target, '/bin/sh -s', { ...options, stdin: script });
  }

  /** Does not wait. A child of ours would end with us before it had said anything. */
  closeMaster(target: string): void {
    const socket = this.socketOf(target);
    if (!canShareConnections || !existsSync(socket)) return;
    const closing = spawn('ssh', ['-S', socket, '-O', 'exit', '--', target], {
      env: buildCommandEnv() as NodeJS.ProcessEnv,
      detached: true,
      stdio: 'ignore',
    });
    closing.on('error', (error) => {
      this.logger.warn('[hosts] could not close a connection', { error: error.message });
    });
    closing.unref();
  }

  private async run(target: string, command: string, options: RemoteOptions): Promise<ExecResult> {
    try {
      if (canShareConnections) preparePrivateFolder(this.controlFolder);
    } catch (error) {
      return { code: null, stdout: '', stderr: String(error), timedOut: false };
    }
    const sharing = canShareConnections
      ? ['-S', this.socketOf(target), '-o', 'ControlMaster=auto', '-o', `ControlPersist=${IDLE_SECONDS}`]
      : [];
    // The user's configuration of the target may begin a program there, or forward ports that are taken by now.
    const quiet = ['-T', '-o', 'RemoteCommand=none', '-o', 'ClearAllForwardings=yes'];
    const unattended = ['-o', 'BatchMode=yes', '-o', 'StrictHostKeyChecking=yes'];
    const patience = ['-o', `ConnectTimeout=${CONNECT_SECONDS}`, '-o', 'ServerAliveInterval=15'];
    const args = [...quiet, ...unattended, ...patience, ...sharing, '--', target, command];
    await shellPathKnown();
    // Without our mark: the shared connection outlives the command, and would read as left over.
    return spawnCapture('ssh', args, { ...options, env: buildCommandEnv() });
  }

  private socketOf(target: string): string {
    const name = createHash('sha256').update(`${this.dataDirectory}\0${target}`).digest('hex');
    return join(this.controlFolder, `ssh-${name.slice(0, 16)}`);
  }
}

/** One command line that the login's shell takes apart into exactly these words. */
export function quoteRemoteArgv(argv: readonly string[]): string {
  if (argv.length === 0) throw new Error('The argument vector is empty');
  if (argv.some((word) => word.includes('\0'))) throw new Error('An argument contains a NUL byte');
  return argv.map(escapeShellArg).join(' ');
}
