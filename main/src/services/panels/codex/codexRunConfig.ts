/** What Codex is told when one of its processes, threads or turns begins. */
import { normalizeEffortSelection } from '../../../../../shared/agents';
import {
  HALVORAN_MCP_SERVER_NAME,
  HALVORAN_MCP_TOOL_PREFIX,
} from '../../../../../shared/agents/agentToolNames';
import type { PermissionMode } from '../../../../../shared/types/permissionMode';
import { withoutAbsent } from '../../../../../shared/utils/withoutAbsent';
import { orchTokenEnv } from '../../../orchestrator/orchTokenRegistry';
import { runAsScriptRuntimeGuardEnv } from '../../../utils/scriptRuntime';
import { type Environment, stampSpawnMarker } from '../../../utils/spawnMarker';
import { resolveAgentModelAlias } from '../agentModelContext';
import type { CliSpawnOptions } from '../cli/AbstractCliManager';
import type { ChildIdentity } from '../cli/warmChildren';
import type { ToolServerAddress } from '../laneSeams';
import type { CodexAgentRoles } from './codexAgentRoles';

/** People decide about a tool call when they have the time. */
const TOOL_TIMEOUT_SECONDS = 7 * 24 * 60 * 60;

type Sandbox = 'read-only' | 'workspace-write' | 'danger-full-access';

/** What Codex may do by itself in each mode, and whether it asks for more. */
export const CODEX_PERMISSIONS: Record<
  PermissionMode,
  { sandbox: Sandbox; approvalPolicy: 'on-request' | 'never' }
> = {
  default: { sandbox: 'read-only', approvalPolicy: 'on-request' },
  acceptEdits: { sandbox: 'workspace-write', approvalPolicy: 'on-request' },
  auto: { sandbox: 'workspace-write', approvalPolicy: 'on-request' },
  dontAsk: { sandbox: 'danger-full-access', approvalPolicy: 'never' },
};

export interface CodexSpawn {
  identity: ChildIdentity;
  options: CliSpawnOptions;
  mode: PermissionMode;
  instructions?: string;
  toolServer: ToolServerAddress;
  /** To whom the agent can hand work. */
  roles?: CodexAgentRoles;
  /** By role, the model that it is bound to; null for a role with any model. */
  roleModels?: Record<string, string | null>;
  /** Whether the user trusts the settings that the repository brings for agents. */
  isTrusted: boolean;
}

/** Everything of ours in the environment of the process. The rest is as the user has it. */
export function buildCodexAppServerEnvironment({
  identity,
  options,
  toolServer,
}: CodexSpawn): Record<string, string> {
  const { runId, worktreePath, spawnKey } = identity;
  return stampSpawnMarker({ ...callbackEnv(runId, toolServer), ...options.laneEnv }, worktreePath, spawnKey);
}

/** Begins a thread and, with the id of an earlier one, takes it up again. */
export function buildCodexAppServerThreadConfiguration(spawn: CodexSpawn): Record<string, unknown> {
  const { identity, options, instructions, roles, isTrusted } = spawn;
  const { worktreePath } = identity;
  const { sandbox, approvalPolicy } = permissionsOf(spawn);
  return withoutAbsent({
    cwd: worktreePath,
    // With any other sandbox Codex would trust the repository from now on, for good and in its own terminal, too.
    // Each turn then names the sandbox that is meant.
    sandbox: isTrusted ? sandbox : 'read-only',
    approvalPolicy,
    approvalsReviewer: 'user',
    model: resolveAgentModelAlias('codex', options.model),
    developerInstructions: instructions,
    ephemeral: false,
    experimentalRawEvents: true,
    serviceTier: options.standardServiceTier ? 'default' : undefined,
    config: withoutAbsent({
      mcp_servers: { [HALVORAN_MCP_SERVER_NAME]: toolServerEntry(spawn) },
      agents: roles,
      features: featuresOf(options),
      web_search: options.isolation ? 'disabled' : undefined,
      projects: isTrusted ? { [worktreePath]: { trust_level: 'trusted' } } : undefined,
    }),
  });
}

export function buildCodexAppServerTurnOptions(spawn: CodexSpawn): Record<string, unknown> {
  const { options, isTrusted } = spawn;
  return withoutAbsent({
    model: resolveAgentModelAlias('codex', options.model),
    effort: normalizeEffortSelection('codex', options.reasoningEffort),
    sandboxPolicy: isTrusted ? undefined : SANDBOX_POLICIES[permissionsOf(spawn).sandbox],
  });
}

/** Each turn names its own, since it would go on with that of the turn before it. */
const SANDBOX_POLICIES: Record<Sandbox, object> = {
  'read-only': { type: 'readOnly', networkAccess: false },
  'workspace-write': {
    type: 'workspaceWrite',
    writableRoots: [],
    networkAccess: false,
    excludeTmpdirEnvVar: false,
    excludeSlashTmp: false,
  },
  'danger-full-access': { type: 'dangerFullAccess' },
};

/** In a read-only sandbox commands run without a question, so an isolated agent has no tools that run any. */
export const ISOLATED_FEATURES = {
  shell_tool: false,
  unified_exec: false,
  view_image: false,
  multi_agent: false,
  goals: false,
  apps: false,
  plugins: false,
  image_generation: false,
};

function featuresOf({ isolation, disableUserCodexPlugins }: CliSpawnOptions): object | undefined {
  if (isolation) return ISOLATED_FEATURES;
  return disableUserCodexPlugins ? { plugins: false } : undefined;
}

const permissionsOf = ({ mode, options }: CodexSpawn) =>
  CODEX_PERMISSIONS[options.isolation ? 'default' : mode];

function toolServerEntry({ identity, options, toolServer }: CodexSpawn): object {
  const { runId, worktreePath, spawnKey } = identity;
  const { bridgeScriptPath, nodeExecutablePath } = toolServer;
  const env = {
    ...callbackEnv(runId, toolServer),
    ...(options.mcpScope ? { HALVORAN_MCP_SCOPE: options.mcpScope } : {}),
    ...runAsScriptRuntimeGuardEnv(nodeExecutablePath),
  };
  const disabledTools = (options.disallowedTools ?? [])
    .filter((name) => name.startsWith(HALVORAN_MCP_TOOL_PREFIX))
    .map((name) => name.slice(HALVORAN_MCP_TOOL_PREFIX.length));
  return {
    command: nodeExecutablePath,
    args: [bridgeScriptPath],
    env: stampSpawnMarker(env, worktreePath, spawnKey),
    required: true,
    default_tools_approval_mode: 'approve',
    tool_timeout_sec: TOOL_TIMEOUT_SECONDS,
    ...(disabledTools.length > 0 ? { disabled_tools: disabledTools } : {}),
  };
}

/** By which the agent's processes reach the program, in the name of their run. */
function callbackEnv(runId: string, { orchSocketPath }: ToolServerAddress): Environment {
  return { HALVORAN_RUN_ID: runId, HALVORAN_ORCH_SOCKET: orchSocketPath, ...orchTokenEnv(runId) };
}
