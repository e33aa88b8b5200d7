/*
 * Listens to changed tasks and closes the pending inbox reminder of a human task through the
 * review-item router. For each event closingOf first chooses between resolving, dismissing and
 * doing nothing; a background job then finds the reminder by its source and closes it.
 */
import type { EventEmitter } from 'node:events';
import { STAGE_POSITIONS, type TaskChangedEvent } from '../../../shared/types/backlog';
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import { statement } from '../database/statement';
import { inBackground } from '../utils/background';
import type { DismissReviewItem, ResolveReviewItem } from './reviewItemRouter';
import { TASK_ALL_CHANNEL, taskChangeEvents } from './taskChangeRouter';

export interface HumanTaskCloserDeps {
  db: DatabaseLike;
  logger: LoggerLike;
  reviewItems: {
    applyReviewItem(projectId: number, change: ResolveReviewItem | DismissReviewItem): Promise<unknown>;
  };
  events?: EventEmitter;
}

/** Followed by the id of the task that a person has to do. */
export const HUMAN_TASK_SOURCE_PREFIX = 'human-task:';

/**
 * Since closed reminders do not match, a later event for the same task changes nothing: a task
 * that is done and archived afterwards keeps its resolved reminder.
 */
const pendingItem = statement<[source: string], { id: string }>(
  `SELECT id FROM review_items WHERE source = ? AND kind = 'human_task' AND status = 'pending'`,
);

/**
 * The inbox reminds of a task that a person has to do. Whoever finishes or drops the task, the reminder goes with it.
 * Answers the function that ends this.
 */
export function attachHumanTaskReviewItemCloser(deps: HumanTaskCloserDeps): () => void {
  const { db, logger, reviewItems, events = taskChangeEvents } = deps;
  const closeItem = (event: TaskChangedEvent) => {
    const op = closingOf(event);
    if (!op) return;
    inBackground(`[HumanTaskCloser] closing the reminder of task ${event.taskId}`, logger, async () => {
      const item = pendingItem(db).get(HUMAN_TASK_SOURCE_PREFIX + event.taskId);
      const resolution = op === 'resolve' ? 'task done' : 'task dropped';
      if (item)
        await reviewItems.applyReviewItem(event.projectId, {
          op,
          actor: event.actor,
          reviewItemId: item.id,
          resolution,
        });
    });
  };
  events.on(TASK_ALL_CHANNEL, closeItem);
  // The emitter removes a listener by identity, so this has to be the very function that was
  // added.
  return () => void events.off(TASK_ALL_CHANNEL, closeItem);
}

function closingOf({ action, task }: TaskChangedEvent): 'resolve' | 'dismiss' | null {
  if (task.type !== 'task' || task.executor !== 'human') return null;
  // Dropping is asked about before being done, so an event for a task that is both archived and
  // done answers "dismiss". That matters just when its reminder is still pending.
  const isDropped =
    action === 'deleted' || task.archived_at || task.stage_position === STAGE_POSITIONS.wontDo;
  if (isDropped) return 'dismiss';
  return task.isDone ? 'resolve' : null;
}
