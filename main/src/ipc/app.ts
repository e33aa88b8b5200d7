import type { LoggerLike } from '../../../shared/types/seams';
import { isPackaged, type Messaging, type ShellApp } from '../shell';
import { appVersion } from '../utils/buildInfo';
import { requestRelaunchOnQuit } from '../utils/relaunchIntent';
import { answering, answerRequests } from './requests';

export interface AppHandlerDeps {
  app: Pick<ShellApp, 'quit'>;
  logger: LoggerLike;
}

export function registerAppHandlers(
  messaging: Pick<Messaging, 'handle'>,
  { app, logger }: AppHandlerDeps,
): void {
  answerRequests(messaging, {
    'app:relaunch': () =>
      answering(logger, 'Failed to relaunch', () => {
        requestRelaunchOnQuit();
        app.quit();
        return { success: true };
      }),

    'version:get-info': async () => ({
      success: true,
      data: {
        version: appVersion(),
        platform: process.platform,
        arch: process.arch,
        ...(!isPackaged() && { buildVariant: 'dev' as const }),
      },
    }),
  });
}
