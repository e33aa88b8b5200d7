/*
 * Keeps in memory how much of each provider's subscription is used and hands out the live part of
 * it. A report passes through record and guarded: an ingest function changes the usage and says
 * whether it did, and only then is a write scheduled and "changed" emitted with a fresh state.
 * Preferences carry the live state between runs, written by flush and read by hydrate. Call
 * hydrate before the first report, because it replaces what a provider already has, and flush
 * before the program ends, because the timer does not keep the process alive.
 */
import { EventEmitter } from 'node:events';
import {
  compareWindowsByPressure,
  type ProviderUsageState,
  USAGE_PROVIDERS,
  type UsageProvider,
  type UsageSpend,
  type UsageWindow,
  usageWindowKey,
} from '../../../../shared/types/providerUsage';
import type { LoggerLike } from '../../../../shared/types/seams';
import { emitGuarded } from '../../orchestrator/rpc/events';
import { errorMessage } from '../../utils/errorMessage';
import type { CodexRateLimits } from '../panels/codex/appServer/rateLimits';
import { type ClaudeUsagePoll, claudePollWindows, claudeSpend, claudeStreamWindow } from './claudeUsage';
import { codexWindows } from './codexUsage';
import { parseStoredUsage, storedUsage } from './storedUsage';
import { isLive, type PercentSource } from './usageWindows';

export const PROVIDER_USAGE_PREFERENCE_KEY = 'providerUsage';
const WRITE_DELAY_MS = 5000;

export interface PreferenceStore {
  getUserPreference(key: string): string | null;
  setUserPreference(key: string, value: string): void;
}

interface ProviderUsage {
  /**
   * Keyed by usageWindowKey. Windows past their reset stay here until something replaces them;
   * getState leaves them out.
   */
  windows: Map<string, UsageWindow>;
  planType: string | null;
  spend: UsageSpend | null;
}

/**
 * How much of the user's subscriptions is used. Agents report it while they work, and it may be asked for; nothing
 * that goes wrong here reaches whoever reported it. Windows that have reset are hidden.
 */
export class ProviderUsageStore {
  /** "changed" with the new state. */
  readonly events = new EventEmitter<{ changed: [ProviderUsageState] }>().setMaxListeners(0);

  private readonly usage: Record<UsageProvider, ProviderUsage> = { claude: noUsage(), codex: noUsage() };
  private isWritePending = false;
  private writeTimer: NodeJS.Timeout | undefined;

  /** Without preferences the state lasts as long as the program runs. */
  constructor(
    private readonly logger: LoggerLike,
    private readonly preferences?: PreferenceStore,
  ) {}

  getState(nowMs = Date.now()): ProviderUsageState {
    const state: ProviderUsageState = {};
    for (const provider of USAGE_PROVIDERS) {
      const { planType, spend } = this.usage[provider];
      const windows = [...this.usage[provider].windows.values()]
        .filter((window) => isLive(window, nowMs))
        .sort(compareWindowsByPressure);
      // A provider with no live window is left out, plan and spend included. This also keeps
      // Math.max below from an empty list, which would give -Infinity.
      if (windows.length === 0) continue;
      const observedAtMs = Math.max(...windows.map((window) => window.observedAtMs));
      state[provider] = { provider, windows, planType, spend, observedAtMs };
    }
    return state;
  }

  /** Each report names all windows that the account has. */
  recordCodexRateLimits(
    rateLimits: CodexRateLimits,
    nowMs = Date.now(),
    source: PercentSource = 'stream',
  ): void {
    this.record('recordCodexRateLimits', nowMs, () => {
      const windows = codexWindows(rateLimits, source, nowMs);
      // Null leaves the meters untouched; otherwise the whole entry is replaced, so a window
      // missing from the report is gone.
      if (!windows) return false;
      this.usage.codex = { windows: keyed(windows), planType: rateLimits.planType, spend: null };
      return true;
    });
  }

  recordClaudeUsagePoll(poll: ClaudeUsagePoll, nowMs = Date.now()): void {
    this.record('recordClaudeUsagePoll', nowMs, () => {
      const { subscriptionType: planType, rateLimitsAvailable, rateLimits } = poll;
      if (rateLimitsAvailable && !rateLimits) return false; // the provider could not be reached
      // The known windows go in because a poll may omit some that are to stay, such as those of
      // single models.
      const known = [...this.usage.claude.windows.values()];
      const windows = keyed(claudePollWindows(rateLimits, known, nowMs));
      this.usage.claude = { windows, planType, spend: claudeSpend(rateLimits) };
      return true;
    });
  }

  /** The `rate_limit_info` of an event in Claude's stream. */
  recordClaudeRateLimit(info: unknown, nowMs = Date.now()): void {
    this.record('recordClaudeRateLimit', nowMs, () => {
      const { windows } = this.usage.claude;
      // Changes at most this one window, in the present map; plan and spend stay as they were.
      const window = claudeStreamWindow(info, (kind) => windows.get(kind), nowMs);
      if (window) windows.set(usageWindowKey(window), window);
      return window !== null;
    });
  }

  private record(step: string, nowMs: number, ingest: () => boolean): void {
    this.guarded(step, () => {
      if (!ingest()) return;
      this.isWritePending = true;
      // The first timer is kept, so reports at 0 s and 3 s share one write at 5 s, and a steady
      // stream of them cannot put it off.
      this.writeTimer ??= setTimeout(() => this.flush(), WRITE_DELAY_MS).unref();
      emitGuarded(this.events, 'changed', this.getState(nowMs));
    });
  }

  /** Goes on with what the last run of the program knew. */
  hydrate(nowMs = Date.now()): void {
    this.guarded('hydrate', () => {
      const stored = parseStoredUsage(this.preferences?.getUserPreference(PROVIDER_USAGE_PREFERENCE_KEY));
      for (const { provider, windows, planType, spend } of stored) {
        const live = windows.filter((window) => isLive(window, nowMs));
        // A provider without live windows keeps its present entry. Nothing is scheduled or emitted
        // here.
        if (live.length > 0) this.usage[provider] = { windows: keyed(live), planType, spend };
      }
    });
  }

  /** Writes what has changed, now. */
  flush(nowMs = Date.now()): void {
    clearTimeout(this.writeTimer);
    this.writeTimer = undefined;
    if (!this.isWritePending) return;
    // Cleared before the write, so another flush does nothing until a new report is taken in.
    this.isWritePending = false;
    // An empty state is written too and replaces the older text, so emptied meters do not come
    // back with the next start.
    this.guarded('flush', () =>
      this.preferences?.setUserPreference(PROVIDER_USAGE_PREFERENCE_KEY, storedUsage(this.getState(nowMs))),
    );
  }

  private guarded(step: string, work: () => void): void {
    try {
      work();
    } catch (error) {
      this.logger.warn(`[ProviderUsage] ${step} failed`, { error: errorMessage(error) });
    }
  }
}

function noUsage(): ProviderUsage {
  return { windows: new Map(), planType: null, spend: null };
}

function keyed(windows: readonly UsageWindow[]): Map<string, UsageWindow> {
  return new Map(windows.map((window) => [usageWindowKey(window), window]));
}
