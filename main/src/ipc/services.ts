import type { LoggerLike } from '../../../shared/types/seams';
import type { DatabaseService } from '../database';
import type { RpcContext } from '../orchestrator/rpc/context';
import type { ConfigManager } from '../services/configManager';
import type { Shell, ShellWindow } from '../shell';
import type { Logger } from '../utils/logger';

/**
 * Every long-lived service of the main process. A boot slot creates its members, and only later slots may
 * read them directly; what is created later still is read when it is needed.
 */
export interface AppServices {
  shell: Shell;
  /** Null between two windows. Never keep the answer. */
  getMainWindow: () => ShellWindow | null;
  /** What the RPC procedures may use. Each step adds what its feature answers with. */
  rpcContext: Partial<RpcContext>;
  configManager: ConfigManager;
  /** The log file itself. Everything but the entry takes `logger`. */
  logFile: Logger;
  logger: LoggerLike;
  databaseService: DatabaseService;
}

/** The record that the boot slots fill. Reading a service before its slot has run is a wiring fault. */
export function createAppServices(): AppServices {
  return new Proxy({} as AppServices, {
    get(services, name) {
      if (typeof name === 'symbol' || name in services) return Reflect.get(services, name);
      throw new Error(`The service "${name}" is read before it was created.`);
    },
  });
}
