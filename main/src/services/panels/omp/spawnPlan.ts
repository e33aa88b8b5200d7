import { join } from 'node:path';
import { normalizeEffortSelection } from '../../../../../shared/agents';
import type { PermissionMode } from '../../../../../shared/types/permissionMode';
import type { EffectiveAgent } from '../../../orchestrator/agents';
import { orchTokenEnv } from '../../../orchestrator/orchTokenRegistry';
import { loadMergedPermissionRules } from '../../../orchestrator/permissionRules';
import { type Environment, stampSpawnMarker } from '../../../utils/spawnMarker';
import { resolveAgentModelAlias } from '../agentModelContext';
import type { CliSpawnOptions } from '../cli/AbstractCliManager';
import { fingerprintOf } from '../cli/optionsFingerprint';
import { assertRequiredFlags } from '../cli/requiredFlags';
import type { ChildIdentity } from '../cli/warmChildren';
import type { ToolServerAddress } from '../laneSeams';
import {
  composePiConfigFiles,
  OMP_CONFIG_FILES_ENV,
  OMP_RAISED_DECISION_BUDGET_MS,
  ompFolder,
} from './configOverlay';
import { ENV_GATE_CONFIG, ENV_GATE_SENTINEL, ENV_ORCH_SOCKET, ENV_RUN_ID } from './gate/gateRuntime';
import { buildOmpGateConfig } from './gateConfig';
import { supportsConfigurableHandlerTimeout } from './ompVersion';
import { renderOmpAgentMarkdown } from './worktreeFiles';

export interface OmpExecutable {
  path: string;
  version: string;
}

/** Everything that decides about a turn before it has a process. */
export interface OmpSpawn {
  identity: ChildIdentity;
  options: CliSpawnOptions;
  mode: PermissionMode;
  instructions?: string;
  toolServer: ToolServerAddress;
  /** The session works in the user's own checkout, where none of our files belong. */
  isInPlace: boolean;
  roles: readonly EffectiveAgent[];
  executable: OmpExecutable;
  gatePath: string;
  /** Holds OMP's own file of each conversation of the panel. */
  sessionDir: string;
  environment: Environment;
  /** Settings of ours that OMP is to read, by path and content. */
  overlays: readonly { path: string; text: string }[];
  /** Whether the user trusts the settings that the repository brings for agents. */
  isTrusted: boolean;
}

export interface OmpSpawnPlan {
  args: string[];
  env: Record<string, string>;
  /** Where the gate proves that it stands. */
  sentinelPath: string;
  /** A process that was started with another one does not fit. */
  fingerprint: string;
}

/** The same for each turn of a conversation, as long as nobody changes a setting. */
export function buildOmpSpawnPlan(spawn: OmpSpawn): OmpSpawnPlan {
  const { identity, options, toolServer, environment, overlays, executable } = spawn;
  const { runId, worktreePath, spawnKey } = identity;
  const sentinelPath = join(ompFolder(), `gate-${fileSegment(spawnKey)}.json`);
  const hasRaisedTimeout = overlays.length > 0 && supportsConfigurableHandlerTimeout(executable.version);
  const gateConfig = buildOmpGateConfig({
    permissionMode: spawn.mode,
    disallowedTools: options.disallowedTools ?? [],
    rules: loadMergedPermissionRules(worktreePath),
    humanDecisionBudgetMs: hasRaisedTimeout ? OMP_RAISED_DECISION_BUDGET_MS : undefined,
  });
  const ours = {
    [ENV_RUN_ID]: runId,
    [ENV_ORCH_SOCKET]: toolServer.orchSocketPath,
    ...orchTokenEnv(runId),
    [ENV_GATE_CONFIG]: JSON.stringify(gateConfig),
    [ENV_GATE_SENTINEL]: sentinelPath,
    [OMP_CONFIG_FILES_ENV]: composePiConfigFiles(
      environment[OMP_CONFIG_FILES_ENV],
      ...overlays.map(({ path }) => path),
    ),
  };
  const env = stampSpawnMarker({ ...environment, ...ours, ...options.laneEnv }, worktreePath, spawnKey);
  const args = buildArguments(spawn);
  assertOmpSdkSpawnFlags(args);
  const roles = spawn.roles.map(renderOmpAgentMarkdown).sort();
  const { combined: fingerprint } = fingerprintOf({ args, env, roles, overlays, executable });
  return { args, env, sentinelPath, fingerprint };
}

/** Behind our gate OMP asks only about what that has let through, and gets its "yes" at once. */
export const OMP_APPROVAL_MODES: Record<PermissionMode, string> = {
  default: 'always-ask',
  acceptEdits: 'write',
  auto: 'write',
  dontAsk: 'yolo',
};

/** Without them OMP runs what it finds in the project, before there is a gate. */
export const DISCOVERY_LOCKDOWN = ['--no-extensions', '--no-skills'] as const;
export const OMP_REQUIRED_SPAWN_FLAGS = ['--approval-mode', ...DISCOVERY_LOCKDOWN] as const;
const OMP_SDK_REQUIRED_SPAWN_FLAGS = [...OMP_REQUIRED_SPAWN_FLAGS, '-e', '--session-dir'];

function buildArguments({
  options,
  mode,
  instructions,
  gatePath,
  sessionDir,
  isTrusted,
}: OmpSpawn): string[] {
  const model = resolveAgentModelAlias('omp', options.model);
  const effort = normalizeEffortSelection('omp', options.reasoningEffort);
  return [
    ...['--approval-mode', OMP_APPROVAL_MODES[mode]],
    ...DISCOVERY_LOCKDOWN,
    ...['-e', gatePath, '--session-dir', sessionDir],
    ...(isTrusted ? [] : ['--no-lsp']), // a repository names the programs for it
    ...(model ? ['--model', model] : []),
    ...(effort ? ['--thinking', effort] : []),
    ...(instructions ? ['--append-system-prompt', instructions] : []),
  ];
}

export function assertOmpSdkSpawnFlags(args: readonly string[]): void {
  assertRequiredFlags(
    args,
    OMP_SDK_REQUIRED_SPAWN_FLAGS,
    '[OMP] refusing to spawn: the omp-sdk argv',
    '-e loads the Halvoran gating extension, the only policy engine of an OMP session, and --session-dir scopes ' +
      'the session files the system owns',
  );
}

export function assertOmpRequiredSpawnFlags(args: readonly string[]): void {
  assertRequiredFlags(
    args,
    OMP_REQUIRED_SPAWN_FLAGS,
    '[OMP] refusing to spawn: buildCommandArgs',
    'This is the security invariant (explicit approval mode, discovery lockdown)',
  );
}

/** Never leaves the folder that it is a part of. */
export function fileSegment(id: string): string {
  return id.replace(/[^A-Za-z0-9._-]+/g, '-').replace(/^[.-]+/, '') || 'panel';
}
