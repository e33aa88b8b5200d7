/**
 * How much of the user's subscriptions is used.
 *
 * Start with providerUsageStore.ts: what agents report while they work, and what providers answer when asked.
 *   usageReports.ts               how the agent lanes reach it
 *   providerUsagePoller.ts        asks the providers; Claude through askClaudeUsage.ts
 *   claudeUsage.ts, codexUsage.ts read their words
 *   storedUsage.ts                keeps the meters from one start to the next
 *
 * Imported by the composition and by the agent lanes.
 */
export { askClaudeUsage } from './askClaudeUsage';
export { ProviderUsagePoller } from './providerUsagePoller';
export { PROVIDER_USAGE_PREFERENCE_KEY, ProviderUsageStore } from './providerUsageStore';
export { observeCodexNotification, setProviderUsageStore, tryGetProviderUsageStore } from './usageReports';
