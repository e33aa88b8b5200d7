/** The way of the agent lanes to the meters, wherever they run. */
import {
  CODEX_RATE_LIMITS_NOTIFICATION_METHOD,
  parseCodexRateLimitsNotification,
} from '../panels/codex/appServer/rateLimits';
import type { ProviderUsageStore } from './providerUsageStore';

let processWideStore: ProviderUsageStore | undefined;

export function setProviderUsageStore(store: ProviderUsageStore | undefined): void {
  processWideStore = store;
}

export function tryGetProviderUsageStore(): ProviderUsageStore | undefined {
  return processWideStore;
}

/** For every notification of a Codex agent. Never throws: its turn would end with the exception. */
export function observeCodexNotification(method: string, params: unknown): void {
  try {
    if (method !== CODEX_RATE_LIMITS_NOTIFICATION_METHOD) return;
    const limits = parseCodexRateLimitsNotification(params);
    if (limits) processWideStore?.recordCodexRateLimits(limits);
  } catch {
    // The meters may miss one report.
  }
}
