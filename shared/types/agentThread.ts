/** What main process and page agree on about the app-wide assistant. */
import type { AgentProvider } from '../agents/providers';
import { isAgentRuntime, PROVIDER_DEFAULT_RUNTIME, providerForRuntime } from '../agents/runtimes';

/** A turn of the assistant runs under this prefix and its thread's id, where a run would have its own id. */
export const AGENT_THREAD_SPAWN_PREFIX = 'agent:';

export function isAgentThreadSpawnId(
  value: unknown,
): value is `${typeof AGENT_THREAD_SPAWN_PREFIX}${string}` {
  return (
    typeof value === 'string' &&
    value.startsWith(AGENT_THREAD_SPAWN_PREFIX) &&
    value.length > AGENT_THREAD_SPAWN_PREFIX.length
  );
}

/** The runtimes that can host the assistant. */
export const ASSISTANT_RUNTIMES = ['claude-sdk', 'codex-sdk'] as const;
export type AssistantRuntime = (typeof ASSISTANT_RUNTIMES)[number];

export const DEFAULT_ASSISTANT_RUNTIME: AssistantRuntime = 'claude-sdk';

export function isAssistantRuntime(value: unknown): value is AssistantRuntime {
  return ASSISTANT_RUNTIMES.some((runtime) => runtime === value);
}

export function assistantRuntimeProvider(runtime: AssistantRuntime): AgentProvider {
  return providerForRuntime(runtime);
}

/**
 * Where the assistant runs: on the runtime picked for it, else on the provider of the user's launches. The
 * default is not checked against the provider switches: its own lane refuses, and the user reads why.
 */
export function resolveAssistantRuntime(input: {
  /** Both as stored: anything may stand there. */
  assistantRuntime: unknown;
  defaultAgentRuntime: unknown;
  isProviderEnabled: (provider: AgentProvider) => boolean;
}): AssistantRuntime {
  const { assistantRuntime, defaultAgentRuntime, isProviderEnabled } = input;
  const launchRuntime = isAgentRuntime(defaultAgentRuntime)
    ? PROVIDER_DEFAULT_RUNTIME[providerForRuntime(defaultAgentRuntime)]
    : undefined;
  const usable = [assistantRuntime, launchRuntime]
    .filter(isAssistantRuntime)
    .find((runtime) => isProviderEnabled(assistantRuntimeProvider(runtime)));
  return usable ?? DEFAULT_ASSISTANT_RUNTIME;
}

/** What becomes of the conversation when a new day begins. */
export const ASSISTANT_CONTEXT_RETENTIONS = ['clear-daily', 'compact-daily', 'auto-compact'] as const;
export type AssistantContextRetention = (typeof ASSISTANT_CONTEXT_RETENTIONS)[number];

export const DEFAULT_ASSISTANT_CONTEXT_RETENTION: AssistantContextRetention = 'clear-daily';
