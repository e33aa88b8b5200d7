/**
 * Work in a sprint that only a person can do. No lane waits for it and none shows it, so each such task gets a card
 * in the inbox, which closes with the task.
 */
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { groupedBy } from '../../../../shared/utils/groupedBy';
import { statement } from '../../database/statement';
import { errorMessage } from '../../utils/errorMessage';
import type { ReviewItemRouter } from '../reviewItemRouter';

export interface MintedBatch {
  projectId: number;
  batchId: string;
  taskIds: readonly string[];
}

interface HumanEdge {
  humanId: string;
  humanRef: string;
  humanTitle: string;
  dependentRef: string;
}

// Whoever has finished it, or will not do it, has nothing left to be told.
const humanEdges = statement<[taskIds: string], HumanEdge>(`
  SELECT human.id AS humanId, human.ref AS humanRef, human.title AS humanTitle, task.ref AS dependentRef
  FROM task_dependencies edge
  JOIN tasks human ON human.id = edge.depends_on_task_id
  JOIN tasks task ON task.id = edge.task_id
  LEFT JOIN board_stages stage ON stage.id = human.stage_id
  WHERE edge.kind = 'blocking' AND human.executor = 'human' AND human.archived_at IS NULL
    AND COALESCE(stage.is_terminal, 0) = 0
    AND edge.task_id IN (SELECT value FROM json_each(?))
  ORDER BY edge.id`);

export interface HumanPrerequisite {
  humanRef: string;
  humanTitle: string;
  dependentRefs: string[];
}

/** Answers how many cards are new. */
export async function surfaceHumanPrerequisites(
  db: DatabaseLike,
  router: Pick<ReviewItemRouter, 'createIfNoPending'>,
  { projectId, taskIds }: MintedBatch,
): Promise<number> {
  const edges = groupedBy(humanEdges(db).all(JSON.stringify(taskIds)), ({ humanId }) => humanId);
  let count = 0;
  for (const [humanId, [first, ...more]] of edges) {
    if (!first) continue;
    const { humanRef, humanTitle } = first;
    const dependentRefs = [first, ...more].map(({ dependentRef }) => dependentRef);
    const { created } = await router.createIfNoPending(projectId, {
      op: 'create',
      actor: 'orchestrator',
      kind: 'human_task',
      blocking: false,
      title: `Human work: ${humanRef} ${humanTitle}`,
      body: composeBody({ humanRef, humanTitle, dependentRefs }),
      source: `human-task:${humanId}`,
      entityType: 'task',
      entityId: humanId,
    });
    if (created) count += 1;
  }
  return count;
}

export function composeBody({ humanRef, humanTitle, dependentRefs }: HumanPrerequisite): string {
  const [only] = dependentRefs;
  return [
    `**${humanRef} — ${humanTitle}** is a human task: work only a person can do.`,
    '',
    dependentRefs.length === 1
      ? `${only} depends on this work.`
      : `${dependentRefs.length} sprint tasks depend on this work: ${dependentRefs.join(', ')}.`,
    '',
    'The sprint continues without waiting; mark this task done on the board when the work is finished.',
  ].join('\n');
}

/** For the store of sprints, which calls it for each new one. The sprint never fails over it. */
export function humanPrerequisiteSink(
  db: DatabaseLike,
  getRouter: () => Pick<ReviewItemRouter, 'createIfNoPending'>,
  logger: LoggerLike,
): (batch: MintedBatch) => void {
  return (batch) => {
    const surfaced = (async () => surfaceHumanPrerequisites(db, getRouter(), batch))();
    surfaced.catch((error: unknown) => {
      const context = { batchId: batch.batchId, error: errorMessage(error) };
      logger.warn('[Halvoran] human-prerequisite surfacing failed (ignored)', context);
    });
  };
}
