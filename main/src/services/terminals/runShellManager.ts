import type { LoggerLike } from '../../../../shared/types/seams';
import { TextTail } from '../../utils/textTail';
import {
  endShell,
  type OwnedShell,
  type PseudoTerminal,
  type SpawnTerminal,
  spawnShell,
} from './shellProcess';

/** Characters that a view gets when it attaches to a shell that runs already. */
const BACKLOG_LIMIT = 256_000;

interface RunShell {
  pty: PseudoTerminal;
  runId: string;
  terminalId: string;
  worktreePath: string;
  backlog: TextTail;
}

/** The user's own terminals in the worktrees of workflow runs. Nothing of them is stored. */
export class RunShellManager {
  private readonly shells = new Map<string, RunShell>();
  private lastTab = 1;

  constructor(
    /** The worktree of a run, or null while it has none. */
    private readonly resolveWorktree: (runId: string) => string | null,
    private readonly emitBytes: (terminalId: string, chunk: string) => void,
    private readonly spawn: SpawnTerminal,
    private readonly logger: LoggerLike = console,
  ) {}

  /** Opens the run's first terminal unless it is open. Answers its id, or null without a worktree. */
  open(runId: string): string | null {
    return this.isOpen(runId) ? runId : this.start(runId, runId);
  }

  /** Opens one more terminal of the run. */
  openAdditional(runId: string): string | null {
    return this.start(runId, `${runId}::t${++this.lastTab}`);
  }

  isOpen(terminalId: string): boolean {
    return this.shells.has(terminalId);
  }

  getBacklog(terminalId: string): string {
    return this.shells.get(terminalId)?.backlog.toString() ?? '';
  }

  write(terminalId: string, keys: string): void {
    this.shells.get(terminalId)?.pty.write(keys);
  }

  resize(terminalId: string, cols: number, rows: number): void {
    this.shells.get(terminalId)?.pty.resize(cols, rows);
  }

  // The id of a terminal is free at once. These resolve when nothing runs in it any more.

  async closeOne(terminalId: string): Promise<void> {
    const shell = this.shells.get(terminalId);
    if (shell) await this.end(shell, terminalId);
  }

  /** Before the run's worktree goes. */
  async close(runId: string): Promise<void> {
    const ofRun = [...this.shells.values()].filter((shell) => shell.runId === runId);
    await Promise.all(ofRun.map((shell) => this.end(shell, `${shell.terminalId} (run ${runId})`)));
  }

  async destroyAll(): Promise<void> {
    await Promise.all([...this.shells.values()].map((shell) => this.end(shell, shell.terminalId)));
  }

  listOwnedShells(): OwnedShell[] {
    return [...this.shells.values()]
      .map(({ pty, runId, terminalId, worktreePath }) => ({ pid: pty.pid, runId, terminalId, worktreePath }))
      .filter(({ pid }) => Number.isInteger(pid) && pid > 0);
  }

  private start(runId: string, terminalId: string): string | null {
    const worktreePath = this.resolveWorktree(runId);
    if (!worktreePath) return null;
    // An inherited id would send the tools of this shell to another run.
    const { pty } = spawnShell(this.spawn, worktreePath, { HALVORAN_RUN_ID: undefined });
    const shell = { pty, runId, terminalId, worktreePath, backlog: new TextTail(BACKLOG_LIMIT) };
    this.shells.set(terminalId, shell);
    // Once it is closed, a new shell may have taken its id.
    const isCurrent = () => this.shells.get(terminalId) === shell;
    pty.onData((chunk) => {
      if (!isCurrent()) return;
      shell.backlog.append(chunk);
      this.emitBytes(terminalId, chunk);
    });
    pty.onExit(() => isCurrent() && this.shells.delete(terminalId));
    return terminalId;
  }

  private async end(shell: RunShell, described: string): Promise<void> {
    this.shells.delete(shell.terminalId);
    try {
      await endShell(shell.pty);
    } catch (error) {
      this.logger.warn(`[RunShellManager] Error killing terminal ${described}:`, { error: String(error) });
    }
  }
}
