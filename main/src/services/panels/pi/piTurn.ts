/*
 * Follows one pi process from the message it is sent to the result that is stored and shown.
 * Events come in through follow, which writes them to the transcript and remembers the final
 * agent_end; when the process has closed, answerAfter makes an answer or an error of it, and
 * conclude records either one. A stop silences all of this: later events are dropped, and run
 * answers undefined instead of failing.
 */
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { errorMessage } from '../../../utils/errorMessage';
import type { CliSpawnOutcome } from '../cli/AbstractCliManager';
import { messageFor } from '../cli/earlierTalk';
import type { LaneTurn } from '../cli/turnLaneManager';
import { TurnTranscript } from '../cli/turnTranscript';
import {
  failureTextIn,
  isTerminalAgentEnd,
  lastAssistantTextIn,
  liveOutputOf,
  OMP_UNKNOWN,
  type OmpAgentEnd,
  type OmpEvent,
  OmpTurnProjector,
  turnFailed,
} from '../omp/rpc';
import type { PiProcess, PiSpawn } from './piRun';

const PI_EVENT_SOURCE = { provider: 'pi', runtime: 'pi-sdk' } as const;

/** One turn, which is one process. pi speaks of it as OMP does. */
export class PiTurn implements LaneTurn {
  private readonly projector: OmpTurnProjector;
  private readonly transcript: TurnTranscript;
  /** The first one after which pi doesn't try again. */
  private agentEnd: OmpAgentEnd | undefined;
  /**
   * Read again after each wait, since stop can be called while the process is at work.
   */
  private isStopped = false;

  constructor(
    private readonly spawn: PiSpawn,
    private readonly agent: PiProcess,
    private readonly deps: { db: DatabaseLike; onOutput: (data: unknown) => void; logger: LoggerLike },
  ) {
    const { identity, options } = spawn;
    this.transcript = new TurnTranscript({ ...deps, source: PI_EVENT_SOURCE, identity, options });
    this.projector = new OmpTurnProjector({
      source: PI_EVENT_SOURCE,
      model: this.transcript.model,
      externalSessionId: agent.conversationId,
      hideUserMessage: true, // it is what was sent
    });
  }

  async run(): Promise<CliSpawnOutcome | void> {
    const { agent, transcript, spawn } = this;
    try {
      // A stop that came before the start means that no process is started at all.
      if (this.isStopped) return undefined;
      const permission_mode = spawn.mode;
      transcript.announce({ permission_mode, command: 'pi --mode json' });
      // The conversation id is known before pi runs, so it can be recorded at once and is kept
      // even if the process fails.
      transcript.recordInvocation()(agent.conversationId);
      transcript.introduce({ permission_mode, external_session_id: agent.conversationId, mcp_servers: [] });
      const { identity, options } = spawn;
      const isFirst = options.agentInvocationStepId !== undefined; // each step begins a conversation of its own
      const message = messageFor(this.deps.db, identity, options, !isFirst);
      const exitCode = await agent.run(message, (event) => this.follow(event));
      if (this.isStopped) return undefined;
      // Throws for a failed turn, so failures found after a normal exit and failures of the
      // process itself both end in the catch below.
      const resultText = this.answerAfter(exitCode);
      this.conclude({ answer: resultText });
      return { resultText };
    } catch (error) {
      // Ending the process makes agent.run reject with the signal's name, which is no failure when
      // the user wanted the stop.
      if (this.isStopped) return undefined;
      this.conclude({ failure: errorMessage(error) });
      throw error;
    } finally {
      transcript.close();
    }
  }

  stop(): void {
    // Sets only the flag; the process has to be ended by whoever holds the PiProcess.
    this.isStopped = true;
  }

  private follow(event: OmpEvent): void {
    if (this.isStopped) return;
    // An agent_end after which pi tries again is passed over, so a busy model does not fail the
    // turn. The first final one stays, whatever follows.
    if (event.type === 'agent_end' && isTerminalAgentEnd(event)) this.agentEnd ??= event;
    const live = liveOutputOf(event);
    // Comes before the check for unknown events, so live output is written whatever type the event
    // has.
    if (live) this.transcript.write(live);
    // Its own bookkeeping has frames that OMP lacks.
    if (event.type === OMP_UNKNOWN) return;
    for (const projected of this.projector.project(event)) {
      // The result is written by conclude once the process has closed; passing this one on as well
      // would give the turn two results.
      if (projected.type !== 'agent_result') this.transcript.emit(projected);
    }
  }

  /** pi ends with exit code 0 also when the model could not be reached. */
  private answerAfter(exitCode: number | null): string | null {
    // Without a final agent_end pi's own error text is the best reason. The exit code is named
    // only when that text is empty.
    if (!this.agentEnd) {
      throw new Error(this.agent.lastWords() || `pi ended with exit code ${exitCode} before it had answered`);
    }
    if (turnFailed(this.agentEnd)) {
      throw new Error(failureTextIn(this.agentEnd) ?? 'pi ended the turn without saying why');
    }
    // Can be null, and the turn still counts as answered.
    return lastAssistantTextIn(this.agentEnd);
  }

  /**
   * Cost and usage come from the events projected so far, so a failed turn reports what it had
   * used up to then.
   */
  private conclude(end: { answer?: string | null; failure?: string }): void {
    this.transcript.conclude({
      ...end,
      costUsd: this.projector.turnCostUsd(),
      usage: this.projector.turnUsage(),
      conversationId: this.agent.conversationId,
    });
  }
}
