import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { applyModelAvailabilityFallback } from '../../../../../shared/agents';
import { isPermissionMode, type PermissionMode } from '../../../../../shared/types/permissionMode';
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { DEFAULT_PERMISSION_MODE } from '../../../../../shared/types/sessionDefaults';
import { parseStringArrayColumn } from '../../../../../shared/utils/parseStringArrayColumn';
import type { DbSession, Project } from '../../../database';
import { isFolderTrusted } from '../../../orchestrator/permissionRules';
import { getHalvoranSubdirectory } from '../../../utils/halvoranDirectory';
import { OWNER_ONLY_FOLDER } from '../../../utils/ownerOnly';
import type { ConfigManager } from '../../configManager';
import { isModelUsable } from '../../modelAvailabilityService';
import { isTrustedInClaude } from '../../projectTrust';
import { agentInstructions } from '../agentInstructions';
import { resolveAgentModelAlias } from '../agentModelContext';
import type { CliSessionRegistry } from '../cli/AbstractCliManager';
import type { ClaudeCollaborators } from './claudeCollaborators';
import { McpConfigFiles, type McpServers, userMcpServers } from './mcpServers';
import { ownerSessionOf, storedPermissions } from './sessionPermissions';

/** What the lane asks of the session registry. Workflow runs have no session of their own. */
export interface ClaudeSessionRegistry extends CliSessionRegistry {
  getDbSession(sessionId: string): DbSession | undefined;
  /** The conversation that the panel shows, by the agent's own id. */
  getPanelClaudeSessionId(panelId: string): string | undefined;
  getProjectById(projectId: number): Pick<Project, 'path' | 'system_prompt'> | undefined;
}

export interface AgentSettingsDeps {
  db: DatabaseLike;
  sessions: ClaudeSessionRegistry;
  config?: ConfigManager;
  collaborators: Pick<ClaudeCollaborators, 'designBriefing' | 'ideaBriefing'>;
  logger: LoggerLike;
}

/** Holds a folder for each project that is not trusted, with nothing in it but files of ours. */
export const agentConfigFolder = (): string => getHalvoranSubdirectory('agent-config');

/** What a session, its project and the user's settings say about an agent. All of it is read anew each time. */
export class AgentSettings {
  readonly mcpFiles = new McpConfigFiles();

  constructor(private readonly deps: AgentSettingsDeps) {}

  /** Undefined leaves the choice to the agent. */
  concreteModel(selection: string | undefined): string | undefined {
    return applyModelAvailabilityFallback(resolveAgentModelAlias('claude', selection), isModelUsable);
  }

  systemPromptAppend(sessionId: string, ofSpawn: string | undefined): string | undefined {
    const { sessions, config, collaborators } = this.deps;
    return agentInstructions({ sessions, config, ...collaborators }, sessionId, ofSpawn);
  }

  /** The session whose settings hold for a run; null when there is none. */
  resolveOwnerSessionId(gateRunId: string): string | null {
    return ownerSessionOf(this.deps.db, gateRunId);
  }

  /** The session whose tools and plugins count: a workflow run has those of the session that hosts it. */
  hostSessionOf(sessionId: string, runId: string): string {
    if (this.deps.sessions.getDbSession(sessionId)) return sessionId;
    return this.resolveOwnerSessionId(runId) ?? sessionId;
  }

  readLiveSessionMode(ownerSessionId: string | null): PermissionMode {
    const mode = storedPermissions(this.deps.db, ownerSessionId)?.agent_permission_mode;
    return isPermissionMode(mode) ? mode : (this.defaultMode() ?? DEFAULT_PERMISSION_MODE);
  }

  /** Whether the session has given up being asked, which outranks its mode. */
  isUngated(ownerSessionId: string | null): boolean {
    return storedPermissions(this.deps.db, ownerSessionId)?.permission_mode === 'ignore';
  }

  /** The mode for a spawn of the session's chat; undefined when nobody is to be asked at all. */
  resolveSessionAgentPermissionMode(
    sessionId: string,
    legacyMode?: string | null,
  ): PermissionMode | undefined {
    if (legacyMode === 'ignore') return undefined;
    const mode = this.deps.sessions.getDbSession(sessionId)?.agent_permission_mode;
    return isPermissionMode(mode) ? mode : this.defaultMode();
  }

  resolveSessionDisabledMcps(sessionId: string): string[] {
    return (
      parseStringArrayColumn(this.deps.sessions.getDbSession(sessionId)?.disabled_mcp_servers_json) ?? []
    );
  }

  /** Undefined when the session has made no selection, or none that can be read. */
  resolveSessionEnabledPlugins(sessionId: string): string[] | undefined {
    return parseStringArrayColumn(this.deps.sessions.getDbSession(sessionId)?.enabled_plugins_json);
  }

  userMcpServers(sessionId: string): McpServers {
    const { sessions, logger } = this.deps;
    const session = sessions.getDbSession(sessionId);
    const projectPath = session && sessions.getProjectById(session.project_id)?.path;
    const disabled = this.resolveSessionDisabledMcps(sessionId);
    return userMcpServers({ files: this.mcpFiles, projectPath, disabled, logger });
  }

  /**
   * The folder that stands in for the project where agents look for settings, tool servers and other agents; undefined
   * in a project that the user trusts. These files start programs and can send the user's key to another address. In
   * a terminal the agent asks about the folder first, here it would not.
   */
  configRootOf(sessionId: string, worktreePath: string): string | undefined {
    const { sessions } = this.deps;
    const project = sessions.getDbSession(sessionId)?.project_id;
    const projectPath = project === undefined ? worktreePath : sessions.getProjectById(project)?.path;
    if (isFolderTrusted(worktreePath) || isTrustedInClaude(projectPath ?? worktreePath)) return undefined;
    const folder = join(agentConfigFolder(), String(project ?? 'none'));
    mkdirSync(folder, OWNER_ONLY_FOLDER);
    return folder;
  }

  /** The page's own looks are "paper", "light" and "dark". */
  terminalTheme(): 'light' | 'dark' | undefined {
    const theme = this.deps.config?.getConfig().theme;
    return theme ? (theme === 'dark' ? 'dark' : 'light') : undefined;
  }

  private defaultMode(): PermissionMode | undefined {
    return this.deps.config?.getDefaultAgentPermissionMode();
  }
}
