import { existsSync, readdirSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { AGENT_PROVIDERS, type AgentProvider, isAgentProviderAllowed } from '../../../../shared/agents';
import { isRecord } from '../../../../shared/utils/isRecord';
import type { DatabaseService, Project } from '../../database';
import { isWithin } from '../../utils/isWithin';
import { McpConfigFiles } from '../panels/claude/mcpServers';

type TrustRecords = Pick<DatabaseService, 'getSessionByWorktreePath' | 'getProject' | 'getAllProjects'>;

/** Whether the user trusts the agent settings of the project that a folder belongs to. */
export function isInTrustedProject(records: TrustRecords, folder: string): boolean {
  return findOwner(records, folder)?.permission_trust === 'trusted';
}

function findOwner(records: TrustRecords, folder: string): Project | undefined {
  const session = records.getSessionByWorktreePath(folder);
  if (session) return records.getProject(session.project_id);
  const projects = records.getAllProjects();
  return projects.find(({ path }) => path === folder) ?? projects.find(({ path }) => isWithin(folder, path));
}

const claudeFiles = new McpConfigFiles();

/** Whether the user has told Claude Code itself, in a terminal, to trust the folder or one around it. */
export function isTrustedInClaude(folder: string): boolean {
  let projects: unknown;
  try {
    const settings = claudeFiles.read(join(homedir(), '.claude.json'));
    projects = isRecord(settings) ? settings['projects'] : undefined;
  } catch {
    return false; // damaged, and then nobody is trusted
  }
  if (!isRecord(projects)) return false;
  return Object.entries(projects).some(
    ([path, told]) => isRecord(told) && told['hasTrustDialogAccepted'] === true && isWithin(folder, path),
  );
}

/** Folders in `.claude` whose files tell agents what to do, and may name programs to run with it. */
const AGENT_FOLDERS = ['agents', 'commands', 'skills', 'workflows'];

/** Whether a repository brings more for agents than rules about their permissions. */
export function bringsAgentSettings(projectPath: string): boolean {
  const ofClaude = join(projectPath, '.claude');
  const settings = ['settings.json', 'settings.local.json'].flatMap((file) => {
    try {
      const found = claudeFiles.read(join(ofClaude, file));
      return isRecord(found) ? Object.keys(found) : [];
    } catch {
      return []; // nobody can use a damaged one
    }
  });
  return (
    existsSync(join(projectPath, '.mcp.json')) ||
    settings.some((name) => name !== 'permissions' && name !== '$schema') ||
    AGENT_FOLDERS.some((folder) =>
      namesIn(join(ofClaude, folder)).some((name) => !name.startsWith('halvoran-')),
    )
  );
}

/**
 * Where the other agents look for settings of a repository. Each can name programs that are started with them. OMP also
 * obeys what is meant for other tools.
 */
const PLACES_OF: Partial<Record<AgentProvider, readonly string[]>> = {
  codex: ['.codex'],
  omp: [
    ...['.omp', '.claude/mcp.json', '.claude/tools', '.codex', '.cursor/mcp.json', '.gemini/settings.json'],
    ...['.vscode/mcp.json', '.windsurf', 'opencode.json', 'ssh.json', '.ssh.json'],
    ...['json', 'yaml', 'yml'].flatMap((ending) => [`lsp.${ending}`, `.lsp.${ending}`]),
  ],
  pi: ['.pi'],
};

/** Whether a repository brings settings for one of them that the user lets work. */
export function bringsSettingsOfOthers(projectPath: string): boolean {
  return AGENT_PROVIDERS.some(
    (provider) =>
      isAgentProviderAllowed(provider) &&
      PLACES_OF[provider]?.some((place) => holdsSomething(join(projectPath, place))),
  );
}

/** An empty folder says nothing. */
function holdsSomething(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isFile() || namesIn(path).length > 0;
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // most repositories have none
  }
}
