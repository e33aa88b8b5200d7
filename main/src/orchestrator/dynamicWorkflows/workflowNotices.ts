/** The inbox items that tell a person how a workflow has ended. */
import {
  DYNAMIC_WORKFLOW_REVIEW_SOURCE,
  type DynamicWorkflowRunState,
} from '../../../../shared/types/dynamicWorkflows';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { errorMessage } from '../../utils/errorMessage';
import { ReviewItemRouter } from '../reviewItemRouter';

/** Stands for the project of a workflow whose session is unknown, as it is for agents of workflow runs. */
export const PROJECT_ID_SENTINEL = -1;

/**
 * The ending goes into both the title and the notification type, so "stalled" gives
 * "dynamic-workflow-stalled". The run id and the source are what resolveWorkflowNotices later
 * finds the item by. A failure to create the item is logged and not passed on, so the caller need
 * not handle it.
 */
export async function fileWorkflowNotice(
  state: DynamicWorkflowRunState,
  ending: 'finished' | 'stalled',
  logger: LoggerLike,
): Promise<void> {
  const { wfRunId, projectId, runId, name } = state;
  // Without a known project there is no inbox to write to, so the ending is only logged.
  if (projectId === PROJECT_ID_SENTINEL) {
    logger.warn(
      `[dynamicWorkflowTracker] skipping review item for ${wfRunId} — session lookup failed at launch`,
    );
    return;
  }
  try {
    await ReviewItemRouter.getInstance().applyReviewItem(projectId, {
      op: 'create',
      actor: 'orchestrator',
      kind: 'notification',
      title: `Dynamic workflow ${ending}: ${name}`,
      body: describe(state),
      blocking: false,
      runId,
      source: DYNAMIC_WORKFLOW_REVIEW_SOURCE,
      payload: { kind: 'notification', notificationType: `dynamic-workflow-${ending}` },
    });
  } catch (error) {
    logger.warn(`[dynamicWorkflowTracker] review item create failed for ${wfRunId}: ${errorMessage(error)}`);
  }
}

/**
 * Builds the body line by line; the session line is left out when the session has no name.
 */
function describe({ summary, totals, agents, sessionName }: DynamicWorkflowRunState): string {
  // The recorded total wins, even if it is 0; the list of agents is counted only where no total
  // exists. One agent gives "1 subagent ran.", two give "2 subagents ran."
  const count = totals?.agentCount ?? agents.length;
  return [
    summary ?? '(no summary in the terminal record)',
    `${count} ${count === 1 ? 'subagent' : 'subagents'} ran.`,
    ...(sessionName ? [`Session: ${sessionName}`] : []),
  ].join('\n');
}

// A chat's agent works for the session's chat run, any other one for the run that the session hosts.
const pendingNotices = statement<[sessionId: string, source: string], { id: string; projectId: number }>(`
  SELECT review_items.id, review_items.project_id AS projectId
  FROM sessions JOIN review_items ON review_items.run_id IN (sessions.run_id, sessions.chat_run_id)
  WHERE sessions.id = ? AND review_items.source = ? AND review_items.status = 'pending'`);

/** Answers how many there were. */
export async function resolveWorkflowNotices(
  db: DatabaseLike,
  sessionId: string,
  actor: string,
  logger: LoggerLike,
): Promise<number> {
  // Counts only the items that were really resolved: of three found with one failing, the answer
  // is 2.
  let resolved = 0;
  for (const { id, projectId } of findPendingNotices(db, sessionId, logger)) {
    // Caught inside the loop, so that one item that cannot be resolved does not keep the rest
    // pending.
    try {
      await ReviewItemRouter.getInstance().applyReviewItem(projectId, {
        op: 'resolve',
        actor,
        reviewItemId: id,
        resolution: 'session closed (merge/dismiss)',
      });
      resolved += 1;
    } catch (error) {
      logger.warn(`[dynamicWorkflowTracker] failed to resolve review item ${id}: ${errorMessage(error)}`);
    }
  }
  return resolved;
}

/**
 * A failing query is logged and treated like an empty result, which makes resolveWorkflowNotices
 * answer 0 instead of throwing.
 */
function findPendingNotices(
  db: DatabaseLike,
  sessionId: string,
  logger: LoggerLike,
): { id: string; projectId: number }[] {
  try {
    return pendingNotices(db).all(sessionId, DYNAMIC_WORKFLOW_REVIEW_SOURCE);
  } catch (error) {
    logger.warn(
      `[dynamicWorkflowTracker] review-item sweep query failed for ${sessionId}: ${errorMessage(error)}`,
    );
    return [];
  }
}
