import type { Options } from '@anthropic-ai/claude-agent-sdk';
import { normalizeEffortSelection, sdkModelAndBetas } from '../../../../../shared/agents';
import { HALVORAN_MCP_SERVER_NAME } from '../../../../../shared/agents/agentToolNames';
import type { PermissionMode } from '../../../../../shared/types/permissionMode';
import type { Environment } from '../../../utils/spawnMarker';
import type { CliSpawnOptions } from '../cli/AbstractCliManager';
import { type McpServers, mcpDenyListSdkGuards } from './mcpServers';

export interface SpawnSettings {
  spawn: CliSpawnOptions;
  /** The concrete model; undefined leaves it to the agent. */
  model?: string;
  permissionMode: PermissionMode;
  systemPromptAppend?: string;
  mcpServers: McpServers;
  /** Names of tool servers that the session has switched off. */
  disabledMcps: readonly string[];
  /** Every plugin with its switch; undefined leaves them as the user has them. */
  enabledPlugins?: Record<string, boolean>;
  env: Environment;
  /** Takes the place of the project's own settings, tool servers and agents. */
  projectConfigRoot?: string;
  executable?: string;
}

/**
 * All that is fixed into an agent process when it starts, as plain data: when any of it changes, the next turn
 * needs a new process. What is left out of an option set is left to the agent's own defaults.
 */
export function fixedSdkOptions(settings: SpawnSettings): Options {
  const { spawn, systemPromptAppend: append } = settings;
  const { model, betas } = sdkModelAndBetas(settings.model);
  const effort = normalizeEffortSelection('claude', spawn.reasoningEffort);
  return {
    cwd: spawn.worktreePath,
    ...(model ? { model } : {}),
    ...(betas.length > 0 ? { betas } : {}),
    ...(effort ? { effort } : {}),
    // Without the preset the agent would start with an empty system prompt.
    systemPrompt: { type: 'preset', preset: 'claude_code', ...(append ? { append } : {}) },
    mcpServers: settings.mcpServers,
    env: settings.env,
    ...(settings.executable ? { pathToClaudeCodeExecutable: settings.executable } : {}),
    includePartialMessages: true,
    ...(spawn.isolation ? isolatedOptions(spawn) : ordinaryOptions(settings)),
  };
}

function ordinaryOptions({
  spawn,
  permissionMode,
  disabledMcps,
  enabledPlugins,
  projectConfigRoot,
}: SpawnSettings): Partial<Options> {
  const guards = mcpDenyListSdkGuards(disabledMcps);
  const disallowedTools = [...(guards.disallowedTools ?? []), ...(spawn.disallowedTools ?? [])];
  const settings = {
    ...(spawn.fastMode ? { fastMode: true } : {}),
    ...(enabledPlugins ? { enabledPlugins } : {}),
  };
  return {
    permissionMode,
    ...guards,
    ...(projectConfigRoot ? { projectConfigRoot } : {}),
    ...(disallowedTools.length > 0 ? { disallowedTools } : {}),
    // On the command line other users of the machine could read them.
    ...(Object.keys(settings).length > 0 ? { settings, settingsDelivery: 'initialize' } : {}),
  };
}

/** Reads no settings file, so that nothing which a worktree brings along reaches the agent. */
function isolatedOptions({ tools = [] }: CliSpawnOptions): Partial<Options> {
  return {
    permissionMode: 'default',
    tools: [...tools],
    allowedTools: [`mcp__${HALVORAN_MCP_SERVER_NAME}`],
    settingSources: [],
    plugins: [],
    strictMcpConfig: true,
  };
}
