/*
 * Joins the pause gate to the inbox: the gate creates, finds and settles its items through the
 * router and manager, while the two functions at the end let a caller find a run's pause and
 * resolve it. Settling done by the gate is recorded under the actor "orchestrator", that done
 * through `resolveSystemicPauseItem` under "user".
 */
import type { DecisionPayload } from '../../../../shared/types/reviews';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { HumanStepManager } from '../humanStepManager';
import { ReviewQueueSystemicPauseGate, type SystemicPauseGateDeps } from '../programmatic/systemicPauseGate';
import { ReviewItemError, ReviewItemRouter } from '../reviewItemRouter';

export type SystemicPauseWiring = Pick<SystemicPauseGateDeps, 'events' | 'channelFor' | 'logger' | 'onWake'>;

/** A pause is an item in the inbox: resolving it means "retry now", dismissing it "stop waiting". */
export function buildSystemicPauseGate(wiring: SystemicPauseWiring): ReviewQueueSystemicPauseGate {
  // Makes the resolve and dismiss handlers from one body, since only `op` differs. The project id
  // is split off because the router takes it as a separate argument.
  const settle =
    (op: 'resolve' | 'dismiss') =>
    ({ projectId, ...pause }: { projectId: number; reviewItemId: string; resolution: string }) =>
      ReviewItemRouter.getInstance().applyReviewItem(projectId, { op, actor: 'orchestrator', ...pause });
  return new ReviewQueueSystemicPauseGate({
    ...wiring,
    parker: HumanStepManager.getInstance(),
    items: {
      findPending: (runId, source) => HumanStepManager.getInstance().findPendingItemBySource(runId, source),
      async create({ projectId, ...item }) {
        const { reviewItemId } = await ReviewItemRouter.getInstance().applyReviewItem(projectId, {
          op: 'create',
          actor: 'orchestrator',
          kind: 'decision',
          blocking: true,
          ...item,
        });
        return reviewItemId;
      },
      resolve: settle('resolve'),
      dismiss: settle('dismiss'),
    },
  });
}

export interface SystemicPause {
  reviewItemId: string;
  projectId: number;
  /** Null for one that an older release wrote differently. */
  payload: DecisionPayload | null;
}

/** The pause of the run, whichever step it holds up. */
export async function findPendingSystemicPause(runId: string): Promise<SystemicPause | null> {
  const pause = await HumanStepManager.getInstance().findPendingSystemicPauseItem(runId);
  if (!pause) return null;
  const { payloadJson, ...item } = pause;
  const payload = parsedJson(payloadJson ?? '');
  // An item whose payload is not marked this way is still returned, with a null payload, so the
  // caller keeps the ids needed to settle it.
  const isPause = isRecord(payload) && payload['gate'] === 'systemic-pause';
  // `kind` comes after the spread and so replaces whatever was stored.
  return { ...item, payload: isPause ? { ...payload, kind: 'decision' } : null };
}

/** "gone" when somebody else has settled it. */
export async function resolveSystemicPauseItem(
  { projectId, reviewItemId }: Pick<SystemicPause, 'projectId' | 'reviewItemId'>,
  resolution: string,
): Promise<'resolved' | 'gone'> {
  const change = { op: 'resolve', actor: 'user', reviewItemId, resolution } as const;
  try {
    // The `await` has to stay inside the `try`, or a rejection would bypass the `catch` below.
    await ReviewItemRouter.getInstance().applyReviewItem(projectId, change);
    return 'resolved';
  } catch (error) {
    // Only this code means that the item is no longer open. Any other error is passed on, so that
    // a failed write is not mistaken for a settled pause.
    if (error instanceof ReviewItemError && error.code === 'invalid_status') return 'gone';
    throw error;
  }
}
