import type { AppServices } from '../ipc/services';
import { RunQueueRegistry } from '../orchestrator/runQueueRegistry';
import type { BootHooks } from './bootStep';

declare module '../ipc/services' {
  interface AppServices {
    /** Where everybody who changes a run takes their turn. */
    runQueues: RunQueueRegistry;
  }
}

export function createRunQueues(services: AppServices): BootHooks {
  const runQueues = new RunQueueRegistry();
  services.runQueues = runQueues;
  return { settle: () => runQueues.drainAll() };
}
