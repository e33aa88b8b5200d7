import { CLI_TOOLS, interactiveModelArg, normalizeEffortSelection } from '../../../../../../shared/agents';
import { HALVORAN_MCP_SERVER_NAME } from '../../../../../../shared/agents/agentToolNames';
import type { PermissionMode } from '../../../../../../shared/types/permissionMode';
import { mcpToolPattern } from '../../../../orchestrator/agents/mcpGrants';
import type { InlineHooks } from '../interactiveSettingsWriter';

/** A conversation by the agent's own id, which is chosen for it when it begins. */
export interface Conversation {
  id: string;
  isResumed: boolean;
}

export interface TerminalChoices {
  conversation: Conversation;
  hooks: InlineHooks;
  agentPermissionMode?: PermissionMode;
  /** Nobody is asked about anything. */
  isUngated: boolean;
  model?: string;
  reasoningEffort?: string;
  isUltracode: boolean;
  fastMode: boolean;
  /** Undefined leaves the agent's colours as the user has them. */
  theme?: 'light' | 'dark';
  /** Every plugin with its switch; undefined leaves them as the user has them. */
  enabledPlugins?: Record<string, boolean>;
  /** Names of tool servers that the session has switched off. */
  disabledMcps: readonly string[];
  /** Those that the agent finds by itself. */
  userMcps: readonly string[];
  disallowedTools: readonly string[];
  /** Tells how to start the tool server; undefined without one. */
  mcpConfigPath?: string;
  systemPromptAppend?: string;
  /** Empty opens the terminal without a turn. */
  prompt: string;
}

/** The command line of `claude` in a terminal. */
export function interactiveArguments(choices: TerminalChoices): string[] {
  const { conversation, agentPermissionMode, mcpConfigPath, systemPromptAppend, prompt } = choices;
  const model = interactiveModelArg(choices.model);
  const effort = normalizeEffortSelection('claude', choices.reasoningEffort);
  const denied = choices.disabledMcps
    .filter((name) => name !== HALVORAN_MCP_SERVER_NAME)
    .map((name) => mcpToolPattern(name));
  return [
    ...[conversation.isResumed ? '--resume' : '--session-id', conversation.id],
    ...(model ? ['--model', model] : []),
    ...(effort ? ['--effort', effort] : []),
    // Otherwise the user's own default would judge whatever gets past the gate.
    ...['--permission-mode', agentPermissionMode ?? 'default'],
    // It takes several values, and would take whatever follows.
    ...[...denied, ...choices.disallowedTools].map((tool) => `--disallowedTools=${tool}`),
    // So does this one. Only options may follow it, up to the "--".
    ...(mcpConfigPath ? ['--mcp-config', mcpConfigPath] : []),
    ...['--settings', JSON.stringify(inlineSettings(choices))],
    ...(systemPromptAppend ? ['--append-system-prompt', systemPromptAppend] : []),
    ...(prompt ? ['--', prompt] : []),
  ];
}

function inlineSettings(choices: TerminalChoices): object {
  const { hooks, enabledPlugins, isUltracode, fastMode, isUngated, userMcps, theme } = choices;
  const unasked = isUngated ? [...UNASKED_TOOLS, ...userMcps.map(mcpToolPattern)] : [];
  return {
    hooks,
    ...(enabledPlugins && { enabledPlugins }),
    ...(isUltracode && { ultracode: true }),
    ...(fastMode && { fastMode: true }),
    ...(theme && { theme }),
    permissions: { allow: [mcpToolPattern(HALVORAN_MCP_SERVER_NAME), ...unasked] },
  };
}

/** The agent knows a mode without any questions, but begins it with one, and refuses it to administrators. */
const UNASKED_TOOLS = [...CLI_TOOLS, 'NotebookEdit', 'Agent', 'Skill', 'Workflow'];
