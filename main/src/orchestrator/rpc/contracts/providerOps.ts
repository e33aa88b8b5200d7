import type { EventEmitter } from 'node:events';
import type { ClaudeAuthStatus, ClaudeSignInState } from '../../../../../shared/types/claudeAuth';
import type { ModelAvailabilitySnapshot } from '../../../../../shared/types/modelAvailability';
import type { ProviderUsageState } from '../../../../../shared/types/providerUsage';

/** Signs the user's Claude agent in. Codes only go in. */
export interface ClaudeAuthOps {
  getState(): ClaudeSignInState;
  status(): Promise<ClaudeAuthStatus | null>;
  start(): ClaudeSignInState;
  submitCode(code: string): ClaudeSignInState;
  cancel(): ClaudeSignInState;
}

/** A state that changes by itself, and can be asked for anew. */
export interface LiveState<State> {
  get(): State;
  /** Never rejects. */
  refresh(): Promise<unknown>;
  /** "changed" with the new state. */
  events: EventEmitter<{ changed: [State] }>;
}

declare module '../context' {
  interface RpcContext {
    claudeAuthOps?: ClaudeAuthOps;
    providerUsage?: LiveState<ProviderUsageState>;
    modelAvailability?: LiveState<ModelAvailabilitySnapshot>;
  }
}
