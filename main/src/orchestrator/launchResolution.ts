/**
 * What a new run takes from its launch, its variant, its workflow and the settings. For each question the first of
 * these that has an answer decides; what stands there and means nothing is passed over.
 */
import {
  AGENT_PROVIDER_LABELS,
  AGENT_PROVIDERS,
  type AgentProvider,
  type AgentProviderAccess,
  AgentProviderDisabledError,
  type AgentRuntime,
  assertProviderRuntimeConsistent,
  DEFAULT_AGENT_PROVIDER,
  isAgentProvider,
  isAgentRuntime,
  isWorkflowLaunchableRuntime,
  normalizeAgentModelSelection,
  PROVIDER_DEFAULT_RUNTIME,
  providerForRuntime,
  RUNTIMES_OF,
  resolveAgentProviderAccess,
  type StoredProviderAccess,
  type WorkflowLaunchableRuntime,
} from '../../../shared/agents';
import {
  type CliSubstrate,
  DEFAULT_EXECUTION_MODEL,
  DEFAULT_SUBSTRATE,
  type ExecutionModel,
  isCliSubstrate,
  isExecutionModel,
  isExecutionModelAvailable,
} from '../../../shared/types/executionModel';
import { isPermissionMode, type PermissionMode } from '../../../shared/types/permissionMode';
import type { Workflow } from '../../../shared/types/workflowRows';
import { QUICK_WORKFLOW_NAME } from '../../../shared/types/workflows';

/** The getters of the settings that launches ask. A missing one has no answer. */
export interface LaunchSettings {
  getDefaultAgentPermissionMode?(): PermissionMode;
  getDefaultSubstrate?(): CliSubstrate;
  getQuickSessionDefaultSubstrate?(): CliSubstrate;
  getDefaultExecutionModel?(): ExecutionModel;
  /** Outranks what the launch itself asks for. */
  getForcedSubstrate?(): CliSubstrate | null;
  isDemoMode?(): boolean;
  getAgentProviderAccess?(): StoredProviderAccess;
}

/** Values of the page and of old records: any text may stand in them. */
export interface LaunchChoices {
  requestedAgentProvider?: string | null;
  requestedAgentRuntime?: string | null;
  requestedModel?: string | null;
  requestedExecutionModel?: string | null;
  variantAgentProvider?: string | null;
  variantAgentRuntime?: string | null;
  variantModel?: string | null;
  variantExecutionModel?: string | null;
  /** The launch is refused where it would get a terminal. */
  requireSdkSubstrate?: boolean;
}

export interface LaunchRequest {
  workflow: Pick<Workflow, 'name' | 'permission_mode'>;
  substrate?: string | null;
  permissionMode?: string | null;
  choices: LaunchChoices;
  settings: LaunchSettings;
  env: Record<string, string | undefined>;
}

export interface ResolvedLaunch extends ResolvedAgent {
  permissionMode: PermissionMode;
  substrate: CliSubstrate;
  /** Before the runtime mix of the workflow has its say. */
  executionModel: ExecutionModel;
}

interface ResolvedAgent {
  provider: AgentProvider;
  runtime: WorkflowLaunchableRuntime;
  /** Null for the agent tool's own default. */
  model: string | null;
}

/** Throws where the launch cannot be; nothing is written. */
export function resolveLaunch(request: LaunchRequest): ResolvedLaunch {
  const { workflow, settings, choices, env } = request;
  const isQuick = workflow.name === QUICK_WORKFLOW_NAME;
  const isDemo = settings.isDemoMode?.() ?? false;
  const wanted = resolveSubstrate({
    forcedSubstrate: isDemo ? 'sdk' : settings.getForcedSubstrate?.(),
    requestedSubstrate: request.substrate,
    defaultSubstrate: isQuick
      ? settings.getQuickSessionDefaultSubstrate?.()
      : settings.getDefaultSubstrate?.(),
    env,
  });
  const agent = isDemo ? DEMO_AGENT : resolveAgent(choices, wanted, settings);
  const canTerminalCarryRun = isWorkflowLaunchableRuntime(RUNTIMES_OF[agent.provider].interactive);
  const substrate = canTerminalCarryRun ? wanted : 'sdk';
  if (choices.requireSdkSubstrate && substrate !== 'sdk') {
    throw new Error('WorkflowRegistry.createRun: this launch requires the SDK substrate, not a terminal');
  }
  return {
    ...agent,
    substrate,
    permissionMode: resolvePermissionMode(request),
    // A script of the demo plays a whole workflow in one turn.
    executionModel: isQuick || isDemo ? 'orchestrated' : resolveExecutionModel(request, substrate),
  };
}

