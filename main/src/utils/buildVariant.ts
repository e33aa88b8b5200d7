import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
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
  packagedVariant ??= readVariant(hostApplication()?.resourcesPath);
  return packagedVariant;
}

/** Where the build information of a packaged program may lie, the likelier place first. */
export function buildInfoPaths(resourcesPath: string): string[] {
  return [join(resourcesPath, 'buildInfo.json'), join(resourcesPath, 'app/main/dist/buildInfo.json')];
}

function readVariant(resourcesPath: string | undefined): BuildVariant {
  for (const path of resourcesPath ? buildInfoPaths(resourcesPath) : []) {
    if (!existsSync(path)) continue;
    try {
      const buildInfo: { variant?: unknown } | null = JSON.parse(readFileSync(path, 'utf8'));
      return buildInfo?.variant === 'dev' ? 'dev' : 'stable';
    } catch {
      // A damaged file proves nothing; the other place may hold a whole one.
    }
  }
  return 'stable';
}
