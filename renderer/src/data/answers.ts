import { parseAgentProviderDisabled } from '../../../shared/agents/providerGuard';
import type { RequestEnvelope } from '../../../shared/types/requestEnvelope';
import { refusalInWords } from './refusals';

/** What a request channel answered. A refusal becomes an error with its sentence. */
export function openEnvelope<Data>(answer: RequestEnvelope<Data>): Data {
  if (!answer.success) throw new Error(answer.error);
  return answer.data as Data;
}

/** One sentence for the person, from whatever was thrown. */
export function reasonOf(error: unknown): string {
  const message = error instanceof Error ? error.message : '';
  const spoken = refusalInWords(message) ?? parseAgentProviderDisabled(message)?.message ?? message;
  return spoken || 'The application did not say why.';
}
