/**
 * The plugins of Claude Code, from its own files. They are read anew each time, since people install plugins with
 * the tool itself; a file that is missing or damaged counts as an empty one.
 */
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { PluginEntry } from '../../../../shared/types/plugins';
import { isRecord } from '../../../../shared/utils/isRecord';

/** One entry for each place in which a plugin is installed. */
export function readPluginEntries(): PluginEntry[] {
  const enabled = readUserEnabledPluginsMap();
  return Object.entries(readMember('plugins/installed_plugins.json', 'plugins')).flatMap(([id, installs]) => {
    if (!Array.isArray(installs)) return [];
    const shared = { id, ...splitPluginId(id), enabled: enabled[id] === true };
    return installs.filter(isRecord).map(({ scope, version, lastUpdated, projectPath }) => ({
      ...shared,
      scope: textOr(scope, 'user'),
      version: textOr(version, 'unknown'),
      lastUpdated: textOr(lastUpdated, null),
      projectPath: textOr(projectPath, null),
    }));
  });
}

export function readInstalledPluginIds(): string[] {
  return [...new Set(readPluginEntries().map(({ id }) => id))];
}

function readUserEnabledPluginsMap(): Record<string, boolean> {
  const stored = Object.entries(readMember('settings.json', 'enabledPlugins'));
  return Object.fromEntries(stored.map(([id, value]) => [id, value === true]));
}

/**
 * What Claude Code is started with, so that a session has exactly the plugins that were chosen for it. Without a
 * choice it gets nothing, and the user's own settings count.
 */
export function buildExclusiveEnabledPluginsMap(
  selection: readonly string[] | null | undefined,
  installedIds: readonly string[],
): Record<string, boolean> | undefined {
  if (!selection) return undefined;
  return Object.fromEntries([
    ...installedIds.map((id) => [id, false] as const),
    ...selection.map((id) => [id, true] as const),
  ]);
}

function readMember(file: string, member: string): Record<string, unknown> {
  try {
    const content: unknown = JSON.parse(readFileSync(join(homedir(), '.claude', file), 'utf8'));
    const value = isRecord(content) ? content[member] : undefined;
    return isRecord(value) ? value : {};
  } catch {
    return {}; // somebody who has never used a plugin has no such file
  }
}

function splitPluginId(id: string): Pick<PluginEntry, 'name' | 'marketplace'> {
  const at = id.lastIndexOf('@');
  return at > 0 ? { name: id.slice(0, at), marketplace: id.slice(at + 1) } : { name: id, marketplace: '' };
}

function textOr<Otherwise>(value: unknown, otherwise: Otherwise): string | Otherwise {
  return typeof value === 'string' ? value : otherwise;
}
