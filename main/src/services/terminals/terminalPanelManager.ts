import { spawn } from 'node-pty';
import type { TerminalPanelState, ToolPanel } from '../../../../shared/types/panels';
import type { LoggerLike } from '../../../../shared/types/seams';
import { type PushToPage, pushToPage } from '../../pushToPage';
import { inBackground } from '../../utils/background';
import { CoalescedWrite } from '../../utils/coalescedWrite';
import { shellPathKnown } from '../../utils/shellPath';
import { TextTail } from '../../utils/textTail';
import { type PanelManager, panelManager } from '../panelManager';
import {
  currentFolderOf,
  endShell,
  INITIAL_SIZE,
  nearestFolder,
  type OwnedShell,
  type PseudoTerminal,
  type SpawnTerminal,
  spawnShell,
} from './shellProcess';
import { TypedCommands } from './typedCommands';

/** Characters, escape sequences included. */
const SCROLLBACK_LIMIT = 500_000;
const SAVED_COMMANDS = 100;
/** A window that is being dragged changes the size with every frame. */
const SIZE_PAUSE_MS = 250;

const FILE_OPERATIONS = [
  'touch',
  'rm',
  'mv',
  'cp',
  'mkdir',
  'rmdir',
  'cat >',
  'echo >',
  'echo >>',
  'vim',
  'vi',
  'nano',
  'emacs',
  'git add',
  'git rm',
  'git mv',
];

export interface TerminalPanelManagerDeps {
  panelManager: PanelManager;
  pushToPage: PushToPage;
  spawn: SpawnTerminal;
  logger: LoggerLike;
}

interface TerminalProcess {
  pty: PseudoTerminal;
  panelId: string;
  sessionId: string;
  /** Where the shell began. */
  cwd: string;
  shellType: string;
  dimensions: { cols: number; rows: number };
  scrollbackBuffer: TextTail;
  commandHistory: string[];
  typed: TypedCommands;
  lastActivity: Date;
  sizeWrite: CoalescedWrite;
}

/** The shells behind the terminal tabs. A tab has at most one, and starts it when it is first shown. */
export class TerminalPanelManager {
  private readonly terminals = new Map<string, TerminalProcess>();

  constructor(private readonly deps: TerminalPanelManagerDeps) {}

  async initializeTerminal({ id: panelId, sessionId }: ToolPanel, cwd: string): Promise<void> {
    await shellPathKnown();
    const isClosed = !this.deps.panelManager.getPanel(panelId);
    if (isClosed || this.terminals.has(panelId)) return;
    const folder = nearestFolder(cwd); // the one of the last time may be gone
    const { pty, shellType } = spawnShell(this.deps.spawn, folder, {
      WORKTREE_PATH: folder,
      HALVORAN_SESSION_ID: sessionId,
      HALVORAN_PANEL_ID: panelId,
    });
    const terminal: TerminalProcess = {
      pty,
      panelId,
      sessionId,
      cwd: folder,
      shellType,
      dimensions: INITIAL_SIZE,
      scrollbackBuffer: new TextTail(SCROLLBACK_LIMIT),
      commandHistory: [],
      typed: new TypedCommands((command) => this.takeCommand(terminal, command)),
      lastActivity: new Date(),
      sizeWrite: new CoalescedWrite(
        () => this.mergeState(panelId, { dimensions: terminal.dimensions }),
        SIZE_PAUSE_MS,
      ),
    };
    this.terminals.set(panelId, terminal);
    pty.onData((output) => this.takeOutput(terminal, output));
    pty.onExit(({ exitCode }) => this.takeExit(terminal, exitCode));
    await this.mergeState(panelId, { isInitialized: true, cwd: folder, shellType, dimensions: INITIAL_SIZE });
  }

  isTerminalInitialized(panelId: string): boolean {
    return this.terminals.has(panelId);
  }

  /** What is typed into the panel. */
  writeToTerminal(panelId: string, keys: string): void {
    const terminal = this.terminals.get(panelId);
    if (!terminal) return;
    terminal.lastActivity = new Date();
    terminal.typed.type(keys);
    terminal.pty.write(keys);
  }

  resizeTerminal(panelId: string, cols: number, rows: number): void {
    const terminal = this.terminals.get(panelId);
    if (!terminal) return this.warn(`Terminal ${panelId} not found for resize`);
    terminal.pty.resize(cols, rows);
    terminal.dimensions = { cols, rows };
    this.inBackground(`Saving the size of ${panelId}`, () => terminal.sizeWrite.request());
  }

