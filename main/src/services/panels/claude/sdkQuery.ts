import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { query } from '@anthropic-ai/claude-agent-sdk';
import { assertAgentProviderAllowed } from '../../../../../shared/agents';
import { isExecutableFile } from '../../../utils/executables';
import { hostApplication } from '../../../utils/hostApplication';
import { findExecutableInPath } from '../../../utils/shellPath';

export type SdkQuery = typeof query;

let loading: Promise<SdkQuery> | undefined;

/**
 * The agent SDK, loaded once and only when it is needed. Throws at once, before there is a promise, while the
 * user has switched Claude off.
 */
export function loadSdkQuery(): Promise<SdkQuery> {
  assertAgentProviderAllowed('claude', 'this request to Claude');
  return loadUnguardedSdkQuery();
}

/** For spawns that have passed the guard of their manager, where the user can overrule it once. */
export function loadUnguardedSdkQuery(): Promise<SdkQuery> {
  loading ??= import('./claudeSdk').then((sdk) => sdk.query);
  loading.catch(() => {
    loading = undefined;
  });
  return loading;
}

export interface PackagedProgram {
  isPackaged?: boolean;
  resourcesPath?: string;
  exists?: (path: string) => boolean;
}

/**
 * The executable that ships with the packaged program; undefined otherwise. The packages beside or above the
 * program's resources are searched, as a file that can be started lies in no archive.
 */
export function resolveClaudeExecutablePath({
  isPackaged = hostApplication()?.isPackaged,
  resourcesPath = hostApplication()?.resourcesPath,
  exists = existsSync,
}: PackagedProgram = {}): string | undefined {
  if (!isPackaged || !resourcesPath) return undefined;
  const packageName = `@anthropic-ai/claude-agent-sdk-${process.platform}-${process.arch}`;
  const executable = process.platform === 'win32' ? 'claude.exe' : 'claude';
  return foldersUpFrom(resourcesPath)
    .map((folder) => join(folder, 'node_modules', packageName, executable))
    .find(exists);
}

/** For every query to Claude: the shipped executable, else the configured one, else the user's own `claude`. */
export function findClaudeExecutable(configuredPath?: string): string | undefined {
  const shipped = resolveClaudeExecutablePath();
  if (shipped) return shipped;
  if (configuredPath) return isExecutableFile(configuredPath) ? configuredPath : undefined;
  return findExecutableInPath('claude') ?? undefined;
}

function foldersUpFrom(folder: string): string[] {
  const parent = dirname(folder);
  return parent === folder ? [folder] : [folder, ...foldersUpFrom(parent)];
}
