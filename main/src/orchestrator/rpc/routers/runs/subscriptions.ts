/*
 * Streams the events of runs to the page. Each procedure turns one emitter channel into an async
 * iterable, which ends with the request's signal, and passes it through a shared filter on the run
 * id. Status changes and step transitions of all runs share one channel each, so there the filter
 * does the selecting; lane changes already come on a channel derived from the run id.
 */
import { z } from 'zod';
import type { SprintLaneChangedEvent } from '../../../../../../shared/types/sprintBatch';
import type { RunStatus } from '../../../../../../shared/workflows/runStateMachine';
import type { StepTransition } from '../../../runs/stepTransitionBridge';
import { sprintLaneChannel, sprintLaneEvents } from '../../../sprintLaneStore';
import { runStatusEvents, stepTransitionEvents } from '../../events';
import { protectedProcedure } from '../../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../../streams';

/**
 * An empty id is refused, which matters because the filter below takes a falsy id for every run.
 */
const ofRun = z.strictObject({ runId: z.string().min(1) });

/** Each event counts by itself, so none is held back or joined with another. */
export const subscriptionProcedures = {
  /** Of one run, or of all. */
  onStatusChanged: protectedProcedure
    .input(ofRun.partial().optional())
    .subscription(({ input, signal = NEVER_ABORTED }) =>
      ofRunId(
        eventToAsyncIterable<{ runId: string; status: RunStatus }>(runStatusEvents, 'changed', signal),
        input?.runId,
      ),
    ),
  onStepTransition: protectedProcedure
    .input(ofRun)
    .subscription(({ input, signal = NEVER_ABORTED }) =>
      ofRunId(eventToAsyncIterable<StepTransition>(stepTransitionEvents, 'transition', signal), input.runId),
    ),
  onSprintLaneChanged: protectedProcedure
    .input(ofRun)
    .subscription(({ input: { runId }, signal = NEVER_ABORTED }) =>
      ofRunId(
        eventToAsyncIterable<SprintLaneChangedEvent>(sprintLaneEvents, sprintLaneChannel(runId), signal),
        runId,
      ),
    ),
};

async function* ofRunId<Event extends { runId: string }>(events: AsyncIterable<Event>, runId?: string) {
  // Without an id everything passes; with `r1`, an event of `r2` is skipped and the loop waits on.
  // A consumer that stops early also closes the source, since leaving `for await` returns its
  // iterator.
  for await (const event of events) if (!runId || event.runId === runId) yield event;
}
