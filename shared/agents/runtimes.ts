/** How the system drives an agent tool, and what each way of driving it can do. */
import type { CliSubstrate } from '../types/executionModel';
import { failWhileDeveloping } from '../utils/failWhileDeveloping';
import {
  AGENT_PROVIDER_REGISTRY,
  AGENT_PROVIDERS,
  type AgentProvider,
  type AgentProviderAccess,
  DEFAULT_AGENT_PROVIDER,
} from './providers';

export interface RuntimeCapabilities {
  /** Launch and session pickers may offer it. */
  selectableInPickers: boolean;
  /** Its lane passes the chosen reasoning effort on to the agent. */
  supportsEffort: boolean;
  /** It honours the opt-in to fast mode. */
  supportsFastMode: boolean;
  /** Its agent lives in a terminal, where it can be typed to at any time. */
  isTerminal: boolean;
  /** Its models have names that follow the newest release. */
  hasModelAliases: boolean;
}

const CLAUDE = {
  selectableInPickers: true,
  supportsEffort: true,
  supportsFastMode: true,
  hasModelAliases: true,
} as const;
const OTHER = { supportsFastMode: false, hasModelAliases: false } as const;
const OTHER_TERMINAL = {
  ...OTHER,
  selectableInPickers: true,
  supportsEffort: false,
  isTerminal: true,
} as const;

/** Launch surfaces read these flags instead of comparing runtime names. */
export const RUNTIME_CAPABILITIES = {
  'claude-sdk': { ...CLAUDE, isTerminal: false },
  'claude-interactive': { ...CLAUDE, isTerminal: true },
  'codex-sdk': { ...OTHER, selectableInPickers: true, supportsEffort: true, isTerminal: false },
  'codex-pty': OTHER_TERMINAL,
  'codex-exec': { ...OTHER, selectableInPickers: false, supportsEffort: false, isTerminal: false }, // no lane serves it
  'omp-sdk': { ...OTHER, selectableInPickers: true, supportsEffort: true, isTerminal: false },
  'omp-pty': OTHER_TERMINAL,
  'omp-fleet': { ...OTHER, selectableInPickers: false, supportsEffort: false, isTerminal: false }, // the fleet starts it
  'pi-sdk': { ...OTHER, selectableInPickers: true, supportsEffort: false, isTerminal: false },
  'pi-pty': OTHER_TERMINAL,
} as const satisfies Record<string, RuntimeCapabilities>;

export type AgentRuntime = keyof typeof RUNTIME_CAPABILITIES;

export const AGENT_RUNTIMES = Object.keys(RUNTIME_CAPABILITIES) as AgentRuntime[];

/** A provider's structured interface and its terminal. */
export const RUNTIMES_OF = {
  claude: { sdk: 'claude-sdk', interactive: 'claude-interactive' },
  codex: { sdk: 'codex-sdk', interactive: 'codex-pty' },
  omp: { sdk: 'omp-sdk', interactive: 'omp-pty' },
  pi: { sdk: 'pi-sdk', interactive: 'pi-pty' },
} as const satisfies Record<AgentProvider, Record<CliSubstrate, AgentRuntime>>;

/** The structured runtime of each provider. */
export const PROVIDER_DEFAULT_RUNTIME = {
  claude: AGENT_PROVIDER_REGISTRY.claude.sdkRuntime,
  codex: AGENT_PROVIDER_REGISTRY.codex.sdkRuntime,
  omp: AGENT_PROVIDER_REGISTRY.omp.sdkRuntime,
  pi: AGENT_PROVIDER_REGISTRY.pi.sdkRuntime,
} as const satisfies Record<AgentProvider, AgentRuntime>;

/**
 * What a row of `workflow_runs` may carry, equal to the CHECK of its column. A terminal yields neither
 * events nor usage; "claude-interactive" does, because its stream is rebuilt from the session transcript.
 */
export const WORKFLOW_RUN_STORABLE_RUNTIMES = [
  'claude-sdk',
  'claude-interactive',
  'codex-sdk',
  'omp-sdk',
  'omp-fleet',
  'pi-sdk',
] as const satisfies readonly AgentRuntime[];

/** What may run a workflow. A list of its own: a runtime can be storable before it can be launched. */
export const WORKFLOW_LAUNCHABLE_RUNTIMES = [
  'claude-sdk',
  'claude-interactive',
  'codex-sdk',
  'omp-sdk',
  'omp-fleet',
  'pi-sdk',
] as const satisfies readonly AgentRuntime[];
export type WorkflowLaunchableRuntime = (typeof WORKFLOW_LAUNCHABLE_RUNTIMES)[number];

