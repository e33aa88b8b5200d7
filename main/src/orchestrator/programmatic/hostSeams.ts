import type { LoggerLike } from '../../../../shared/types/seams';
import { errorMessage } from '../../utils/errorMessage';
import { buildAssistantTextEvent } from '../syntheticEvents';
import type { ProgrammaticRunHostArgs } from './programmaticRunHost';

/** What every part of a run's host needs: failures that stop nobody, and ways to tell people something. */
export class HostSeams {
  readonly runId: string;
  private readonly logger: LoggerLike | undefined;

  constructor(readonly args: ProgrammaticRunHostArgs) {
    this.runId = args.runId;
    this.logger = args.logger;
  }

  /** Undefined when it fails, which is logged. */
  attempt<Answer>(
    what: string,
    work: () => Answer,
    context: Record<string, unknown> = {},
  ): Answer | undefined {
    try {
      return work();
    } catch (error) {
      this.warn(`${what} (fail-soft)`, { ...context, error: errorMessage(error) });
      return undefined;
    }
  }

  async attemptLater<Answer>(
    what: string,
    work: () => Promise<Answer> | Answer,
    context: Record<string, unknown> = {},
  ): Promise<Answer | undefined> {
    try {
      return await work();
    } catch (error) {
      this.warn(`${what} (fail-soft)`, { ...context, error: errorMessage(error) });
      return undefined;
    }
  }

  warn(message: string, context: Record<string, unknown> = {}): void {
    this.log('warn', message, context);
  }

  log(level: keyof LoggerLike, message: string, context: Record<string, unknown> = {}): void {
    this.logger?.[level](`[ProgrammaticRunHost] ${message}`, { runId: this.runId, ...context });
  }

  /** Says something in the run's chat. */
  injectMonitorTurn(text: string): void {
    const { injectEvent } = this.args;
    if (injectEvent)
      this.attempt('monitor turn inject failed', () => injectEvent(buildAssistantTextEvent(text)));
  }

  /** Leaves a trace of what was done without asking anybody. False when it did not arrive. */
  async fileMonitorAuditFinding(title: string, body: string, category?: string): Promise<boolean> {
    const { fileMonitorFinding } = this.args;
    if (!fileMonitorFinding) return false;
    const file = async () => {
      await fileMonitorFinding({ title, body, ...(category && { category }) });
      return true;
    };
    return (await this.attemptLater('supervisor audit finding not filed', file, { title })) ?? false;
  }

  /** The same for what was done about a lane or its environment. */
  async fileLaneFinding(what: string, title: string, lines: readonly string[]): Promise<void> {
    const body = lines.join('\n');
    await this.attemptLater(`${what} finding failed`, () =>
      this.args.fileLaneTriageFinding?.({ title, body }),
    );
  }
}

const SKIP_REASON_MAX_CHARS = 2_000;

/** For a text from elsewhere between two lines of three backticks: it cannot end them, and does not fill a page. */
export function fenceSafeReason(reason: string): string {
  const kept =
    reason.length > SKIP_REASON_MAX_CHARS
      ? `${reason.slice(0, SKIP_REASON_MAX_CHARS)}\n… (truncated, ${reason.length} chars total)`
      : reason;
  return kept.replace(/`{3,}/g, (run) => run.split('').join('\u200b'));
}

export function fenced(text: string): string[] {
  return ['```', fenceSafeReason(text), '```'];
}
