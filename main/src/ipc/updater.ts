/*
 * Connects the page's three update requests to the updater. Checking and installing are answered
 * once the updater is done, while a download is only started here.
 */
import type { LoggerLike } from '../../../shared/types/seams';
import type { AppUpdater } from '../services/appUpdater';
import type { Messaging } from '../shell';
import { inBackground } from '../utils/background';
import { answering, answerRequests } from './requests';

export interface UpdaterHandlerDeps {
  appUpdater: Pick<AppUpdater, 'check' | 'download' | 'install'>;
  logger: LoggerLike;
}

/** How a download goes, the page hears on "updater:event". */
export function registerUpdaterHandlers(
  messaging: Pick<Messaging, 'handle'>,
  { appUpdater, logger }: UpdaterHandlerDeps,
): void {
  answerRequests(messaging, {
    'updater:check': () =>
      answering(logger, 'Failed to check for updates', async () => ({
        success: true,
        data: await appUpdater.check(),
      })),
    'updater:download': async () => {
      // Not awaited, so the success below says that the download was started and not that it
      // worked. A later failure can no longer change this answer.
      inBackground('[IPC] Downloading an update', logger, () => appUpdater.download());
      return { success: true };
    },
    'updater:install': () => answering(logger, 'Failed to install the update', () => appUpdater.install()),
  });
}