/** What a run shows where no single model can be named. */
export const WORKFLOW_AGENT_RUNTIME_LABELS: Record<WorkflowLaunchableRuntime, string> = {
  'claude-sdk': 'Claude SDK',
  'claude-interactive': 'Claude terminal',
  'codex-sdk': 'Codex SDK',
  'omp-sdk': 'OMP',
  'omp-fleet': 'OMP fleet',
  'pi-sdk': 'Pi',
};

export function isAgentRuntime(value: unknown): value is AgentRuntime {
  return AGENT_RUNTIMES.some((runtime) => runtime === value);
}

export function isWorkflowLaunchableRuntime(value: unknown): value is WorkflowLaunchableRuntime {
  return WORKFLOW_LAUNCHABLE_RUNTIMES.some((runtime) => runtime === value);
}

export function providerForRuntime(runtime: AgentRuntime): AgentProvider {
  return resolveRuntimeProvider(runtime, 'providerForRuntime');
}

/** For a stored text. Records from before there were runtimes hold none and mean Claude. */
export function providerForRuntimeValue(value: string | null | undefined, context: string): AgentProvider {
  return value == null ? DEFAULT_AGENT_PROVIDER : resolveRuntimeProvider(value, context);
}

/**
 * A runtime without a provider is a mistake of ours and fails loudly while we develop. In the hands of a
 * user it is one stale record, which must not take the application down.
 */
export function resolveRuntimeProvider(runtime: string, context: string): AgentProvider {
  const owner = findRuntimeProvider(runtime);
  if (owner) return owner;
  const prefixes = AGENT_PROVIDERS.map((provider) => AGENT_PROVIDER_REGISTRY[provider].runtimePrefix);
  failWhileDeveloping(
    new Error(
      `${context}: agent runtime "${runtime}" matches no registered provider prefix (${prefixes.join(', ')}). ` +
        'Register the provider in AGENT_PROVIDER_REGISTRY.',
    ),
  );
  return DEFAULT_AGENT_PROVIDER;
}

export function findRuntimeProvider(runtime: string): AgentProvider | undefined {
  return AGENT_PROVIDERS.find((provider) =>
    runtime.startsWith(AGENT_PROVIDER_REGISTRY[provider].runtimePrefix),
  );
}

export function assertProviderRuntimeConsistent(
  provider: AgentProvider,
  runtime: AgentRuntime,
  context?: string,
): void {
  if (providerForRuntime(runtime) === provider) return;
  const sentence = `agent runtime "${runtime}" does not belong to agent provider "${provider}"`;
  throw new Error(context ? `${context}: ${sentence}` : sentence);
}

/** Whether the resolved access map switches the runtime's provider on. */
export function isRuntimeProviderEnabled(access: AgentProviderAccess, runtime: AgentRuntime): boolean {
  return access[providerForRuntime(runtime)];
}

export function runtimeSupportsEffort(runtime: AgentRuntime): boolean {
  return RUNTIME_CAPABILITIES[runtime].supportsEffort;
}

export function runtimeSupportsFastMode(runtime: AgentRuntime): boolean {
  return RUNTIME_CAPABILITIES[runtime].supportsFastMode;
}

/** Whether a choice of model is kept by the name that follows its newest release. */
export function providerHasModelAliases(provider: AgentProvider): boolean {
  return RUNTIME_CAPABILITIES[PROVIDER_DEFAULT_RUNTIME[provider]].hasModelAliases;
}

export function isRuntimeSelectableInPickers(runtime: AgentRuntime): boolean {
  return RUNTIME_CAPABILITIES[runtime].selectableInPickers;
}

export function runtimesWithCapability(flag: keyof RuntimeCapabilities): AgentRuntime[] {
  return AGENT_RUNTIMES.filter((runtime) => RUNTIME_CAPABILITIES[runtime][flag]);
}

/** For an unchecked text; one that is no runtime can do nothing. */
export function runtimeCapabilitiesForValue(value: string): RuntimeCapabilities {
  if (isAgentRuntime(value)) return RUNTIME_CAPABILITIES[value];
  return { ...OTHER, selectableInPickers: false, supportsEffort: false, isTerminal: false };
}
