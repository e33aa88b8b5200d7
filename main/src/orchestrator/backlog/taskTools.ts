/** What the agents' tools for the board do. Ids and refs count only within the project of the caller. */
import { z } from 'zod';
import {
  BACKLOG_CATEGORIES,
  BACKLOG_ENTITY_TYPES,
  BACKLOG_PRIORITIES,
  type BacklogEntityType,
  type BacklogTaskItem,
  IDEA_SCOPES,
  STAGE_POSITIONS,
} from '../../../../shared/types/backlog';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { inBackground } from '../../utils/background';
import {
  resolveBacklogRef,
  selectIdeaAttachments,
  selectProjectBacklog,
  selectTaskById,
} from '../backlogReadModel';
import type { RunCaller } from '../mcpServer/agentCaller';
import { pageOf, sliceOf } from '../mcpServer/answerPages';
import { ToolRefusal } from '../mcpServer/toolRegistry';
import { documentText, LONGEST_LIST, noteText, shortText, titleText } from '../mcpServer/toolTexts';
import { openConflictNotes } from '../openConflictNotes';
import { TaskChangeRouter } from '../taskChangeRouter';
import { findEntity, findEntityById } from './entityTable';
import { experimentTagOfRun, isOfSameArm } from './experimentSandbox';
import { selectBoardStages } from './stages';
import { selectTaskFiles } from './taskFiles';

export interface TaskToolsDeps {
  db: DatabaseLike;
  logger: LoggerLike;
  /** Gives a run the documents that follow from what it has written. */
  handleEntityWrite?: (runId: string, type: BacklogEntityType) => unknown;
}

/**
 * Shared by creating and updating, which is why nothing in it is required. What an agent leaves
 * out arrives as undefined.
 */
const content = {
  summary: noteText.optional().describe('One or two sentences.'),
  body: documentText.optional().describe('Markdown.'),
  priority: z.enum(BACKLOG_PRIORITIES).optional().describe('P0 is the highest.'),
  category: z.enum(BACKLOG_CATEGORIES).optional(),
  scope: z.enum(IDEA_SCOPES).optional().describe('Of an idea: "small" when one or two tasks will do.'),
  originating_idea_id: shortText.optional().describe('The idea that it comes from.'),
  parent_epic_id: shortText.optional().describe('The epic of a task.'),
  depends_on: z
    .array(shortText)
    .max(LONGEST_LIST)
    .optional()
    .describe('Tasks that have to be finished before this one.'),
  files: z
    .array(z.object({ path: shortText, ownership: z.enum(['owned', 'readonly']).default('owned') }))
    .max(LONGEST_LIST)
    .optional()
    .describe('Files that the task will touch, from the root of the repository.'),
};

/**
 * Only here are the type and the title required.
 */
export const createTaskInput = z.object({
  task_type: z.enum(BACKLOG_ENTITY_TYPES),
  title: titleText,
  ...content,
});

export async function createTask(
  deps: TaskToolsDeps,
  args: z.output<typeof createTaskInput>,
  caller: RunCaller,
) {
  const { task_type: entityType, depends_on: dependsOn, files, ...given } = args;
  const { projectId, runId, actor } = caller;
  // The ids are resolved while the change is being put together, so an unknown idea, epic or
  // dependency is refused before anything is written.
  const { taskId } = await TaskChangeRouter.getInstance().applyChange(projectId, {
    actor,
    runId,
    entityType,
    ...contentOf(given),
    ...lineageOf(deps.db, given, caller),
    dependsOn: dependsOn?.map((task) => requireId(deps.db, task, caller)),
    files,
  });
  return written(deps, taskId, caller);
}

/**
 * There is no `task_type`, so an update cannot turn a task into an epic or an idea.
 */
export const updateTaskInput = z.object({
  task_id: z.string().describe('An id or a ref, such as TASK-042.'),
  title: titleText.optional(),
  ...content,
  expected_version: z.number().int().optional().describe('Refuses when somebody has changed it since.'),
});

