import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '../../../shared/utils/isRecord';
import { hostApplication } from './hostApplication';
import { shippedFile } from './shippedFile';

/** What was written into the packaged program when it was built. Undefined for every other run. */
export function readBuildInfo(): Record<string, unknown> | undefined {
  const { isPackaged, resourcesPath } = hostApplication() ?? {};
  if (!isPackaged || !resourcesPath) return undefined;
  for (const path of buildInfoPaths(resourcesPath)) {
    const buildInfo = readRecord(path);
    if (buildInfo) return buildInfo;
  }
  return undefined;
}

/** Where the build information of a packaged program may lie, the likelier place first. */
function buildInfoPaths(resourcesPath: string): string[] {
  return [join(resourcesPath, 'buildInfo.json'), join(resourcesPath, 'app/main/dist/buildInfo.json')];
}

/** The version of the running program, as releases are numbered. */
export function appVersion(): string {
  const { version } = readBuildInfo() ?? readRecord(shippedFile('../../package.json')) ?? {};
  return typeof version === 'string' ? version : '0.0.0';
}

/** A missing or damaged file proves nothing; another place may hold a whole one. */
function readRecord(path: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(readFileSync(path, 'utf8'));
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
