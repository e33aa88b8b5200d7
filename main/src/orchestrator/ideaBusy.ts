/** At most one thing works on an idea at a time. Ask right before starting something on it. */
import type { DatabaseLike } from '../../../shared/types/seams';
import { readIfThere } from '../database/olderSchema';
import { statement } from '../database/statement';
import { isRunLive } from './backlog/liveRuns';
import { listRunIdsSeededFrom } from './entityRunLinks';
import { listRunSeedIdeaIds } from './runEntityOwnership';
import { hasRunFinished } from './runs/finishedRuns';

export interface IdeaBusyReason {
  /** Which rule found the holder. */
  arm: 'seeded-run' | 'home-session' | 'origin-session';
  /** A run or a session. */
  holderId: string;
  message: string;
}

export class IdeaBusyError extends Error {
  override readonly name = 'IdeaBusyError';
  readonly code = 'idea_busy';
  readonly arm: IdeaBusyReason['arm'];
  readonly holderId: string;

  constructor(
    readonly ideaId: string,
    reason: IdeaBusyReason,
  ) {
    super(reason.message);
    this.arm = reason.arm;
    this.holderId = reason.holderId;
  }
}

/** `exceptRunId` is the run that asks on its own behalf. */
export function assertIdeaNotBusy(db: DatabaseLike, ideaId: string, exceptRunId?: string): void {
  const reason = findIdeaBusyReason(db, ideaId, exceptRunId);
  if (reason) throw new IdeaBusyError(ideaId, reason);
}

interface Holder {
  id: string;
  name: string | null;
}

const workflowOf = statement<[runId: string], Holder>(`
  SELECT run.id, workflows.name FROM workflow_runs run JOIN workflows ON workflows.id = run.workflow_id
  WHERE run.id = ?`);

const AT_WORK = `status = 'running' AND (archived = 0 OR archived IS NULL)`;
const homeSession = statement<[ideaId: string], Holder>(
  `SELECT id, name FROM sessions WHERE home_idea_id = ? AND ${AT_WORK}`,
);
const originSession = statement<[ideaId: string], Holder>(
  `SELECT id, name FROM sessions WHERE origin_idea_id = ? AND ${AT_WORK}`,
);

/** Null for a free idea. A table or column that an older database lacks holds nothing. */
export function findIdeaBusyReason(
  db: DatabaseLike,
  ideaId: string,
  exceptRunId?: string,
): IdeaBusyReason | null {
  // A run for several ideas holds none of them, so that each can be planned on its own meanwhile.
  // One that has done its work holds it no longer, although it waits to be landed or dismissed.
  const runId = listRunIdsSeededFrom(db, ideaId).find(
    (id) =>
      id !== exceptRunId &&
      isRunLive(db, id) &&
      listRunSeedIdeaIds(db, id).length === 1 &&
      !hasRunFinished(db, id),
  );
  if (runId) {
    const workflow = readIfThere(() => workflowOf(db).get(runId))?.name ?? runId;
    const message = `The run of "${workflow}" is working on this idea. Wait until it ends, or cancel it.`;
    return { arm: 'seeded-run', holderId: runId, message };
  }
  for (const [arm, sessionOf] of [
    ['home-session', homeSession],
    ['origin-session', originSession],
  ] as const) {
    const session = readIfThere(() => sessionOf(db).get(ideaId));
    if (!session) continue;
    const message = `The session "${session.name}" is working on this idea. Wait until its turn ends, or stop it.`;
    return { arm, holderId: session.id, message };
  }
  return null;
}
