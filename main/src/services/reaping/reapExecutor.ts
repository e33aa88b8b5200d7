import {
  type ProcessReapTarget,
  type ReapManifest,
  type ReapResult,
  reapTargetKey,
  type WorktreeReapTarget,
} from '../../../../shared/types/reaping';
import { errorMessage } from '../../utils/errorMessage';
import { isWithin } from '../../utils/isWithin';
import { collectDescendantPids, type PsStatsRow } from '../../utils/processes/processTable';
import { listProcessStats } from '../../utils/processListing';
import { isAlive, killTree as killProcessTree } from '../../utils/processTree';
import type { ReapExecutor } from './monitorReapService';
import type { WorktreeGit } from './reapManifest';
import type { PruneWorktree, ReapOptions } from './worktreePruner';

export const REAP_KILL_GRACE_MS = 5_000;

export interface ReapExecutorDeps {
  /** Lets whoever runs the process end it first, so that an agent counts as stopped and not as crashed. */
  stopOwner?: (target: ProcessReapTarget) => Promise<unknown>;
  killTree?: typeof killProcessTree;
  listProcesses?: () => Promise<Pick<PsStatsRow, 'pid' | 'ppid' | 'etimeSeconds'>[]>;
  isPidAlive?: (pid: number) => boolean;
  graceMs?: number;
  selfPid?: number;
  /** The main processes of other instances. */
  listOtherMainPids?: () => Promise<Iterable<number>>;
  reapBrokersForWorktree?: (path: string) => Promise<unknown>;
  probeWorktreeGit?: (path: string) => Promise<WorktreeGit | null>;
  pruneWorktree?: PruneWorktree;
}

/**
 * Carries out what was confirmed: first the processes, then the brokers in each worktree, then its folder. Whatever is
 * not surely gone is reported so.
 */
export class ReapExecutorImpl implements ReapExecutor {
  constructor(private readonly deps: ReapExecutorDeps) {}

  async execute(manifest: ReapManifest, options: ReapOptions): Promise<ReapResult[]> {
    const processes = manifest.targets.filter((target) => target.kind === 'process');
    const worktrees = manifest.targets.filter((target) => target.kind === 'worktree');
    const ended = processes.length > 0 ? await this.endProcesses(processes) : [];
    const survivors = processes.filter((_, index) => ended[index]?.kind !== 'killed');
    const pruned: ReapResult[] = [];
    for (const target of worktrees) {
      const isWorkedIn = survivors.some(
        ({ worktreePath }) => worktreePath !== null && isWithin(worktreePath, target.path),
      );
      pruned.push(
        isWorkedIn
          ? failure(target, 'A process still works in this worktree, so it stays.')
          : await this.teardownWorktreeTarget(target, options),
      );
    }
    return [...ended, ...pruned];
  }

  async teardownWorktreeTarget(target: WorktreeReapTarget, options: ReapOptions): Promise<ReapResult> {
    const { pruneWorktree, reapBrokersForWorktree, probeWorktreeGit } = this.deps;
    if (!pruneWorktree) return failure(target, 'Worktree pruning is not available yet.');
    try {
      // Agents may have written until they were ended.
      const now = await probeWorktreeGit?.(target.path);
      if (now && (isMore(now, target, 'dirtyFileCount') || isMore(now, target, 'aheadOfMain'))) {
        return failure(target, 'New work appeared in this worktree. Check it and confirm again.');
      }
      await reapBrokersForWorktree?.(target.path);
      return await pruneWorktree(target, options);
    } catch (error) {
      return failure(target, errorMessage(error));
    }
  }

  private async endProcesses(targets: readonly ProcessReapTarget[]): Promise<ReapResult[]> {
    const {
      selfPid = process.pid,
      listProcesses = listProcessStats,
      listOtherMainPids,
      isPidAlive = isAlive,
    } = this.deps;
    // Listed before anything ends: nothing leads to the children of a process that is gone.
    const table = await listProcesses().catch(() => null);
    if (!table) {
      const error = 'The running processes could not be listed, so it was not ended. Try again.';
      return targets.map((target) => failure(target, error));
    }
    const programs = new Set([selfPid, ...((await listOtherMainPids?.()) ?? [])]);
    const trees = targets.map((target) => {
      const descendantPids = collectDescendantPids(target.pid, table);
      return {
        target,
        descendantPids,
        isProgram: [target.pid, ...descendantPids].some((pid) => programs.has(pid)),
      };
    });
    await this.stopOwners(trees.flatMap(({ target, isProgram }) => (isProgram ? [] : target)));
    // That took a while, and numbers that became free may be others' by now. Those are younger than they were.
    const ages = new Map(table.map(({ pid, etimeSeconds }) => [pid, etimeSeconds ?? 0]));
    const tableNow = await listProcesses().catch(() => null);
    const strangers = (tableNow ?? [])
      .filter(({ pid, etimeSeconds }) => etimeSeconds !== null && etimeSeconds < (ages.get(pid) ?? 0))
      .map(({ pid }) => pid);
    return Promise.all(
      trees.map(async ({ target, descendantPids, isProgram }) => {
        if (isProgram) return failure(target, 'Halvoran itself runs in it.');
        const tree = [target.pid, ...descendantPids].filter((pid) => !strangers.includes(pid));
        if (tableNow) await this.endTree(target, tree); // otherwise nobody knows whose they are
        const survivorPids = tree.filter(isPidAlive);
        const targetId = reapTargetKey(target);
        return survivorPids.length === 0
          ? { targetId, kind: 'killed' as const }
          : { targetId, kind: 'survived' as const, survivorPids };
      }),
    );
  }

  /** Each owner once. What they leave is ended by force, also where one of them fails. */
  private async stopOwners(targets: readonly ProcessReapTarget[]): Promise<void> {
    const agents = targets.filter(({ processType }) => processType.endsWith('-cli'));
    const byOwner = new Map(agents.map((target) => [target.sessionId ?? target.runId, target]));
    await Promise.allSettled([...byOwner.values()].map((target) => this.deps.stopOwner?.(target)));
  }

  private async endTree(target: ProcessReapTarget, tree: readonly number[]): Promise<void> {
    const { killTree = killProcessTree, isPidAlive = isAlive, graceMs = REAP_KILL_GRACE_MS } = this.deps;
    const [root, ...descendantPids] = tree.filter(isPidAlive);
    if (root === undefined) return;
    // What a closing terminal sends: shells that wait for a command ignore the polite signal.
    if (target.processType === 'shell-pty' && root === target.pid) hangUp(root);
    // "root": it may share its process group with others who go on.
    await killTree(root, { descendantPids, graceMs, posixGroupMode: 'root' });
  }
}

function hangUp(pid: number): void {
  if (process.platform === 'win32') return; // it would end the shell alone, and nothing leads to its children then
  try {
    process.kill(pid, 'SIGHUP');
  } catch {
    // It ended by itself.
  }
}

function failure(target: ProcessReapTarget | WorktreeReapTarget, error: string): ReapResult {
  return { targetId: reapTargetKey(target), kind: 'failed', error };
}

/** What was unknown at the confirmation is not compared. */
function isMore(now: WorktreeGit, then: WorktreeGit, figure: 'dirtyFileCount' | 'aheadOfMain'): boolean {
  return (now[figure] ?? 0) > (then[figure] ?? Number.POSITIVE_INFINITY);
}
