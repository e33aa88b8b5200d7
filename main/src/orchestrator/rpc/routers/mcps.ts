import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { z } from 'zod';
import { protectedProcedure, router } from '../procedures';

/** A tool server that the user has configured for Claude Code. */
export interface McpEntry {
  name: string;
  scope: 'global' | 'project';
  projectPath?: string;
  transport: string;
  /** The program's name or the address's origin. Arguments, headers and paths may hold keys. */
  target: string;
}

const serverSchema = z.object({
  type: z.string().optional(),
  command: z.string().optional(),
  url: z.string().optional(),
});

const serversSchema = z.record(z.string(), z.unknown()).catch({});

const settingsSchema = z.object({
  mcpServers: serversSchema,
  projects: z.record(z.string(), z.object({ mcpServers: serversSchema }).catch({ mcpServers: {} })).catch({}),
});

export const mcpsRouter = router({
  list: protectedProcedure.query(() => readMcpEntries()),
});

/** Empty when the agent's settings cannot be read. */
export async function readMcpEntries(): Promise<McpEntry[]> {
  try {
    const text = await readFile(join(homedir(), '.claude.json'), 'utf8');
    const { mcpServers, projects } = settingsSchema.parse(JSON.parse(text));
    return [
      ...entriesOf(mcpServers, { scope: 'global' }),
      ...Object.entries(projects).flatMap(([projectPath, project]) =>
        entriesOf(project.mcpServers, { scope: 'project', projectPath }),
      ),
    ];
  } catch {
    return []; // a missing or damaged file is an agent without tool servers
  }
}

function entriesOf(
  servers: Record<string, unknown>,
  place: Pick<McpEntry, 'scope' | 'projectPath'>,
): McpEntry[] {
  return Object.entries(servers).flatMap(([name, settings]) => {
    const server = serverSchema.safeParse(settings);
    if (!server.success) return [];
    const { type, command, url } = server.data;
    const target = command ? programOf(command) : originOf(url);
    return { name, ...place, transport: type ?? (url ? 'http' : 'stdio'), target };
  });
}

/** Some write a whole command line, keys included, where only the program belongs. */
function programOf(command: string): string {
  return basename(/^[^\s=]+(?=\s|$)/.exec(command.trim())?.[0] ?? '');
}

function originOf(url: string | undefined): string {
  return url && URL.canParse(url) ? new URL(url).origin : '';
}
