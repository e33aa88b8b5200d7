/*
 * Turns a spawn request and its identity into the options for an agent process: settings and gates
 * supply the choices, and the environment and tool servers are merged in here. The system's own
 * tool server joins only if orchSocketPath was set before the options are composed. The composed
 * options can then be reduced to a fingerprint, which also covers the run's agents. The search
 * path is worked out separately, from the same script runtime that starts the tool server.
 */
import { isAbsolute } from 'node:path';
import type { Options } from '@anthropic-ai/claude-agent-sdk';
import { HALVORAN_MCP_SERVER_NAME } from '../../../../../shared/agents/agentToolNames';
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { resolveRunEffectiveAgents } from '../../../orchestrator/agents';
import { buildExclusiveEnabledPluginsMap } from '../../../orchestrator/integrations/claudePlugins';
import { orchTokenEnv } from '../../../orchestrator/orchTokenRegistry';
import { errorMessage } from '../../../utils/errorMessage';
import { findScriptRuntimeExecutable, runAsScriptRuntimeGuardEnv } from '../../../utils/scriptRuntime';
import { getShellPath } from '../../../utils/shellPath';
import { type Environment, SPAWN_MARKER_KEY_ENV, stampSpawnMarker } from '../../../utils/spawnMarker';
import type { CliSpawnOptions } from '../cli/AbstractCliManager';
import { fingerprintOf, type OptionsFingerprint } from '../cli/optionsFingerprint';
import { agentSearchPath } from '../cli/spawnPath';
import type { AgentGates } from './agentGates';
import type { AgentSettings } from './agentSettings';
import type { ClaudeCollaborators } from './claudeCollaborators';
import { halvoranMcpServer, type McpServers } from './mcpServers';
import { fixedSdkOptions } from './sdkOptions';
import type { SpawnIdentity } from './spawnIdentity';

export interface SpawnComposerDeps {
  db: DatabaseLike;
  settings: AgentSettings;
  gates: AgentGates;
  collaborators: Pick<ClaudeCollaborators, 'toolServerScript'>;
  logger: LoggerLike;
  systemEnvironment: () => Promise<Environment>;
  /**
   * A function, not a list: it is asked at each composition, so the plugin map need not rest on
   * what was installed at startup.
   */
  installedPluginIds: () => string[];
}

/** Puts together what an agent process is started with. */
export class SpawnComposer {
  /** Where agents reach the system's own tools; until it is known they have none. */
  orchSocketPath: string | null = null;
  /**
   * Holds the promise and not its result, so that callers who come while the lookup still runs
   * share it.
   */
  runtimePath: Promise<string> | null = null;

  constructor(private readonly deps: SpawnComposerDeps) {}

  /** Everything that cannot be changed once the process runs. */
  async composeFixedOptions(
    spawn: CliSpawnOptions,
    identity: SpawnIdentity,
    executable: string,
  ): Promise<Options> {
    const { settings, gates, systemEnvironment } = this.deps;
    const { runId, sessionId, spawnKey, worktreePath } = identity;
    // Plugins, switched-off tool servers and the config root follow the host session, while the
    // system prompt below is asked for with the spawn's own session id.
    const host = settings.hostSessionOf(sessionId, runId);
    const plugins = settings.resolveSessionEnabledPlugins(host);
    // On equal names the lane's value wins over the system's. The marker is stamped on the merged
    // result.
    const env = { ...(await systemEnvironment()), ...spawn.laneEnv };
    return fixedSdkOptions({
      spawn,
      model: settings.concreteModel(spawn.model),
      permissionMode: gates.modeForSpawn(spawn, runId),
      systemPromptAppend: settings.systemPromptAppend(sessionId, spawn.systemPromptAppend),
      mcpServers: await this.composeMcpServers(spawn, identity),
      disabledMcps: settings.resolveSessionDisabledMcps(host),
      enabledPlugins: buildExclusiveEnabledPluginsMap(plugins, this.deps.installedPluginIds()),
      env: stampSpawnMarker(env, worktreePath, spawnKey),
      projectConfigRoot: settings.configRootOf(host, worktreePath),
      executable,
    });
  }

  async composeMcpServers(
    spawn: CliSpawnOptions,
    { sessionId, runId, spawnKey }: SpawnIdentity,
  ): Promise<McpServers> {
    const { settings, collaborators } = this.deps;
    // Isolation keeps out the user's servers only; the system's own is still added below.
    const servers = spawn.isolation ? {} : settings.userMcpServers(settings.hostSessionOf(sessionId, runId));
    const script = collaborators.toolServerScript();
    // An empty path or script counts as none. Leaving here also spares the runtime lookup.
    if (!this.orchSocketPath || !script) return servers;
    const interpreter = await this.scriptRuntime();
    const env = {
      HALVORAN_RUN_ID: runId,
      [SPAWN_MARKER_KEY_ENV]: spawnKey,
      HALVORAN_ORCH_SOCKET: this.orchSocketPath,
      ...orchTokenEnv(runId),
      ...(spawn.mcpScope ? { HALVORAN_MCP_SCOPE: spawn.mcpScope } : {}),
      ...runAsScriptRuntimeGuardEnv(interpreter),
    };
    // Stands last, so a user's server of the same name cannot take the place of the system's own.
    return { ...servers, [HALVORAN_MCP_SERVER_NAME]: halvoranMcpServer({ interpreter, script, env }) };
  }

  fingerprint(options: Options, runId: string): OptionsFingerprint {
    // These four are left out because they belong to a single start: live objects and callbacks,
    // and the conversation to resume. Two starts that differ only in `resume` thus give the same
    // input.
    const { abortController: _a, resume: _r, hooks: _h, canUseTool: _c, ...fixed } = options;
    return fingerprintOf({ ...fixed, effectiveAgents: this.effectiveAgentsDigest(runId) });
  }

  /** Null when the agents cannot be told, which is no reason not to start. */
  effectiveAgentsDigest(runId: string): unknown[] | null {
    try {
      const agents = resolveRunEffectiveAgents(this.deps.db, runId, this.deps.logger);
      // The order in which agents are resolved must not count as a change: keys b, a and a, b both
      // give a, b.
      return agents.sort((one, other) => one.agentKey.localeCompare(other.agentKey));
    } catch {
      return null;
    }
  }

  /** The inherited PATH is too short in a program that was started from the desktop. */
  async spawnPath(): Promise<string> {
    try {
      const runtime = await this.scriptRuntime();
      // A bare command name such as "node" has no folder to put on the search path. Throwing leads
      // to the same warning and fallback as a failed lookup.
      if (!isAbsolute(runtime)) throw new Error(`"${runtime}" is in no folder`);
      return agentSearchPath(runtime, getShellPath());
    } catch (error) {
      this.deps.logger.warn(
        `[ClaudeCodeManager] could not resolve the script runtime for the spawn PATH; using the shell PATH alone: ${errorMessage(error)}`,
      );
      return getShellPath();
    }
  }

  scriptRuntime(): Promise<string> {
    this.runtimePath ??= findScriptRuntimeExecutable();
    return this.runtimePath;
  }
}
