/** What the gate of an OMP session is told, with every tool by the name that OMP gives it. */
import {
  HALVORAN_MCP_SERVER_NAME,
  HALVORAN_MCP_TOOL_NAMES,
} from '../../../../../shared/agents/agentToolNames';
import type { PermissionMode } from '../../../../../shared/types/permissionMode';
import { withoutAbsent } from '../../../../../shared/utils/withoutAbsent';
import type { PermissionRuleSet } from '../../../orchestrator/permissionRules';
import { locateHalvoranDirectory } from '../../../utils/halvoranDirectory';
import type { OmpGateConfig } from './gate/gatePolicy';

export const OMP_EDIT_TOOLS = ['write', 'edit', 'ast_edit'];
/** They neither change anything nor reach the network. */
export const OMP_AUTO_ALLOW_TOOLS = ['read', 'glob', 'grep', 'ast_grep', 'todo', 'yield', 'think'];

/** Other names only differ in their case. */
const CLAUDE_TO_OMP_TOOL_NAMES: Record<string, string> = {
  todowrite: 'todo',
  websearch: 'web_search',
  webfetch: 'fetch',
  ls: 'glob',
};

/** From the name by which everybody else knows the tool. */
export function toOmpToolName(rawName: string): string {
  const name = rawName.trim();
  const [, server, tool] = /^mcp__(.*?)(?:__(.*))?$/.exec(name) ?? [];
  if (server !== undefined) {
    return tool === undefined
      ? `mcp__${sanitizeMcpNamePart(server, 'server')}`
      : composeOmpMcpToolName(server, tool);
  }
  const lowerCase = name.toLowerCase();
  return CLAUDE_TO_OMP_TOOL_NAMES[lowerCase] ?? lowerCase;
}

/** As OMP does it. */
export function composeOmpMcpToolName(serverName: string, toolName: string): string {
  const server = sanitizeMcpNamePart(serverName, 'server');
  const tool = sanitizeMcpNamePart(toolName, 'tool');
  return `mcp__${server}_${tool.startsWith(`${server}_`) ? tool.slice(server.length + 1) : tool}`;
}

function sanitizeMcpNamePart(name: string, fallback: string): string {
  const letters = name
    .toLowerCase()
    .replace(/[^a-z_]+/g, '_')
    .replace(/_+/g, '_');
  return letters.replace(/^_|_$/g, '') || fallback;
}

export const halvoranOmpMcpToolNames = (): string[] =>
  HALVORAN_MCP_TOOL_NAMES.map((name) => composeOmpMcpToolName(HALVORAN_MCP_SERVER_NAME, name));

export interface GateWishes {
  permissionMode: PermissionMode;
  disallowedTools: readonly string[];
  rules: PermissionRuleSet;
  /** Only when OMP waits for the gate that long. */
  humanDecisionBudgetMs?: number;
}

export function buildOmpGateConfig(wishes: GateWishes): OmpGateConfig {
  const { permissionMode, disallowedTools, rules, humanDecisionBudgetMs } = wishes;
  return withoutAbsent({
    permissionMode,
    disallowedTools: disallowedTools.map(toOmpToolName),
    denyTaskTool: false, // sub-agents pass the same gate
    halvoranMcpToolNames: halvoranOmpMcpToolNames(),
    autoAllowTools: OMP_AUTO_ALLOW_TOOLS,
    editTools: OMP_EDIT_TOOLS,
    rules,
    dataFolder: locateHalvoranDirectory(),
    humanDecisionBudgetMs,
  });
}