export async function updateTask(
  deps: TaskToolsDeps,
  args: z.output<typeof updateTaskInput>,
  caller: RunCaller,
) {
  const { task_id, depends_on, files, expected_version: expectedVersion, ...given } = args;
  const { projectId, runId, actor } = caller;
  // The ref becomes an id first, because the change names its entity by id. This also refuses
  // entities that the caller may not see.
  const taskId = requireId(deps.db, task_id, caller);
  await TaskChangeRouter.getInstance().applyChange(projectId, {
    actor,
    runId,
    taskId,
    fields: contentOf(given),
    ...lineageOf(deps.db, given, caller),
    dependsOn: depends_on?.map((task) => requireId(deps.db, task, caller)),
    files,
    expectedVersion,
  });
  return written(deps, taskId, caller);
}

/**
 * Picks the plain fields by name, so the ids of the idea and the epic, which are still unresolved
 * refs in `given`, do not slip into the change.
 */
function contentOf(given: Partial<z.output<typeof createTaskInput>>) {
  const { title, summary, body, priority, category, scope } = given;
  return { title, summary, body, priority, category, scope };
}

/**
 * An id that is left out or empty comes out as undefined, and one that cannot be resolved makes
 * requireId throw. listTasks uses this too, for its filters.
 */
function lineageOf(
  db: DatabaseLike,
  given: { originating_idea_id?: string; parent_epic_id?: string },
  caller: RunCaller,
) {
  const { originating_idea_id: idea, parent_epic_id: epic } = given;
  return {
    originatingIdeaId: idea ? requireId(db, idea, caller) : undefined,
    parentEpicId: epic ? requireId(db, epic, caller) : undefined,
  };
}

function written(deps: TaskToolsDeps, taskId: string, { runId }: RunCaller) {
  // Read again after the change, so the version in the answer is the one to give as
  // `expected_version` next time.
  const { type, row } = findEntityById(deps.db, taskId)!;
  // The documents are not awaited, so the agent has its answer without them.
  inBackground(`[AgentTools] documents of run ${runId}`, deps.logger, () =>
    deps.handleEntityWrite?.(runId, type),
  );
  return { task_id: taskId, ref: row.ref, version: row.version };
}

export const getTaskInput = z.object({
  task_id: z.string().describe('An id or a ref, such as TASK-042.'),
  offset: z
    .number()
    .int()
    .min(0)
    .default(0)
    .describe('Where in a long body to go on: "next" of the answer before.'),
});

export function getTask(
  { db }: TaskToolsDeps,
  { task_id, offset }: z.output<typeof getTaskInput>,
  caller: RunCaller,
) {
  // requireId has just found the entity, hence the "!".
  const item = selectTaskById(db, requireId(db, task_id, caller))!;
  const notes = openConflictNotes(db, item.id);
  // Summary, dependencies, files, attachments and notes may each take a sixth. Files belong to
  // tasks and attachments to ideas, so at most four of these occur together. With a `maxAnswer` of
  // 60000 each gets 10000, which leaves about 20000 for the short fields and the body.
  const share = caller.maxAnswer / 6;
  // Cuts a list to its share and says how much is missing: of 30 items with `next` at 12, the
  // first 12 are kept and "and 18 more" follows. These lists cannot be paged further, as `offset`
  // applies to the body alone.
  const beginningOf = <Item>(items: readonly Item[] = []) => {
    const { page, next } = pageOf(items, 0, share);
    return next === undefined ? page : [...page, `and ${items.length - next} more`];
  };
  const told = {
    ...shortRow(item, stageLabels(db, caller.projectId)),
    summary: item.summary && sliceOf(item.summary, 0, share).slice,
    category: item.category,
    scope: item.scope ?? undefined,
    version: item.version,
    executor: item.type === 'task' ? item.executor : undefined,
    depends_on: beginningOf(item.blockedBy),
    files: item.type === 'task' ? beginningOf(selectTaskFiles(db, item.id)) : undefined,
    attachments: item.type === 'idea' ? beginningOf(attachedFiles(db, item.id)) : undefined,
    notes: notes.length > 0 ? beginningOf(notes) : undefined,
  };
  // Has to come after `told` is complete, since the body gets whatever the rest has left. JSON
  // drops the undefined fields, so they cost nothing.
  const room = caller.maxAnswer - JSON.stringify(told).length;
  // `next` is the offset for the following call. Every page repeats the other fields, not only the
  // first.
  const { slice: body, next } = sliceOf(item.body ?? '', offset, room);
  return { ...told, body, next };
}

/** Agents read the files themselves. */
const attachedFiles = (db: DatabaseLike, ideaId: string) =>
  selectIdeaAttachments(db, ideaId).map(({ name, path }) => ({ name, path }));

