import { readBuildInfo } from './buildInfo';
import { hostApplication } from './hostApplication';

export type BuildVariant = 'stable' | 'dev';

let packagedVariant: BuildVariant | undefined;

/** Whether features that only developers may see are on. False wherever that cannot be decided. */
export function isDevBuild(): boolean {
  const application = hostApplication();
  if (!application) return false;
  return isDevBuildFor(application.isPackaged, application.isPackaged ? resolvePackagedVariant() : 'stable');
}

export function isDevBuildFor(isPackaged: boolean, variant: BuildVariant): boolean {
  return !isPackaged || variant === 'dev';
}

/** Meaningful only for a packaged program. Read once; a build that cannot prove to be "dev" is "stable". */
export function resolvePackagedVariant(): BuildVariant {
  packagedVariant ??= readBuildInfo()?.variant === 'dev' ? 'dev' : 'stable';
  return packagedVariant;
}
