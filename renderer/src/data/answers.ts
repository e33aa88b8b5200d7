import { TRPCClientError } from '@trpc/client';
import { parseAgentProviderDisabled } from '../../../shared/agents/providerGuard';
import type { AgentProvider } from '../../../shared/agents/providers';
import { type Refused, RefusedRequest } from './openAnswer';
import { refusalInWords } from './refusals';

/** As SQLite and the system name it, whichever of them was writing. */
const FULL_DISK = /database or disk is full|\bENOSPC\b|No space left on device/;

/** One sentence for the person, from whatever was thrown. */
export function reasonOf(error: unknown): string {
  const message = error instanceof Error ? error.message : '';
  if (FULL_DISK.test(message)) return 'The disk is full. Make some room on it, then try again.';
  return sentenceOf(error, message) || 'The application did not say why.';
}

function sentenceOf(error: unknown, message: string): string {
  const refused = refusedRequest(error);
  // What comes as an answer is written for the person; only a bare code needs our words.
  const kind = refused ? !message && refused.reason : kindOfRpcError(error);
  const known = kind ? refusalInWords(kind, message) : undefined;
  return known ?? parseAgentProviderDisabled(message)?.message ?? message;
}

/** The agent that was refused because the settings have it switched off. */
export function switchedOffAgent(error: unknown): AgentProvider | undefined {
  return parseAgentProviderDisabled(error instanceof Error && error.message)?.provider;
}

/** All that a refused request was answered with, for callers who know which one they made. */
export function refusalOf<Answer>(error: unknown): Refused<Answer> | undefined {
  return refusedRequest(error)?.answer as Refused<Answer> | undefined;
}

function refusedRequest(error: unknown): RefusedRequest | undefined {
  const origin = error instanceof TRPCClientError ? error.cause : error;
  return origin instanceof RefusedRequest ? origin : undefined;
}

function kindOfRpcError(error: unknown): string | undefined {
  return error instanceof TRPCClientError ? (error.data?.reason as string | undefined) : undefined;
}
