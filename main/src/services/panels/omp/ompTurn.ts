/*
 * Runs one prompt against an OMP session and records what comes of it. run() puts the turn on the
 * session, then races the conversation against a stop, and on every way out takes the turn off
 * again and closes the transcript. Events reach follow(), which sends them through the projector
 * into the transcript, while converse() starts or awaits the session, sends the prompt and stores
 * the closing entry. Both sides share causeOfEnd, whose text outranks the error that is caught,
 * and isStopped, which is read again after waiting because a stop does not cancel converse().
 */
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { withoutAbsent } from '../../../../../shared/utils/withoutAbsent';
import { readRunStatus } from '../../../orchestrator/runs/transitions';
import { errorMessage } from '../../../utils/errorMessage';
import { within } from '../../../utils/within';
import type { CliSpawnOutcome } from '../cli/AbstractCliManager';
import { messageFor } from '../cli/earlierTalk';
import type { LaneTurn } from '../cli/turnLaneManager';
import { TurnTranscript } from '../cli/turnTranscript';
import type { BoundTurn, OmpSession } from './ompSession';
import {
  failureTextIn,
  lastAssistantTextIn,
  liveOutputOf,
  OMP_EVENT_SOURCE,
  type OmpEvent,
  type OmpTurnOutcome,
  OmpTurnProjector,
  turnFailed,
} from './rpc';
import type { OmpSpawn } from './spawnPlan';

/**
 * Counted in working time, not by the wall clock: 7,200,000 ms are 720 counted ticks of 10 s, and
 * a turn that waits for a person can last far longer.
 */
export const OMP_TURN_TIMEOUT_MS = 2 * 60 * 60_000;
export const OMP_TURN_ABORT_GRACE_MS = 15_000;
const CLOCK_TICK_MS = 10_000;
const OMP_REQUEST_TIMEOUT_MS = 10_000;

export interface OmpTurnDeps {
  db: DatabaseLike;
  /** Hears everything that the turn puts out. */
  onOutput: (data: unknown) => void;
  logger: LoggerLike;
}

/** One turn on one process. Everything that it says is stored under its run and told to the manager's listeners. */
export class OmpTurn implements LaneTurn, BoundTurn {
  private projector: OmpTurnProjector;
  private readonly transcript: TurnTranscript;
  /** Says more than what OMP makes of it, such as "Interrupted by user". */
  private causeOfEnd: string | undefined;
  /**
   * Filled while the next field is initialised, since a promise runs its executor at once. Keep it
   * declared before that field: where class fields are defined natively, a later declaration would
   * set it back to undefined.
   */
  private resolve!: (outcome: void) => void;
  private readonly stopped = new Promise<void>((resolve) => {
    this.resolve = resolve;
  });
  private isStopped = false;

  constructor(
    private readonly spawn: OmpSpawn,
    private readonly session: OmpSession,
    private readonly deps: OmpTurnDeps,
  ) {
    const { identity, options } = spawn;
    // The transcript has to exist before the projector, which reads its model.
    this.transcript = new TurnTranscript({ ...deps, source: OMP_EVENT_SOURCE, identity, options });
    this.projector = this.createProjector();
  }

  async run(): Promise<CliSpawnOutcome | void> {
    this.session.turn = this;
    try {
      // When the stop wins, the result is undefined and converse() runs on unheard. The race has
      // already taken charge of its promise, so a late rejection does not surface as unhandled.
      return await Promise.race([this.stopped, this.converse()]);
    } catch (error) {
      if (this.isStopped) return undefined;
      const message = this.causeOfEnd ?? errorMessage(error);
      // Has to come before the finally block, which closes the transcript.
      this.conclude({ failure: message });
      throw new Error(message, { cause: error });
    } finally {
      this.session.turn = null;
      this.transcript.close();
    }
  }

  stop(): void {
    this.isStopped = true;
    this.resolve();
  }

  /**
   * Live output and stored entries are separate: one event can yield both, either or neither.
   * After a stop nothing more is written, even if OMP is still talking.
   */
  follow(event: OmpEvent): void {
    if (this.isStopped) return;
    const live = liveOutputOf(event);
    if (live) this.transcript.write(live);
    for (const projected of this.projector.project(event)) {
      if (projected.type !== 'agent_result') this.transcript.emit(projected); // the end of the turn knows more
    }
  }

  noteQuestionFailure(message: string): void {
    // The first cause stays. A later one is often only a consequence of it.
    this.causeOfEnd ??= message;
  }

  private async converse(): Promise<CliSpawnOutcome | void> {
    const { session, spawn } = this;
    const { mode: permission_mode, options, identity } = spawn;
    this.transcript.announce({ command: 'omp --mode rpc-ui', permission_mode });
    const captureConversation = this.transcript.recordInvocation();
    const isNew = !session.hasStarted;
    // Either wait can outlast a stop, hence the check that follows it.
    if (isNew) await session.start();
    else await session.untilIdle();
    if (this.isStopped) return undefined;
    if (isNew) this.introduce();
    if (session.sessionFile) captureConversation(session.sessionFile);
    // Replaces the projector of the constructor, which could not know a session file that only
    // came with the start. Cost and usage in conclude() are read from this one.
    this.projector = this.createProjector();
    const message = messageFor(this.deps.db, identity, options, !isNew || session.remembers);
    const outcome = await this.runTurnWithTimeout(message);
    if (this.isStopped) return undefined;
    // An agent_end can look like a success although a question failed or the time ran out, so a
    // noted cause fails the turn too. run() then shows that cause, and the text thrown here only
    // counts when there is none.
    if (outcome.completion === 'agent_end' && (this.causeOfEnd || turnFailed(outcome.agentEnd))) {
      throw new Error(failureTextIn(outcome.agentEnd) ?? 'OMP ended the turn without saying why');
    }
    const resultText = await this.resolveTurnResultText(outcome);
    this.conclude({ answer: resultText });
    this.logSessionStats();
    return { resultText };
  }

