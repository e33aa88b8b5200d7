import { existsSync } from 'node:fs';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import type { ShellOps } from '../../orchestrator/rpc/contracts/shellOps';
import type { RunShellManager } from './runShellManager';
import type { TerminalPanelManager } from './terminalPanelManager';

const selectRun = statement<[runId: string], { worktree_path: string | null }>(
  'SELECT worktree_path FROM workflow_runs WHERE id = ?',
);

/** Null while the run has no worktree, or none any more. */
export function findRunWorktree(db: DatabaseLike, runId: string): string | null {
  const path = selectRun(db).get(runId)?.worktree_path;
  return path && existsSync(path) ? path : null;
}

export interface ShellOpsDeps {
  db: DatabaseLike;
  terminalPanels: TerminalPanelManager;
  runShells: RunShellManager;
}

/** One door to both kinds of terminals. */
export function createShellOps({ db, terminalPanels, runShells }: ShellOpsDeps): ShellOps {
  const isPanel = (terminalId: string) => terminalPanels.isTerminalInitialized(terminalId);
  return {
    open(runId, additional) {
      if (!selectRun(db).get(runId)) return { kind: 'unknownRun' };
      const terminalId = additional ? runShells.openAdditional(runId) : runShells.open(runId);
      return terminalId === null ? { kind: 'noWorktree' } : { kind: 'opened', terminalId };
    },
    has: (terminalId) => isPanel(terminalId) || runShells.isOpen(terminalId),
    write(terminalId, data) {
      if (isPanel(terminalId)) terminalPanels.writeToTerminal(terminalId, data);
      else runShells.write(terminalId, data);
    },
    resize(terminalId, cols, rows) {
      if (isPanel(terminalId)) terminalPanels.resizeTerminal(terminalId, cols, rows);
      else runShells.resize(terminalId, cols, rows);
    },
    backlog: (terminalId) =>
      terminalPanels.getTerminalState(terminalId)?.scrollbackBuffer ?? runShells.getBacklog(terminalId),
    close(terminalId) {
      // Each ignores what it does not know.
      void terminalPanels.destroyTerminal(terminalId);
      void runShells.closeOne(terminalId);
    },
  };
}
