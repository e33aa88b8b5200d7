import type { LoggerLike } from '../../../../shared/types/seams';
import { errorMessage } from '../../utils/errorMessage';
import { within } from '../../utils/within';
import { parseCodexRateLimitsNotification } from '../panels/codex/appServer/rateLimits';
import type { ClaudeUsagePoll } from './claudeUsage';
import type { ProviderUsageStore } from './providerUsageStore';

/** Each question starts a process, and meters are shown often. */
const POLL_MIN_INTERVAL_MS = 60_000;
const POLL_TIMEOUT_MS = 20_000;

export interface ProviderUsagePollerDeps {
  store: ProviderUsageStore;
  askClaude: () => Promise<ClaudeUsagePoll>;
  /** Answers what Codex would also report by itself. Absent without a Codex lane. */
  askCodex?: () => Promise<unknown>;
  logger: LoggerLike;
  timeoutMs?: number;
}

/** Asks the providers how much is used, when somebody looks. */
export class ProviderUsagePoller {
  private running: Promise<void> | undefined;
  private lastStartMs = -Infinity;

  constructor(private readonly deps: ProviderUsagePollerDeps) {}

  /** Resolves once every provider has answered or failed; joins a refresh that runs. Never rejects. */
  refresh(nowMs = Date.now()): Promise<void> {
    if (!this.running && nowMs - this.lastStartMs >= POLL_MIN_INTERVAL_MS) {
      this.lastStartMs = nowMs;
      this.running = this.askAll().finally(() => {
        this.running = undefined;
      });
    }
    return this.running ?? Promise.resolve();
  }

  private async askAll(): Promise<void> {
    const { store, askClaude, askCodex } = this.deps;
    await Promise.all([
      this.ask('Claude usage', askClaude, (usage) => store.recordClaudeUsagePoll(usage)),
      askCodex &&
        this.ask('Codex usage', askCodex, (answer) => {
          const limits = parseCodexRateLimitsNotification(answer);
          if (limits) store.recordCodexRateLimits(limits, Date.now(), 'poll');
        }),
    ]);
  }

  private async ask<Answer>(
    label: string,
    question: () => Promise<Answer>,
    record: (answer: Answer) => void,
  ): Promise<void> {
    const { logger, timeoutMs = POLL_TIMEOUT_MS } = this.deps;
    try {
      record(await within(timeoutMs, label, question()));
    } catch (error) {
      // Somebody without this provider looks at the meters of another.
      logger.debug(`[ProviderUsage] ${label} is not known`, { error: errorMessage(error) });
    }
  }
}