  /** Reads everything before it waits, so the terminal may end right after the call. */
  async saveTerminalState(panelId: string): Promise<void> {
    const terminal = this.terminals.get(panelId);
    if (!terminal) return this.warn(`Terminal ${panelId} not found for state save`);
    const saved: Partial<TerminalPanelState> = stateToSave(terminal);
    try {
      saved.cwd = await currentFolderOf(terminal.pty.pid);
    } catch (error) {
      this.warn(`Could not get CWD for terminal ${panelId}:`, error);
    }
    await this.mergeState(panelId, saved);
  }

  /** Null for a panel without a terminal. */
  getTerminalState(panelId: string): TerminalPanelState | null {
    const terminal = this.terminals.get(panelId);
    if (!terminal) return null;
    const { cwd, commandHistory } = terminal;
    return { ...stateToSave(terminal), cwd, commandHistory: [...commandHistory] };
  }

  /** What was printed and typed stays with the panel. Resolves when nothing runs in the terminal any more. */
  async destroyTerminal(panelId: string): Promise<void> {
    const terminal = this.terminals.get(panelId);
    if (!terminal) return;
    this.inBackground(`Saving terminal ${panelId}`, () => this.saveTerminalState(panelId));
    this.terminals.delete(panelId);
    await this.kill(terminal);
  }

  /** Without a word to the panels; see `saveTerminalState`. */
  async destroyAllTerminals(): Promise<void> {
    const terminals = [...this.terminals.values()];
    this.terminals.clear();
    await Promise.all(terminals.map((terminal) => this.kill(terminal)));
  }

  listOwnedShells(): OwnedShell[] {
    return [...this.terminals.values()].map(({ pty, sessionId, panelId, cwd }) => ({
      pid: pty.pid,
      runId: sessionId,
      terminalId: panelId,
      worktreePath: cwd,
    }));
  }

  isFileOperationCommand(command: string): boolean {
    const text = command.trim().toLowerCase();
    return FILE_OPERATIONS.some((operation) => text.startsWith(operation));
  }

  private takeOutput(terminal: TerminalProcess, output: string): void {
    if (this.terminals.get(terminal.panelId) !== terminal) return; // the last words of one that was closed
    terminal.lastActivity = new Date();
    terminal.scrollbackBuffer.append(output);
    this.deps.pushToPage(`halvoran:shell:${terminal.panelId}`, output);
    terminal.typed.print(output);
  }

  private takeCommand({ panelId, commandHistory }: TerminalProcess, command: string): void {
    commandHistory.push(command);
    if (!this.isFileOperationCommand(command)) return;
    this.inBackground('Telling of changed files', () =>
      this.deps.panelManager.emitPanelEvent(panelId, 'files:changed', { command }),
    );
  }

  private takeExit(terminal: TerminalProcess, exitCode: number): void {
    const { panelId } = terminal;
    // The panel may have a new shell by now, which this exit does not concern.
    if (this.terminals.get(panelId) !== terminal) return;
    this.terminals.delete(panelId);
    this.inBackground(`Closing terminal ${panelId}`, async () => {
      await this.mergeState(panelId, stateToSave(terminal));
      await this.deps.panelManager.emitPanelEvent(panelId, 'process:ended', { exitCode });
    });
  }

  private async kill({ pty, panelId }: TerminalProcess): Promise<void> {
    try {
      await endShell(pty);
    } catch (error) {
      this.warn(`Error killing terminal ${panelId}:`, error);
    }
  }

  private mergeState(panelId: string, changes: Partial<TerminalPanelState>): Promise<unknown> {
    return this.deps.panelManager.updateCustomState(panelId, (current) => ({ ...current, ...changes }));
  }

  private inBackground(what: string, work: () => unknown): void {
    inBackground(`[TerminalPanelManager] ${what}`, this.deps.logger, work);
  }

  private warn(message: string, error?: unknown): void {
    this.deps.logger.warn(`[TerminalPanelManager] ${message}`, error ? { error: String(error) } : undefined);
  }
}

/** Without the folder: the panel keeps the last one that is known. */
function stateToSave(terminal: TerminalProcess): Omit<TerminalPanelState, 'cwd'> {
  return {
    isInitialized: true,
    shellType: terminal.shellType,
    dimensions: terminal.dimensions,
    scrollbackBuffer: terminal.scrollbackBuffer.toString(),
    commandHistory: terminal.commandHistory.slice(-SAVED_COMMANDS),
    lastActivityTime: terminal.lastActivity.toISOString(),
    lastActiveCommand: terminal.typed.current,
  };
}

export const terminalPanelManager = new TerminalPanelManager({
  panelManager,
  pushToPage,
  spawn,
  logger: console,
});
