import type { LoggerLike } from '../../../../shared/types/seams';
import { HostsError } from '../../orchestrator/hosts/hostsError';
import { buildCommandEnv } from '../../utils/commandRunner';
import { stampSpawnMarker } from '../../utils/spawnMarker';
import { TextTail } from '../../utils/textTail';
import { INITIAL_SIZE, type PseudoTerminal, type SpawnTerminal } from '../terminals';

/** Characters that a view gets when it attaches to a terminal that runs already. */
export const MAX_BACKLOG = 256_000;
export const DEFAULT_MAX_OPEN = 8;

export interface HostShell {
  pid: number;
  terminalId: string;
  hostId: string;
}

export interface HostTerminalBacklog {
  backlog: string;
  exited: boolean;
  exitCode: number | null;
}

export interface HostTerminalOptions {
  homedir: () => string;
  logger: LoggerLike;
  onExit: (terminalId: string, exitCode: number) => void;
  maxOpen?: number;
}

interface HostTerminal {
  hostId: string;
  pty: PseudoTerminal;
  backlog: TextTail;
  exited: boolean;
  exitCode: number | null;
}

/**
 * Terminals on other machines: the user's own `ssh`, which may ask for a password or about the key of a machine. One
 * that has ended can still be read until its view lets it go.
 */
export class HostTerminalManager {
  private readonly terminals = new Map<string, HostTerminal>();
  private readonly maxOpen: number;
  private opened = 0;

  constructor(
    private readonly emitBytes: (terminalId: string, chunk: string) => void,
    private readonly spawn: SpawnTerminal,
    private readonly options: HostTerminalOptions,
  ) {
    this.maxOpen = options.maxOpen ?? DEFAULT_MAX_OPEN;
  }

  open(hostId: string, sshTarget: string): string {
    this.makeRoom();
    this.opened += 1;
    const terminalId = `host::${hostId}::t${this.opened}`;
    const pty = this.start(sshTarget);
    const terminal: HostTerminal = {
      hostId,
      pty,
      backlog: new TextTail(MAX_BACKLOG),
      exited: false,
      exitCode: null,
    };
    this.terminals.set(terminalId, terminal);
    const isKnown = () => this.terminals.has(terminalId);
    pty.onData((chunk) => {
      if (!isKnown()) return;
      terminal.backlog.append(chunk);
      this.emitBytes(terminalId, chunk);
    });
    pty.onExit(({ exitCode }) => {
      Object.assign(terminal, { exited: true, exitCode });
      if (isKnown()) this.options.onExit(terminalId, exitCode);
    });
    return terminalId;
  }

  write(terminalId: string, data: string): void {
    this.liveTerminal(terminalId)?.pty.write(data);
  }

  resize(terminalId: string, cols: number, rows: number): void {
    if (cols > 0 && rows > 0) this.liveTerminal(terminalId)?.pty.resize(cols, rows);
  }

  /** That of an unknown terminal is empty and has ended. */
  getBacklog(terminalId: string): HostTerminalBacklog {
    const terminal = this.terminals.get(terminalId);
    if (!terminal) return { backlog: '', exited: true, exitCode: null };
    const { backlog, exited, exitCode } = terminal;
    return { backlog: backlog.toString(), exited, exitCode };
  }

  closeOne(terminalId: string): void {
    const terminal = this.terminals.get(terminalId);
    this.terminals.delete(terminalId);
    if (!terminal || terminal.exited) return;
    try {
      terminal.pty.kill();
    } catch (error) {
      this.options.logger.warn(`[hosts] could not end terminal ${terminalId}`, { error: String(error) });
    }
  }

  closeForHost(hostId: string): void {
    for (const [id, terminal] of this.terminals) if (terminal.hostId === hostId) this.closeOne(id);
  }

  destroyAll(): void {
    for (const id of this.terminals.keys()) this.closeOne(id);
  }

  listOwnedShells(): HostShell[] {
    return [...this.terminals]
      .filter(([, { exited, pty }]) => !exited && Number.isInteger(pty.pid) && pty.pid > 0)
      .map(([terminalId, { pty, hostId }]) => ({ pid: pty.pid, terminalId, hostId }));
  }

  private liveTerminal(terminalId: string): HostTerminal | undefined {
    const terminal = this.terminals.get(terminalId);
    return terminal?.exited ? undefined : terminal;
  }

  /** Forgets terminals that have ended, the oldest first. */
  private makeRoom(): void {
    const ended = [...this.terminals].filter(([, { exited }]) => exited).map(([id]) => id);
    if (this.terminals.size - ended.length >= this.maxOpen) {
      const message = `${this.maxOpen} terminals on other machines are open. Close one of them first.`;
      throw new HostsError('terminalUnavailable', message);
    }
    for (const id of ended) {
      if (this.terminals.size < this.maxOpen) return;
      this.terminals.delete(id);
    }
  }

  private start(sshTarget: string): PseudoTerminal {
    const env = { ...buildCommandEnv(), TERM: 'xterm-256color', COLORTERM: 'truecolor' };
    // Others of the user's connections must not hang on one that ends with the page.
    const args = ['-tt', '-o', 'ControlMaster=no', '--', sshTarget];
    try {
      return this.spawn('ssh', args, {
        ...INITIAL_SIZE,
        name: env.TERM,
        cwd: this.options.homedir(),
        env: stampSpawnMarker(env),
      });
    } catch (error) {
      throw new HostsError('terminalUnavailable', `The terminal did not start: ${String(error)}`);
    }
  }
}
