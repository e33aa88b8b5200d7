/*
 * Answers the page's requests to restart the program and to tell which build is running, on what
 * system and with which data directory.
 */
import type { LoggerLike } from '../../../shared/types/seams';
import { isDemoBootActive } from '../services/demo/demoBoot';
import { resolveTelemetryCredentials } from '../services/telemetry/credentials';
import type { Messaging, ShellApp } from '../shell';
import { appVersion } from '../utils/buildInfo';
import { isDevBuild } from '../utils/buildVariant';
import { locateHalvoranDirectory } from '../utils/halvoranDirectory';
import { resolveHostSessionName } from '../utils/hostSession';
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
        // The wish to start again is noted before `quit`, so that it already stands when the
        // program begins to close.
        requestRelaunchOnQuit();
        app.quit();
        return { success: true };
      }),

    'version:get-info': async () => {
      // The page learns only whether reports and counts are sent, as two booleans, and never the
      // credentials themselves.
      const { sentryDsn, aptabaseAppKey } = resolveTelemetryCredentials();
      // Outside a dev build the last spread adds nothing, so `buildVariant` and `hostSession` are
      // absent from the answer.
      const data = {
        version: appVersion(),
        platform: process.platform,
        arch: process.arch,
        dataDirectory: locateHalvoranDirectory(),
        isDemo: isDemoBootActive(),
        sends: { errorReports: sentryDsn !== undefined, countsOfUse: aptabaseAppKey !== undefined },
        ...(isDevBuild() && { buildVariant: 'dev' as const, hostSession: resolveHostSessionName() }),
      };
      return { success: true, data };
    },
  });
}
