import type { LoggerLike } from '../../../../shared/types/seams';
import { errorMessage } from '../../utils/errorMessage';
import { normalizePathSeparators } from '../../utils/pathSeparators';
import { listProcessTable } from '../../utils/processListing';
import { trimFolder } from './codexBrokerReaper';

const SERVER_MODULE = 'http.server';
const PROTOTYPE_FOLDER = '/prototype';

interface ListedProcess {
  pid: number;
  command: string;
}

export interface PrototypeServerReaperOptions {
  listProcesses?: () => Promise<ListedProcess[]>;
  /** May throw when the process is gone. */
  killPid?: (pid: number) => void;
  logger?: LoggerLike;
}

/**
 * Ends the servers that agents start, detached, to show the prototype of a run. Nothing here ever rejects: a server
 * that stays must not keep a run from ending.
 */
export class PrototypeServerReaper {
  constructor(private readonly options: PrototypeServerReaperOptions = {}) {}

  /** Those that serve the prototype in this folder. */
  async reapForRun(runArtifactsDir: string | undefined): Promise<void> {
    const folder = normalizePathSeparators(trimFolder(runArtifactsDir));
    if (!folder) {
      // Every server would match it.
      this.options.logger?.debug('[PrototypeServerReaper] empty runArtifactsDir — skipping reap');
      return;
    }
    const needle = `${folder}${PROTOTYPE_FOLDER}`;
    await this.endMatching('reapForRun', needle, (command) => command.includes(needle));
  }

  /** Those of every run below this folder. */
  async sweepOrphans(runsRoot: string | undefined): Promise<void> {
    const root = normalizePathSeparators(trimFolder(runsRoot));
    if (!root) return;
    await this.endMatching('sweepOrphans', root, (command) => {
      const at = command.indexOf(`${root}/`);
      return at >= 0 && command.includes(PROTOTYPE_FOLDER, at);
    });
  }

  private async endMatching(
    context: string,
    target: string,
    isMeant: (command: string) => boolean,
  ): Promise<void> {
    const {
      logger,
      listProcesses = listProcessTable,
      killPid = (pid) => process.kill(pid, 'SIGTERM'),
    } = this.options;
    let rows: ListedProcess[];
    try {
      rows = await listProcesses();
    } catch (error) {
      const detail = { context, target, error: errorMessage(error) };
      logger?.error('[PrototypeServerReaper] listing processes failed — skipping', detail);
      return;
    }
    let killed = 0;
    for (const { pid, command } of rows) {
      if (!command.includes(SERVER_MODULE) || !isMeant(normalizePathSeparators(command))) continue;
      try {
        killPid(pid);
        killed += 1;
        logger?.warn('[PrototypeServerReaper] killed leaked prototype server', { context, pid, target });
      } catch (error) {
        const detail = { context, pid, error: errorMessage(error) };
        logger?.debug('[PrototypeServerReaper] kill failed (already gone?) — continuing', detail);
      }
    }
    if (killed === 0)
      logger?.debug('[PrototypeServerReaper] no matching prototype servers', { context, target });
  }
}