/** Scripted, so it runs whatever the user has switched off. */
const DEMO_AGENT: ResolvedAgent = { provider: 'claude', runtime: 'claude-sdk', model: null };

function resolvePermissionMode({ permissionMode, workflow, settings }: LaunchRequest): PermissionMode {
  const ladder = [
    permissionMode,
    workflow.permission_mode === 'default' ? undefined : workflow.permission_mode, // says nothing
    settings.getDefaultAgentPermissionMode?.(),
  ];
  return ladder.find(isPermissionMode) ?? 'default';
}

export interface SubstrateChoice {
  /** Outranks everything, the user's own request included. */
  forcedSubstrate?: unknown;
  requestedSubstrate?: unknown;
  /** The default that the settings give for this kind of run. */
  defaultSubstrate?: unknown;
  env: Record<string, string | undefined>;
}

/** The first choice that names a substrate. What names none is passed over. */
export function resolveSubstrate(choice: SubstrateChoice): CliSubstrate {
  const ladder = [
    choice.forcedSubstrate,
    choice.requestedSubstrate,
    choice.defaultSubstrate,
    choice.env.HALVORAN_SUBSTRATE,
  ];
  return ladder.find(isCliSubstrate) ?? DEFAULT_SUBSTRATE;
}

function resolveExecutionModel(
  { choices, settings, env }: LaunchRequest,
  substrate: CliSubstrate,
): ExecutionModel {
  if (!isExecutionModelAvailable('programmatic', substrate)) return 'orchestrated';
  const ladder = [
    choices.requestedExecutionModel,
    choices.variantExecutionModel,
    settings.getDefaultExecutionModel?.(),
    env.HALVORAN_EXECUTION_MODEL,
  ];
  return ladder.find(isExecutionModel) ?? DEFAULT_EXECUTION_MODEL;
}

function resolveAgent(
  choices: LaunchChoices,
  substrate: CliSubstrate,
  settings: LaunchSettings,
): ResolvedAgent {
  const access = resolveAgentProviderAccess(settings.getAgentProviderAccess?.());
  const named =
    namedAgent(choices.requestedAgentProvider, choices.requestedAgentRuntime) ??
    namedAgent(choices.variantAgentProvider, choices.variantAgentRuntime);
  const provider = named?.provider ?? defaultProvider(access);
  if (!access[provider]) throw providerDisabled(provider);
  return {
    provider,
    runtime: launchRuntime(provider, named?.runtime, substrate),
    model: normalizeAgentModelSelection(provider, choices.requestedModel || choices.variantModel) ?? null,
  };
}

/** One source decides on provider and runtime together, so that a launch for Claude never gets a variant's Codex. */
function namedAgent(
  provider: unknown,
  runtime: unknown,
): { provider: AgentProvider; runtime?: AgentRuntime } | undefined {
  if (isAgentRuntime(runtime)) {
    return { provider: isAgentProvider(provider) ? provider : providerForRuntime(runtime), runtime };
  }
  return isAgentProvider(provider) ? { provider } : undefined;
}

function defaultProvider(access: AgentProviderAccess): AgentProvider {
  return AGENT_PROVIDERS.find((provider) => access[provider]) ?? DEFAULT_AGENT_PROVIDER;
}

function launchRuntime(
  provider: AgentProvider,
  named: AgentRuntime | undefined,
  substrate: CliSubstrate,
): WorkflowLaunchableRuntime {
  const runtime = named ?? PROVIDER_DEFAULT_RUNTIME[provider];
  if (!isWorkflowLaunchableRuntime(runtime)) {
    throw new Error(`WorkflowRegistry.createRun: agent runtime "${runtime}" has no launch resolution yet`);
  }
  assertProviderRuntimeConsistent(provider, runtime, 'WorkflowRegistry.createRun');
  const { sdk, interactive } = RUNTIMES_OF[provider];
  if (!isWorkflowLaunchableRuntime(interactive)) return runtime;
  return substrate === 'interactive' ? interactive : sdk;
}

/** The page shows the sentence behind the code; logs and other callers read the words in front of it. */
function providerDisabled(provider: AgentProvider): Error {
  const refusal = new AgentProviderDisabledError(provider, 'this run');
  const label = AGENT_PROVIDER_LABELS[provider];
  refusal.message = `WorkflowRegistry.createRun: ${label} provider is disabled. ${refusal.message}`;
  return refusal;
}
