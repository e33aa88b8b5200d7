import type { LoggerLike } from '../../../../shared/types/seams';
import { isOrphanedWorker } from '../../../../shared/utils/testConcurrency';
import { every } from '../../utils/background';
import { collectProcessTree, type PsCommandRow } from '../../utils/processes/processTable';

export const TEST_WORKER_ORPHAN_SWEEP_INTERVAL_MS = 5 * 60_000;

export interface TestWorkerOrphanReaperOptions {
  /** Of these alone anything may be ended: whoever tests on this machine has workers, too. */
  listProcesses: () => Promise<PsCommandRow[]>;
  killPid?: (pid: number) => void;
  logger: LoggerLike;
}

/** Ends workers of test runs whose root has died. They would wait for work for ever. */
export class TestWorkerOrphanReaper {
  private stopSweeping: (() => void) | undefined;

  constructor(private readonly options: TestWorkerOrphanReaperOptions) {}

  start(): void {
    this.stopSweeping ??= every(TEST_WORKER_ORPHAN_SWEEP_INTERVAL_MS, this.options.logger, () =>
      this.sweep(),
    );
  }

  stop(): void {
    this.stopSweeping?.();
    this.stopSweeping = undefined;
  }

  /** Never rejects. */
  async sweep(): Promise<void> {
    const { listProcesses, killPid = (pid) => process.kill(pid, 'SIGKILL'), logger } = this.options;
    const rows = await listProcesses().catch(() => []);
    const orphans = rows.filter(({ command, ppid }) => isOrphanedWorker(command, ppid)).map(({ pid }) => pid);
    if (orphans.length === 0) return;
    for (const pid of collectProcessTree(orphans, rows)) {
      try {
        killPid(pid);
      } catch {
        // It ended by itself.
      }
    }
    logger.info('[TestWorkerOrphanReaper] ended workers of dead test runs', { pids: orphans });
  }
}
