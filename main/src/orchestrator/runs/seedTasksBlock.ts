import type { BacklogEntityType } from '../../../../shared/types/backlog';
import type { LoggerLike } from '../../../../shared/types/seams';
import { errorMessage } from '../../utils/errorMessage';

/** What the prompts of a run say of an idea, an epic or a task. */
export interface SeedItem {
  type: BacklogEntityType;
  title: string | null;
  summary: string | null;
  body: string | null;
  scope: string | null;
  ref?: string | null;
  /** Null for epics and tasks, which have none. */
  attachments?: { name: string; path: string }[] | null;
}

export interface SeedItemReader {
  read(id: string): SeedItem | null;
}

/** The tasks of a sprint, for below the heading "# Sprint tasks". Null when there is nothing to say. */
export function buildSeedTasksBlock(
  batchId: string,
  lanes: { listLaneTaskIds(batchId: string): string[] },
  items: SeedItemReader,
  logger: LoggerLike,
): string | null {
  let taskIds: string[];
  try {
    taskIds = lanes.listLaneTaskIds(batchId);
  } catch (error) {
    logger.warn(`buildSeedTasksBlock: lane listing failed for batch ${batchId}: ${errorMessage(error)}`);
    return null;
  }
  const sections = taskIds.flatMap((taskId) => {
    try {
      return taskSection(taskId, items.read(taskId)) ?? [];
    } catch (error) {
      const reason = errorMessage(error);
      logger.warn(`buildSeedTasksBlock: could not resolve task ${taskId} for batch ${batchId}: ${reason}`);
      return [];
    }
  });
  if (sections.length === 0) return null;
  const tasks = sections.length === 1 ? '1 task' : `${sections.length} tasks`;
  return [`This sprint covers ${tasks}. Execute ALL of them.`, ...sections].join('\n\n');
}

function taskSection(taskId: string, task: SeedItem | null): string | null {
  const [title, summary, body] = [task?.title, task?.summary, task?.body].map((text) => text?.trim() ?? '');
  if (!title && !summary && !body) return null;
  const label = task?.ref?.trim() || taskId;
  return paragraphs(title ? `## ${label}: ${title}` : `## ${label}`, summary, body);
}

/** Puts a blank line between those that say something. */
export function paragraphs(...texts: (string | null | undefined)[]): string {
  return texts.flatMap((text) => text?.trim() || []).join('\n\n');
}