export const listTasksInput = z.object({
  task_type: z.enum(BACKLOG_ENTITY_TYPES).optional(),
  originating_idea_id: shortText.optional().describe('Only what comes from this idea.'),
  parent_epic_id: shortText.optional().describe('Only the tasks of this epic.'),
  include_finished: z.boolean().default(false),
  next: z.number().int().min(0).default(0).describe('From the answer before.'),
});

export function listTasks(
  { db }: TaskToolsDeps,
  { task_type, include_finished, next: from, ...lineage }: z.output<typeof listTasksInput>,
  caller: RunCaller,
) {
  const { projectId, maxAnswer } = caller;
  // Resolved before the search, so an unknown idea or epic is refused instead of giving an empty
  // list.
  const { originatingIdeaId, parentEpicId } = lineageOf(db, lineage, caller);
  // Stages from "done" onwards count as finished, as their positions are not below it. The
  // visibility comes last because it may read the database for an entity of an experiment.
  const isWanted = (item: BacklogTaskItem) =>
    (!task_type || item.type === task_type) &&
    (!originatingIdeaId || item.originating_idea_id === originatingIdeaId) &&
    (!parentEpicId || item.parent_epic_id === parentEpicId) &&
    (include_finished || item.stage_position < STAGE_POSITIONS.done) &&
    item.archived_at === null &&
    item.decomposed_at === null &&
    isVisible(db, item, caller);
  const labels = stageLabels(db, projectId);
  // Entities of experiments have to be loaded so that the caller's own arm is among them;
  // isVisible then removes the other arm. Children are lifted beside their parent and filtered on
  // their own, so an open task still shows when its epic is finished.
  const rows = selectProjectBacklog(db, projectId, { includeExperimentTagged: true })
    .flatMap(({ children = [], ...item }) => [item, ...children])
    .filter(isWanted)
    .map((item) => shortRow(item, labels));
  // `from` is an index into the filtered rows, which are collected anew on each call, so the
  // following pages need the same filters as the first.
  const { page, next } = pageOf(rows, from, maxAnswer);
  return { tasks: page, next };
}

/** What does not apply is left out. */
function shortRow(item: BacklogTaskItem, labels: Map<string, string>) {
  // Null links and a false `draft` become undefined, which JSON omits. An idea is never marked as
  // a draft.
  return {
    task_id: item.id,
    ref: item.ref,
    task_type: item.type,
    title: item.title,
    stage: labels.get(item.stage_id),
    priority: item.priority,
    originating_idea_id: item.originating_idea_id ?? undefined,
    parent_epic_id: item.parent_epic_id ?? undefined,
    ready_to_work: item.readyToWork,
    draft: (item.type !== 'idea' && item.approved_at === null) || undefined,
  };
}

/**
 * Covers the default board only; an entity in a stage elsewhere is shown without a stage.
 */
function stageLabels(db: DatabaseLike, projectId: number): Map<string, string> {
  return new Map(selectBoardStages(db, projectId).map(({ id, label }) => [id, label]));
}

function requireId(db: DatabaseLike, identifier: string, caller: RunCaller): string {
  const { projectId } = caller;
  // An id is tried before a ref. Both lookups get the project, which findEntityById below does
  // not, so they have to come first.
  const id = findEntity(db, projectId, identifier)
    ? identifier
    : resolveBacklogRef(db, projectId, identifier);
  // An entity of the other arm gets the same refusal as one that does not exist, so the answer
  // does not give it away.
  if (id && isVisible(db, findEntityById(db, id)!.row, caller)) return id;
  throw new ToolRefusal('not_found', `There is no ${identifier} here. halvoran_list_tasks has the ids.`);
}

/** The agents of an experiment see the board and what their own arm has made of it, but not the other arm. */
function isVisible(
  db: DatabaseLike,
  { id, experiment_id }: Pick<BacklogTaskItem, 'id' | 'experiment_id'>,
  { runId }: RunCaller,
): boolean {
  // Without an experiment the entity is visible at once and nothing is read. Otherwise the whole
  // row is fetched, because the items of a list are passed here with only their id and experiment
  // in the type.
  return !experiment_id || isOfSameArm(experimentTagOfRun(db, runId), findEntityById(db, id)!.row);
}
