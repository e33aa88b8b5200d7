/**
 * The tool servers that an agent gets: the user's own for the project, without those that the session has
 * switched off, and the system's, which nothing switches off.
 */
import { readFileSync, type Stats, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { McpServerConfig, Options } from '@anthropic-ai/claude-agent-sdk';
import { HALVORAN_MCP_SERVER_NAME } from '../../../../../shared/agents/agentToolNames';
import type { LoggerLike } from '../../../../../shared/types/seams';
import { isRecord } from '../../../../../shared/utils/isRecord';

export const MCP_CONFIG_CACHE_MAX = 64;

export type McpServers = Record<string, McpServerConfig>;

interface CachedFile {
  mtimeMs: number;
  size: number;
  ino: number;
  raw: string;
  parsed: unknown;
}

/** Reads configuration files on every spawn, and parses them only when they have changed. */
export class McpConfigFiles {
  readonly cache = new Map<string, CachedFile>();

  /** Undefined when there is no such file; throws when it is malformed. The answer is shared and frozen. */
  read(path: string): unknown {
    const found = statSync(path, { throwIfNoEntry: false });
    const cached = this.cache.get(path);
    if (!found) {
      this.cache.delete(path);
      return undefined;
    }
    if (cached && isSameFile(cached, found)) return cached.parsed;

    const raw = readFileSync(path, 'utf8');
    const { mtimeMs, size, ino } = found;
    const parsed = cached?.raw === raw ? cached.parsed : this.parse(path, raw);
    const [oldest] = this.cache.keys();
    if (!cached && oldest !== undefined && this.cache.size >= MCP_CONFIG_CACHE_MAX) this.cache.delete(oldest);
    this.cache.set(path, { mtimeMs, size, ino, raw, parsed });
    return parsed;
  }

  private parse(path: string, raw: string): unknown {
    try {
      return deepFreeze(JSON.parse(raw));
    } catch (error) {
      this.cache.delete(path);
      throw error;
    }
  }
}

export interface UserServersQuestion {
  files: McpConfigFiles;
  /** The project's own checkout, under which the user's settings know it. */
  projectPath?: string;
  /** Names that the session has switched off. */
  disabled: readonly string[];
  logger?: LoggerLike;
}

/** What the user has set up for the project. A malformed file counts as an empty one. */
export function userMcpServers({ files, projectPath, disabled, logger }: UserServersQuestion): McpServers {
  const read = (path: string): Record<string, unknown> => {
    try {
      const value = files.read(path);
      return isRecord(value) ? value : {};
    } catch (error) {
      logger?.warn(`[ClaudeCodeManager] skipping the malformed MCP configuration ${path}: ${String(error)}`);
      return {};
    }
  };
  const settings = read(join(homedir(), '.claude.json'));
  const projects = isRecord(settings['projects']) ? settings['projects'] : {};
  const project = projectPath === undefined ? undefined : projects[projectPath];
  const ofProject = isRecord(project) ? project : {};
  const servers = { ...serversIn(settings), ...serversIn(ofProject) };

  // With a server switched off the agent loads none by itself, so the project's shared file is read here.
  if (projectPath !== undefined && switchedOff(disabled).length > 0) {
    const approved = ofProject['enabledMcpjsonServers'];
    for (const [name, server] of Object.entries(serversIn(read(join(projectPath, '.mcp.json'))))) {
      if (Array.isArray(approved) && approved.includes(name)) servers[name] ??= server;
    }
  }
  for (const name of switchedOff(disabled)) delete servers[name];
  return servers;
}

export interface OwnServer {
  interpreter: string;
  script: string;
  env: Record<string, string>;
}

export function halvoranMcpServer({ interpreter, script, env }: OwnServer): McpServerConfig {
  return { type: 'stdio', command: interpreter, args: [script], env };
}

/** Keeps the agent from finding a switched-off server by itself. Nothing when none is switched off. */
export function mcpDenyListSdkGuards(
  disabled: readonly string[],
): Pick<Options, 'strictMcpConfig' | 'disallowedTools'> {
  const names = switchedOff(disabled);
  if (names.length === 0) return {};
  return { strictMcpConfig: true, disallowedTools: names.map((name) => `mcp__${name}`) };
}

function switchedOff(disabled: readonly string[]): string[] {
  return disabled.filter((name) => name !== HALVORAN_MCP_SERVER_NAME);
}

function serversIn(settings: Record<string, unknown>): McpServers {
  const servers = isRecord(settings['mcpServers']) ? settings['mcpServers'] : {};
  // The agent judges each entry by itself, but an entry that is no object would end its start.
  return Object.fromEntries(Object.entries(servers).filter(([, server]) => isRecord(server))) as McpServers;
}

function isSameFile(cached: CachedFile, found: Stats): boolean {
  return cached.mtimeMs === found.mtimeMs && cached.size === found.size && cached.ino === found.ino;
}

function deepFreeze<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null) return value;
  Object.values(value).forEach(deepFreeze);
  return Object.freeze(value);
}
