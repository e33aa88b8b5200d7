/**
 * How a run's agent is driven, who walks the steps of its workflow, and the refusals of a run whose choices do
 * not go together.
 */
import { AGENT_PROVIDER_LABELS, type AgentProvider } from '../agents/providers';
import { isRecord } from '../utils/isRecord';

/** "sdk" yields structured events; "interactive" is the agent's own terminal. */
export const CLI_SUBSTRATES = ['sdk', 'interactive'] as const;
export type CliSubstrate = (typeof CLI_SUBSTRATES)[number];

export const DEFAULT_SUBSTRATE: CliSubstrate = 'sdk';

export function isCliSubstrate(value: unknown): value is CliSubstrate {
  return CLI_SUBSTRATES.some((substrate) => substrate === value);
}

/** "orchestrated": one agent reads the steps and reports them; "programmatic": we start an agent for each. */
export const EXECUTION_MODELS = ['orchestrated', 'programmatic'] as const;
export type ExecutionModel = (typeof EXECUTION_MODELS)[number];

/** Where nothing at all chooses. The settings choose "programmatic" unless the user says otherwise. */
export const DEFAULT_EXECUTION_MODEL: ExecutionModel = 'orchestrated';

export function isExecutionModel(value: unknown): value is ExecutionModel {
  return EXECUTION_MODELS.some((model) => model === value);
}

/** A terminal offers no channel through which we could drive it step by step. */
export function isExecutionModelAvailable(model: ExecutionModel, substrate: CliSubstrate): boolean {
  return model === 'orchestrated' || substrate === 'sdk';
}

/** How an orchestrating agent works through lanes: delegating stage by stage, or running prepared scripts. */
export const FAN_OUT_DISPATCHES = ['prose', 'workflow'] as const;
export type FanOutDispatch = (typeof FAN_OUT_DISPATCHES)[number];

/** For callers that name no mode: only the terminal lane has the scripts that "workflow" needs. */
export const DEFAULT_FAN_OUT_DISPATCH: FanOutDispatch = 'prose';
export const INTERACTIVE_FAN_OUT_DISPATCH_DEFAULT: FanOutDispatch = 'workflow';

export function isFanOutDispatch(value: unknown): value is FanOutDispatch {
  return FAN_OUT_DISPATCHES.some((dispatch) => dispatch === value);
}

/** Whose agents can read a workflow and lead it. Runs of the others we drive step by step. */
export const SUPPORTS_ORCHESTRATED: readonly AgentProvider[] = ['claude', 'codex'];

export function providerSupportsOrchestrated(provider: AgentProvider): boolean {
  return SUPPORTS_ORCHESTRATED.includes(provider);
}

export function providerLabel(provider: AgentProvider): string {
  return AGENT_PROVIDER_LABELS[provider];
}

/** Each stands in brackets at the start of its refusal's message: to the page only the message gets through. */
export const MIXED_PROVIDER_ORCHESTRATED_CODE = 'MIXED_PROVIDER_REQUIRES_PROGRAMMATIC';
export const PROVIDER_ORCHESTRATED_UNSUPPORTED_CODE = 'PROVIDER_REQUIRES_PROGRAMMATIC';
export const RUNTIME_MIX_ORCHESTRATED_CODE = 'RUNTIME_MIX_REQUIRES_PROGRAMMATIC';

/** Some steps are pinned to another provider than the run's, and one agent is to do them all. */
export class MixedProviderOrchestratedError extends Error {
  override readonly name = 'MixedProviderOrchestratedError';
  readonly code = MIXED_PROVIDER_ORCHESTRATED_CODE;

  constructor(message = mixedProviderMessage('codex')) {
    super(message);
  }
}

/** `provider` is the one that is not the run's own. */
export function mixedProviderMessage(provider: AgentProvider): string {
  return (
    `[${MIXED_PROVIDER_ORCHESTRATED_CODE}] This workflow runs one or more steps on ${providerLabel(provider)}, ` +
    'which requires programmatic execution. Orchestrated runs cannot mix providers.'
  );
}

export class ProviderOrchestratedUnsupportedError extends Error {
  override readonly name = 'ProviderOrchestratedUnsupportedError';
  readonly code = PROVIDER_ORCHESTRATED_UNSUPPORTED_CODE;

  constructor(readonly providerLabel: string) {
    super(
      `[${PROVIDER_ORCHESTRATED_UNSUPPORTED_CODE}] ${providerLabel} workflow runs are programmatic-only in this ` +
        'build — switch the run/variant to programmatic execution.',
    );
  }
}

export class RuntimeMixOrchestratedError extends Error {
  override readonly name = 'RuntimeMixOrchestratedError';
  readonly code = RUNTIME_MIX_ORCHESTRATED_CODE;

  constructor(readonly mix: string) {
    super(
      `[${RUNTIME_MIX_ORCHESTRATED_CODE}] the '${mix}' runtime mix routes individual steps to a second provider, ` +
        "which only programmatic execution honors — drop the orchestrated request or set the flow's runtime mix " +
        'back to Claude only.',
    );
  }
}

export function isMixedProviderOrchestratedError(error: unknown): boolean {
  return isRefusal(error, MIXED_PROVIDER_ORCHESTRATED_CODE);
}

export function isProviderOrchestratedUnsupportedError(error: unknown): boolean {
  return isRefusal(error, PROVIDER_ORCHESTRATED_UNSUPPORTED_CODE);
}

export function isRuntimeMixOrchestratedError(error: unknown): boolean {
  return isRefusal(error, RUNTIME_MIX_ORCHESTRATED_CODE);
}

function isRefusal(error: unknown, code: string): boolean {
  if (!isRecord(error)) return false;
  return error.code === code || (typeof error.message === 'string' && error.message.includes(`[${code}] `));
}
