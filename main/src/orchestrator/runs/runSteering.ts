import { EventEmitter } from 'node:events';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import type { CliOutputEvent } from '../../services/panels/cli/cliContract';
import { errorMessage } from '../../utils/errorMessage';
import { createRunDirectives, type RunDirectives } from '../programmatic/runDirectives';
import { bridgeEvents, type RunEventBridge, type RunStreamPublisher } from './runEventBridge';
import { forgetStepDirectives, listStepDirectives, saveStepDirective } from './stepDirectives';

type Source = EventEmitter<{ output: [CliOutputEvent] }>;

/**
 * How people and the supervisor steer the walks of runs, and how the supervisor speaks in their transcripts. Both
 * outlive each walk: what is steered while a run rests counts for the next one, and people go on talking meanwhile.
 */
export class RunSteering {
  private readonly directives = new Map<string, RunDirectives>();
  private readonly transcripts = new Map<string, { source: Source; bridge: RunEventBridge }>();

  constructor(
    private readonly deps: { publisher?: RunStreamPublisher; db?: DatabaseLike; logger: LoggerLike },
  ) {}

  peek(runId: string): RunDirectives | undefined {
    return this.directives.get(runId);
  }

  of(runId: string): RunDirectives {
    const directives = this.directives.get(runId) ?? this.restore(runId);
    this.directives.set(runId, directives);
    return directives;
  }

  /** A run that the last process has led is steered as before. */
  private restore(runId: string): RunDirectives {
    const directives = createRunDirectives();
    const { db } = this.deps;
    for (const { stepId, guidance, isSkipped } of db ? listStepDirectives(db, runId) : []) {
      if (guidance) directives.stepGuidance.set(stepId, guidance);
      if (isSkipped) directives.userSkippedStepIds.add(stepId);
    }
    return directives;
  }

  guide(runId: string, stepId: string, text: string): void {
    this.of(runId).stepGuidance.set(stepId, text);
    this.save(runId, stepId);
  }

  skip(runId: string, stepId: string, isSkipped: boolean): void {
    const { userSkippedStepIds } = this.of(runId);
    if (isSkipped) userSkippedStepIds.add(stepId);
    else userSkippedStepIds.delete(stepId);
    this.save(runId, stepId);
  }

  private save(runId: string, stepId: string): void {
    const { stepGuidance, userSkippedStepIds } = this.of(runId);
    const directive = { guidance: stepGuidance.get(stepId), isSkipped: userSkippedStepIds.has(stepId) };
    if (this.deps.db) saveStepDirective(this.deps.db, runId, stepId, directive);
  }

  rewindLane(runId: string, itemId: string, stepId: string): void {
    const { laneRewinds, laneInterrupts } = this.of(runId);
    laneRewinds.set(itemId, stepId); // a lane that wakes without it would take that for a failure
    try {
      laneInterrupts.get(itemId)?.();
    } catch (error) {
      const context = { runId, itemId, stepId, error: errorMessage(error) };
      this.deps.logger.warn('[RunExecutor] lane rewind interrupt threw (fail-soft)', context);
    }
  }

  /** Answers the function that puts an event into the run's transcript. No lane stores it: it comes from no agent. */
  openTranscript(runId: string): (event: object) => void {
    const { publisher, db, logger } = this.deps;
    if (!publisher || !db) return () => {};
    if (!this.transcripts.has(runId)) {
      const source: Source = new EventEmitter();
      this.transcripts.set(runId, { source, bridge: bridgeEvents({ runId, source, publisher, db, logger }) });
    }
    const ids = { panelId: runId, sessionId: runId };
    return (data) =>
      void this.transcripts
        .get(runId)
        ?.source.emit('output', { ...ids, type: 'json', data, timestamp: new Date() });
  }

  dispose(runId: string): void {
    this.transcripts.get(runId)?.bridge.dispose();
    this.transcripts.delete(runId);
    this.directives.delete(runId);
    if (this.deps.db) forgetStepDirectives(this.deps.db, runId);
  }
}
