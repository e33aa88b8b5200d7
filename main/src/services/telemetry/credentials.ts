import type { TelemetryEnvironment } from '../../../../shared/types/bugReport';
import { readBuildInfo } from '../../utils/buildInfo';
import { hostApplication } from '../../utils/hostApplication';
import { filledText } from '../settings';

/** A service without its credential is off. The sources hold none; they are put in when a release is built. */
export interface TelemetryCredentials {
  /** Where error reports and bug reports go. */
  sentryDsn?: string;
  aptabaseAppKey?: string;
  environment: TelemetryEnvironment;
}

export function resolveTelemetryCredentials(): TelemetryCredentials {
  const isPackaged = hostApplication()?.isPackaged === true;
  const buildInfo = readBuildInfo();
  return {
    sentryDsn: filledText(isPackaged ? buildInfo?.sentryDsn : process.env.SENTRY_DSN),
    aptabaseAppKey: filledText(buildInfo?.aptabaseAppKey),
    environment: environmentFromBuildInfo(isPackaged, buildInfo),
  };
}

export function environmentFromBuildInfo(
  isPackaged: boolean,
  buildInfo: Record<string, unknown> | undefined,
): TelemetryEnvironment {
  const stamped = buildInfo?.environment;
  return isPackaged && (stamped === 'stable' || stamped === 'dev') ? stamped : 'local';
}
