import { type Dirent, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { LoggerLike } from '../../../../shared/types/seams';
import { every } from '../../utils/background';
import type { DynamicWorkflowLaunch } from './dynamicWorkflowDetector';

export type ScriptLaunch = Omit<DynamicWorkflowLaunch, 'taskId'>;

const POLL_MS = 1000;

/**
 * Notices workflows by the scripts that Claude Code keeps of them, since an agent in a terminal does not tell. The
 * folder holds one folder for each conversation that was ever led in the worktree.
 */
export class WorkflowScriptWatcher {
  private readonly seenIds = new Set<string>();
  /** By folder, when its content was last changed before we read it. */
  private readonly readAt = new Map<string, number>();
  private stopPolling: (() => void) | undefined;

  constructor(
    private readonly keyDir: string,
    private readonly onLaunch: (launch: ScriptLaunch) => void,
    private readonly logger: LoggerLike,
  ) {}

  start(): void {
    if (this.stopPolling) return;
    this.findNewScripts(); // those of earlier conversations
    this.stopPolling = every(POLL_MS, this.logger, () => {
      for (const launch of this.findNewScripts()) this.onLaunch(launch);
    });
  }

  stop(): void {
    this.stopPolling?.();
    this.stopPolling = undefined;
  }

  private findNewScripts(): ScriptLaunch[] {
    return entriesOf(this.keyDir)
      .filter((entry) => entry.isDirectory())
      .flatMap(({ name }) => this.findNewScriptsOf(join(this.keyDir, name)));
  }

  private findNewScriptsOf(sessionDir: string): ScriptLaunch[] {
    const folder = join(sessionDir, 'workflows/scripts');
    const changedAt = changeTimeOf(folder);
    if (changedAt === undefined || changedAt === this.readAt.get(folder)) return [];
    // Disks count time in steps, so a folder that has just changed may change again without a newer time.
    if (Date.now() - changedAt > POLL_MS) this.readAt.set(folder, changedAt);
    return entriesOf(folder).flatMap(({ name }) => {
      const wfRunId = /-(wf_[A-Za-z0-9-]+)\.js$/.exec(name)?.[1];
      if (!wfRunId || this.seenIds.has(wfRunId)) return [];
      this.seenIds.add(wfRunId);
      const transcriptDir = join(sessionDir, 'subagents/workflows', wfRunId);
      return { wfRunId, scriptPath: join(folder, name), transcriptDir };
    });
  }
}

function changeTimeOf(folder: string): number | undefined {
  try {
    return statSync(folder).mtimeMs;
  } catch {
    return undefined; // most conversations start no workflow
  }
}

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return []; // not there yet; the next poll looks again
  }
}
