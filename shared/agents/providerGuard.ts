/**
 * Refuses work for a provider that the user has switched off, and carries the reason to the page.
 *
 * Every process boundary flattens an error to text, so the refusal begins with a code and the provider's
 * id, from which the page makes a sentence with a way to the settings.
 */
import { isRecord } from '../utils/isRecord';
import { AGENT_PROVIDER_LABELS, type AgentProvider, isAgentProvider, isProviderVeskGated } from './providers';

export const AGENT_PROVIDER_DISABLED_CODE = 'ERR_AGENT_PROVIDER_DISABLED';

export type AgentProviderAccessResolver = (provider: AgentProvider) => boolean;

let isSwitchedOn: AgentProviderAccessResolver | null = null;

/** Null, and any use before start-up, allows every provider. */
export function setAgentProviderAccessResolver(resolver: AgentProviderAccessResolver | null): void {
  isSwitchedOn = resolver;
}

/** Asks anew each time, so that a provider switched back on works at once. */
export function isAgentProviderAllowed(provider: AgentProvider): boolean {
  try {
    return isSwitchedOn?.(provider) ?? true;
  } catch {
    return true; // a broken settings file must not stop every agent
  }
}

/** `context` names what is refused, such as "this chat turn". */
export function assertAgentProviderAllowed(provider: AgentProvider, context: string): void {
  if (!isAgentProviderAllowed(provider)) throw new AgentProviderDisabledError(provider, context);
}

export class AgentProviderDisabledError extends Error {
  override readonly name = 'AgentProviderDisabledError';

  constructor(
    readonly provider: AgentProvider,
    context: string,
  ) {
    const label = AGENT_PROVIDER_LABELS[provider];
    const sentence = `${label} is turned off, so ${context} cannot run. ${remedyFor(provider)}`;
    super(formatAgentProviderDisabled(provider, sentence));
  }
}

/** The message of a refusal, code included; null for every other failure. */
export function agentProviderDisabledMessage(error: unknown): string | null {
  return isRefusal(error) ? error.message : null;
}

export function isAgentProviderDisabled(error: unknown, provider?: AgentProvider): boolean {
  if (provider && error instanceof AgentProviderDisabledError) return error.provider === provider;
  return isRefusal(error); // past a process boundary only the name is left
}

export function formatAgentProviderDisabled(provider: AgentProvider, message: string): string {
  return `${AGENT_PROVIDER_DISABLED_CODE}[${provider}]: ${message}`;
}

/** Finds a refusal behind whatever words the way to the page has put in front of it. */
export function parseAgentProviderDisabled(
  text: unknown,
): { provider: AgentProvider; message: string } | null {
  if (typeof text !== 'string') return null;
  const start = text.indexOf(AGENT_PROVIDER_DISABLED_CODE);
  if (start < 0) return null;
  const parts = /^\[([^\]]*)\]:([^]*)$/.exec(text.slice(start + AGENT_PROVIDER_DISABLED_CODE.length));
  const [, provider, message = ''] = parts ?? [];
  return isAgentProvider(provider) ? { provider, message: message.trim() } : null;
}

function isRefusal(error: unknown): error is { name: string; message: string } {
  return isRecord(error) && error['name'] === 'AgentProviderDisabledError';
}

function remedyFor(provider: AgentProvider): string {
  const label = AGENT_PROVIDER_LABELS[provider];
  return isProviderVeskGated(provider)
    ? `${label} is not available on this install. Turn on Vesk mode in Settings → General to use it, ` +
        'or switch this session to another provider.'
    : `Turn ${label} back on in Settings → Integrations to continue.`;
}