  /** The time in which the turn waits for a person does not count. */
  private async runTurnWithTimeout(prompt: string): Promise<OmpTurnOutcome> {
    const { client, questions } = this.session;
    const { runId } = this.spawn.identity;
    let workedMs = 0;
    let giveUp!: (error: Error) => void;
    // Can only reject, and does so only when the grace has passed. Until then the race waits for
    // OMP alone.
    const overdue = new Promise<never>((_, reject) => {
      giveUp = reject;
    });
    const clock = setInterval(() => {
      // Looks at the state at the moment of the tick: if somebody is being waited for, the whole
      // 10 s go uncounted. Once a cause is set the clock stands still, so the abort below is sent
      // once at most.
      if (this.causeOfEnd || questions.isWaiting || this.isAwaitedByPerson(runId)) return;
      workedMs += CLOCK_TICK_MS;
      if (workedMs < OMP_TURN_TIMEOUT_MS) return;
      this.deps.logger.warn(`[OmpSdkManager] turn exceeded ${OMP_TURN_TIMEOUT_MS}ms — aborting run ${runId}`);
      this.causeOfEnd = `OMP worked for ${OMP_TURN_TIMEOUT_MS / 3_600_000} hours on one turn and was stopped.`;
      questions.cancel();
      client.abort().catch(() => {}); // the grace decides
      const complaint = `${this.causeOfEnd} (OMP did not stop within ${OMP_TURN_ABORT_GRACE_MS}ms of the abort.)`;
      // Gives OMP 15 s to end the turn by itself, in which case the shorter cause is reported. The
      // timer is not cleared then, but its rejection comes after the race is settled and changes
      // nothing.
      setTimeout(() => {
        this.causeOfEnd = complaint;
        giveUp(new Error(complaint));
      }, OMP_TURN_ABORT_GRACE_MS).unref();
    }, CLOCK_TICK_MS).unref();
    try {
      return await Promise.race([client.runTurn(prompt), overdue]);
    } finally {
      clearInterval(clock);
    }
  }

  private isAwaitedByPerson(runId: string): boolean {
    return ['awaiting_review', 'awaiting_input'].includes(readRunStatus(this.deps.db, runId) ?? '');
  }

  /** That of the whole session may be older than the turn, so it is only asked for when the turn has none. */
  private async resolveTurnResultText(outcome: OmpTurnOutcome): Promise<string | null> {
    // A turn that ended without an agent_end has no messages to look through. An empty text counts
    // as none, here and in the answer below.
    const said = outcome.completion === 'agent_end' ? lastAssistantTextIn(outcome.agentEnd) : null;
    if (said) return said;
    const question = 'omp get_last_assistant_text';
    try {
      const last = this.session.client.getLastAssistantText();
      return (await within(OMP_REQUEST_TIMEOUT_MS, question, last)) || null;
    } catch (error) {
      this.warn(`could not read the last assistant text for run ${this.spawn.identity.runId}`, error);
      return null;
    }
  }

  /**
   * Not awaited, so that a slow or failed answer neither delays nor spoils a turn that is already
   * concluded.
   */
  private logSessionStats(): void {
    this.session.client
      .getSessionStats()
      .then(({ tokens, cost }) =>
        this.deps.logger.debug(
          `[OmpSdkManager] run ${this.spawn.identity.runId} cumulative session stats: ${tokens.total} tokens, $${cost.toFixed(6)} (cross-check only)`,
        ),
      )
      .catch(() => {}); // nobody needs them
  }

  /**
   * Only for a session that this turn started, and after the start, because the session file may
   * be unknown before. The directory stands in when there is none.
   */
  private introduce(): void {
    const { mode, isInPlace, executable, sessionDir } = this.spawn;
    this.transcript.introduce({
      external_session_id: this.session.sessionFile ?? sessionDir,
      mcp_servers: isInPlace ? [] : [{ name: 'halvoran', status: 'configured' }],
      permission_mode: mode,
      sdk_version: `omp ${executable.version}`,
    });
  }

  private conclude(end: { answer?: string | null; failure?: string }): void {
    this.transcript.conclude({
      ...end,
      costUsd: this.projector.turnCostUsd(),
      usage: this.projector.turnUsage(),
      conversationId: this.session.sessionFile,
    });
  }

  private createProjector(): OmpTurnProjector {
    return new OmpTurnProjector(
      withoutAbsent({
        model: this.transcript.model,
        externalSessionId: this.session.sessionFile ?? undefined,
        hideUserMessage: this.spawn.options.hidePromptFromTranscript,
      }),
    );
  }

  private warn(what: string, error: unknown): void {
    this.deps.logger.warn(`[OmpSdkManager] ${what}: ${errorMessage(error)}`);
  }
}
