import type { BacklogEntityType } from '../../../shared/types/backlog';
import type { DatabaseLike } from '../../../shared/types/seams';
import { readIfThere } from '../database/olderSchema';
import { statement } from '../database/statement';

/** The entity with everything below it. Ids are unique over all types. */
const FAMILY = `
  SELECT @id
  UNION SELECT id FROM epics WHERE originating_idea_id = @id
  UNION SELECT id FROM tasks WHERE originating_idea_id = @id
  UNION SELECT id FROM tasks WHERE parent_epic_id = @id
  UNION SELECT tasks.id FROM tasks JOIN epics ON epics.id = tasks.parent_epic_id
        WHERE epics.originating_idea_id = @id`;

/** Joined to `workflow_runs run`: each idea that the run was started with. What is stored may be no JSON. */
export const SEED_IDEAS = `
  json_each(CASE WHEN json_valid(run.seed_idea_ids) THEN run.seed_idea_ids ELSE '[]' END) seed`;

type RunsOf = [{ id: string }];

const directRuns = statement<RunsOf, { id: string }>(
  `SELECT id FROM workflow_runs WHERE task_id IN (${FAMILY})`,
);
const sprintRuns = statement<RunsOf, { id: string }>(`
  SELECT DISTINCT workflow_runs.id
  FROM sprint_batch_tasks lane JOIN workflow_runs ON workflow_runs.batch_id = lane.batch_id
  WHERE lane.task_id IN (${FAMILY})`);
const seededRuns = statement<RunsOf, { id: string }>('SELECT id FROM workflow_runs WHERE seed_idea_id = @id');
const batchSeededRuns = statement<RunsOf, { id: string }>(
  `SELECT DISTINCT run.id FROM workflow_runs run, ${SEED_IDEAS} WHERE seed.value = @id`,
);

/** The runs that work or have worked on an entity, or on anything below it. */
export function listRunIdsForEntity(db: DatabaseLike, type: BacklogEntityType, id: string): string[] {
  const runs = [directRuns, sprintRuns].flatMap((runsOf) => readIfThere(() => runsOf(db).all({ id })) ?? []);
  const seeded = type === 'idea' ? listRunIdsSeededFrom(db, id) : [];
  return [...new Set([...runs.map((run) => run.id), ...seeded])];
}

/** The runs that were started with the idea, alone or among others. */
export function listRunIdsSeededFrom(db: DatabaseLike, ideaId: string): string[] {
  const runs = [seededRuns, batchSeededRuns].flatMap(
    (runsOf) => readIfThere(() => runsOf(db).all({ id: ideaId })) ?? [],
  );
  return [...new Set(runs.map((run) => run.id))];
}
