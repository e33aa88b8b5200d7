import type { LoggerLike } from '../../../shared/types/seams';
import { createConfigOps } from '../ipc/config';
import type { AppServices } from '../ipc/services';
import { makeLoggerLike } from '../orchestrator/loggerLike';
import { ConfigManager } from '../services/configManager';
import { isDemoBootActive } from '../services/demo/demoBoot';
import { Logger } from '../utils/logger';

declare module '../ipc/services' {
  interface AppServices {
    configManager: ConfigManager;
    /** The log file itself. Everything but the entry takes `logger`. */
    logFile: Logger;
    logger: LoggerLike;
  }
}

/** The log file asks the settings how much to keep, and the settings report to the log. */
export async function createSettingsAndLogger(services: AppServices): Promise<void> {
  services.logFile = new Logger({ isVerbose: () => services.configManager.getConfig().verbose === true });
  services.logger = makeLoggerLike(services.logFile);
  services.configManager = new ConfigManager(services.logger, isDemoBootActive);
  await services.configManager.initialize();
  services.rpcContext.configOps = createConfigOps(services);
  services.rpcContext.getForcedSubstrate = () => services.configManager.getForcedSubstrate();
}
