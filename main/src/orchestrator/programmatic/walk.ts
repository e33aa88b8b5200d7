import { errorMessage } from '../../utils/errorMessage';
import type { ControllerHost, StepRunner } from './controllerTypes';
import type { RunDirectives } from './runDirectives';
import { SystemicPauses } from './systemicPauses';
import { RunVerification } from './verificationPosture';

/** Leaves whatever a canceled walk was about. The walk and its lanes catch it, nobody else. */
export class WalkCanceled extends Error {
  override readonly name = 'WalkCanceled';
}

/** What all who take part in one walk share. */
export class Walk {
  readonly pauses = new SystemicPauses(this);
  readonly verification = new RunVerification(this);
  /** By their normalized text. */
  readonly announcedBuildBreaks = new Set<string>();

  constructor(
    readonly runId: string,
    readonly runner: StepRunner,
    readonly host: ControllerHost,
    readonly directives: RunDirectives,
    readonly signal: AbortSignal | undefined,
  ) {}

  /** A walk may be canceled during any wait, so this is the first question after each. */
  assertGoingOn(): void {
    if (this.signal?.aborted) throw new WalkCanceled();
  }

  /** For every wait but that for an agent, whose end is worth waiting for. */
  async unlessCanceled<Answer>(wait: Answer | Promise<Answer>): Promise<Answer> {
    let cancel = () => {};
    const canceled = new Promise<never>((_, reject) => {
      cancel = () => reject(new WalkCanceled());
    });
    this.signal?.addEventListener('abort', cancel);
    try {
      return await Promise.race([wait, canceled]);
    } finally {
      this.signal?.removeEventListener('abort', cancel);
      this.assertGoingOn();
    }
  }

  /** What the host answers, undefined when it fails. A walk does not end because of a side matter. */
  async ask<Answer>(matter: string, question: () => Answer | Promise<Answer>): Promise<Answer | undefined> {
    try {
      return await this.unlessCanceled(question());
    } catch (error) {
      if (error instanceof WalkCanceled) throw error;
      this.log('warn', `${matter} failed (${errorMessage(error)}); continuing`);
      return undefined;
    }
  }

  /** The same, for what the host answers at once. */
  tell<Answer>(matter: string, say: () => Answer): Answer | undefined {
    try {
      return say();
    } catch (error) {
      this.log('warn', `${matter} failed (${errorMessage(error)}); continuing`);
      return undefined;
    }
  }

  now(): number {
    return this.host.now?.() ?? Date.now();
  }

  log(level: 'info' | 'warn' | 'error', message: string): void {
    this.host.log?.(level, message);
  }
}
