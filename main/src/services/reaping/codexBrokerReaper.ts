import { existsSync } from 'node:fs';
import type { LoggerLike } from '../../../../shared/types/seams';
import { errorMessage } from '../../utils/errorMessage';
import { collectProcessTree, type PsCommandRow } from '../../utils/processes/processTable';
import { listProcessTable } from '../../utils/processListing';

const BROKER_SCRIPT = 'app-server-broker.mjs';

export interface CodexBrokerReaperOptions {
  listProcesses?: () => Promise<PsCommandRow[]>;
  /** May throw when the process is gone. */
  killPid?: (pid: number) => void;
  pathExists?: (path: string) => boolean;
  /** Whether a folder that is gone was ours to clean up after. Any is, without it. */
  isOurs?: (folder: string) => boolean;
  logger?: LoggerLike;
}

/**
 * Ends the brokers that Codex leaves running. Each serves one folder, detached from whoever started it, and outlives
 * the agent and the worktree. Nothing here ever rejects.
 */
export class CodexBrokerReaper {
  private readonly options: Required<Omit<CodexBrokerReaperOptions, 'logger'>>;
  private readonly logger?: LoggerLike;

  constructor({ logger, ...options }: CodexBrokerReaperOptions = {}) {
    this.logger = logger;
    this.options = {
      listProcesses: listProcessTable,
      killPid: (pid) => process.kill(pid, 'SIGTERM'),
      pathExists: existsSync,
      isOurs: () => true,
      ...options,
    };
  }

  /** Those that work in the worktree or below it, also when the folder is gone already. */
  async reapForWorktree(worktreePath: string | undefined): Promise<void> {
    const worktree = trimFolder(worktreePath);
    if (!worktree) {
      // Every broker would match it.
      this.logger?.debug('[CodexBrokerReaper] empty worktreePath — skipping reap');
      return;
    }
    await this.endTrees('reapForWorktree', worktree, (folders) =>
      folders.some((folder) => `${folder}/`.startsWith(`${worktree}/`)),
    );
  }

  /** Those whose folder no longer exists. */
  async sweepOrphans(): Promise<void> {
    const { pathExists, isOurs } = this.options;
    await this.endTrees(
      'sweepOrphans',
      '<orphan cwd>',
      (folders) => isOurs(folders[0] ?? '') && !folders.some((folder) => folder && pathExists(folder)),
    );
  }

  private async endTrees(
    context: string,
    target: string,
    isMeant: (folders: readonly string[]) => boolean,
  ): Promise<void> {
    let rows: PsCommandRow[];
    try {
      rows = await this.options.listProcesses();
    } catch (error) {
      const reason = errorMessage(error);
      this.logger?.error('[CodexBrokerReaper] listing processes failed — skipping', {
        context,
        target,
        error: reason,
      });
      return;
    }
    const brokers = rows.filter((row) => {
      const folders = brokerFolders(row.command);
      return folders.length > 0 && isMeant(folders);
    });
    if (brokers.length === 0) {
      this.logger?.debug('[CodexBrokerReaper] no matching Codex brokers', { context, target });
      return;
    }
    let processesKilled = 0;
    const roots = brokers.map(({ pid }) => pid);
    for (const pid of collectProcessTree(roots, rows)) {
      try {
        this.options.killPid(pid);
        processesKilled += 1;
      } catch (error) {
        const detail = { context, pid, error: errorMessage(error) };
        this.logger?.debug('[CodexBrokerReaper] kill failed (already gone?) — continuing', detail);
      }
    }
    const detail = { context, target, brokers: brokers.length, processesKilled };
    this.logger?.warn('[CodexBrokerReaper] reaped leaked Codex broker tree(s)', detail);
  }
}

export function isBrokerProcess({ command }: Pick<PsCommandRow, 'command'>): boolean {
  return brokerFolders(command).length > 0;
}

/**
 * The folder that a broker serves, as its command line may mean it: up to the next option, since the path may hold
 * blanks, or only the first word. Empty for every other process.
 */
export function brokerFolders(command: string): string[] {
  if (!command.includes(BROKER_SCRIPT)) return [];
  const [, rest] = /\s--cwd\s+(.*)$/s.exec(command) ?? [];
  if (rest === undefined) return [];
  const whole = rest.split(/\s--/)[0]!;
  return [...new Set([trimFolder(whole), trimFolder(/^\S*/.exec(rest)![0])])];
}

/** Without blanks around it and without slashes at its end. */
export function trimFolder(path: string | undefined): string {
  return (path ?? '').trim().replace(/\/+$/, '');
}
