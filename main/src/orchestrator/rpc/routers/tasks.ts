/*
 * Serves the backlog board. Reads go straight to selections on the context's database, while
 * changes go through the shared `TaskChangeRouter` with the user as actor. Edits, moves, archiving
 * and decomposing are the same kind of change with different fields and meet in `update`;
 * dependencies have a helper of their own. All mutations end in `change`, which checks the context
 * and translates errors. The page then hears of changes on the channel of one project or of all.
 */
import { z } from 'zod';
import {
  BACKLOG_CATEGORIES,
  BACKLOG_ENTITY_TYPES,
  BACKLOG_PRIORITIES,
  type BacklogTaskItem,
  IDEA_SCOPES,
  TASK_EXECUTORS,
  type TaskChangedEvent,
  USER_ACTOR,
} from '../../../../../shared/types/backlog';
import { withoutAbsent } from '../../../../../shared/utils/withoutAbsent';
import { selectBoardStages } from '../../backlog/stages';
import {
  selectIdeaAttachments,
  selectIdeaDecomposition,
  selectProjectBacklog,
  selectRunDecomposition,
  selectTaskById,
} from '../../backlogReadModel';
import {
  TASK_ALL_CHANNEL,
  TaskChangeRouter,
  taskChangeEvents,
  taskProjectChannel,
  type UpdateEntity,
} from '../../taskChangeRouter';
import { type RpcContext, requireField } from '../context';
import { rethrowAsRpcError } from '../errors';
import { protectedProcedure, router } from '../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../streams';
import { taskChangeCodes } from '../taskChangeCodes';

const attachment = z.strictObject({
  id: z.string().min(1),
  name: z.string(),
  path: z.string().min(1),
  type: z.string().min(1),
  size: z.int().min(0),
});

/**
 * Creating needs the title, while updating makes all of these optional. Null and absent differ:
 * null is a value to store, as when a summary is cleared, and absent leaves the field alone.
 * Priority, category and executor can be left out but not cleared. Unknown keys are refused.
 */
const content = z.strictObject({
  title: z.string(),
  summary: z.string().nullable().optional(),
  body: z.string().nullable().optional(),
  priority: z.enum(BACKLOG_PRIORITIES).optional(),
  category: z.enum(BACKLOG_CATEGORIES).optional(),
  repo: z.string().nullable().optional(),
  scope: z.enum(IDEA_SCOPES).nullable().optional(),
  executor: z.enum(TASK_EXECUTORS).optional(),
  attachments: z.array(attachment).nullable().optional(),
});

/**
 * Null asks for all projects and has to be said outright; leaving the key out is an error.
 */
const anyProject = z.strictObject({ projectId: z.int().nullable() });
const ofEntity = z.strictObject({ projectId: z.int(), taskId: z.string() });

/**
 * `taskId` is the one that waits: if `Page` depends on `Index`, then `Page` lists `Index` under
 * `blockedBy`.
 */
const ofDependency = ofEntity.extend({ dependsOnTaskId: z.string() });

/** The board as the user works it. An entity of any type goes by `taskId`. */
export const tasksRouter = router({
  list: protectedProcedure
    .input(anyProject.extend({ withoutBodies: z.boolean().optional() }))
    .query(({ ctx, input: { projectId, withoutBodies } }) => {
      const items = selectProjectBacklog(requireField(ctx, 'db'), projectId);
      // The bodies are cut after the selection, so this spares the page the data but not the
      // database the reading.
      return withoutBodies ? items.map(withoutBody) : items;
    }),
  listStages: protectedProcedure
    .input(z.strictObject({ projectId: z.int() }))
    .query(({ ctx, input }) => selectBoardStages(requireField(ctx, 'db'), input.projectId)),
  get: protectedProcedure
    .input(z.strictObject({ taskId: z.string() }))
    .query(({ ctx, input }) => selectTaskById(requireField(ctx, 'db'), input.taskId)),
  listAttachments: protectedProcedure
    .input(z.strictObject({ ideaId: z.string() }))
    .query(({ ctx, input }) => selectIdeaAttachments(requireField(ctx, 'db'), input.ideaId)),
  ideaDecomposition: protectedProcedure
    .input(z.strictObject({ ideaId: z.string() }))
    .query(({ ctx, input }) => selectIdeaDecomposition(requireField(ctx, 'db'), input.ideaId)),
  runDecomposition: protectedProcedure
    .input(z.strictObject({ runId: z.string() }))
    .query(({ ctx, input }) => selectRunDecomposition(requireField(ctx, 'db'), input.runId)),

  create: protectedProcedure
    .input(
      content.extend({
        projectId: z.int(),
        entityType: z.enum(BACKLOG_ENTITY_TYPES),
        parentEpicId: z.string().nullable().optional(),
        originatingIdeaId: z.string().nullable().optional(),
      }),
    )
    .mutation(({ ctx, input: { projectId, ...given } }) =>
      change(ctx, async (backlog) => {
        // The input is spread after the actor and would override it, but the strict schema refuses
        // a key of that name. Only the id goes back to the page.
        const { taskId } = await backlog.applyChange(projectId, {
          actor: USER_ACTOR,
          ...withoutAbsent(given),
        });
        return { taskId };
      }),
    ),
  update: protectedProcedure
    .input(
      content.partial().extend({
        ...ofEntity.shape,
        sortOrder: z.number().nullable().optional(),
        parentEpicId: z.string().nullable().optional(),
        expectedVersion: z.int().optional(),
      }),
    )
    .mutation(({ ctx, input: { projectId, taskId, parentEpicId, expectedVersion, ...fields } }) =>
      update(ctx, projectId, taskId, { fields: withoutAbsent(fields), parentEpicId, expectedVersion }),
    ),
  move: protectedProcedure
    .input(ofEntity.extend({ stageId: z.string(), expectedVersion: z.int().optional() }))
    .mutation(({ ctx, input: { projectId, taskId, ...moved } }) => update(ctx, projectId, taskId, moved)),
  archive: protectedProcedure
    .input(ofEntity.extend({ archived: z.boolean() }))
    .mutation(({ ctx, input: { projectId, taskId, archived } }) =>
      update(ctx, projectId, taskId, { archived }),
    ),
  decompose: protectedProcedure
    .input(z.strictObject({ projectId: z.int(), ideaId: z.string() }))
    .mutation(({ ctx, input: { projectId, ideaId } }) =>
      update(ctx, projectId, ideaId, { entityType: 'idea', decomposed: true }),
    ),
  addDependency: protectedProcedure
    .input(ofDependency)
    .mutation(({ ctx, input }) => changeDependency(ctx, input)),
  removeDependency: protectedProcedure
    .input(ofDependency)
    .mutation(({ ctx, input }) => changeDependency(ctx, { ...input, removed: true })),
  delete: protectedProcedure
    .input(ofEntity)
    .mutation(({ ctx, input: { projectId, taskId } }) =>
      change(ctx, (backlog) => backlog.applyDelete(projectId, { actor: USER_ACTOR, taskId })),
    ),

  onTaskChanged: protectedProcedure
    .input(anyProject)
    .subscription(({ input: { projectId }, signal = NEVER_ABORTED }) => {
      // Compared with null and not tested for truth, so a project id of 0 would still get its own
      // channel. The channel does the selecting, so the events need no filter.
      const channel = projectId === null ? TASK_ALL_CHANNEL : taskProjectChannel(projectId);
      return eventToAsyncIterable<TaskChangedEvent>(taskChangeEvents, channel, signal);
    }),
});

/** The bodies are most of a large backlog, and a board shows none. */
function withoutBody({ children, ...item }: BacklogTaskItem): BacklogTaskItem {
  // Works down through all levels and copies each item, leaving the given ones as they were.
  // `children` is put back only where it was present, so an item without the key does not gain
  // one.
  return { ...item, body: null, ...(children && { children: children.map(withoutBody) }) };
}

/**
 * `taskId` may be the id of an idea, as it is for decomposing. With an `expectedVersion`, an item
 * that has changed since is refused as a conflict; without one the change is applied to whatever
 * version is there.
 */
function update(
  context: RpcContext,
  projectId: number,
  taskId: string,
  given: Omit<UpdateEntity, 'actor' | 'taskId'>,
) {
  return change(context, async (backlog) => {
    // `given` comes last in the spread and would win over the actor and the id, which is why its
    // type leaves both out. Absent fields are dropped first, so a move without an expected version
    // passes on the stage alone.
    await backlog.applyChange(projectId, { actor: USER_ACTOR, taskId, ...withoutAbsent(given) });
    return { taskId };
  });
}

/**
 * Adding and removing differ only in `removed`, which is true for a removal and not given at all
 * otherwise. The project id is split off because `applyChange` takes it as an argument of its own.
 */
function changeDependency(
  context: RpcContext,
  { projectId, ...edge }: z.output<typeof ofDependency> & { removed?: true },
) {
  return change(context, async (backlog) => {
    const { taskId, dependsOnTaskId } = await backlog.applyChange(projectId, { actor: USER_ACTOR, ...edge });
    return { taskId, dependsOnTaskId };
  });
}

/**
 * The one way to the change router for the mutations, so that each gets the same check and the
 * same error codes. The answer of `work` is passed through.
 */
async function change<Answer>(
  context: RpcContext,
  work: (backlog: TaskChangeRouter) => Promise<Answer>,
): Promise<Answer> {
  // The value is not used; the call is here to fail. A context without a database is answered with
  // PRECONDITION_FAILED before the shared instance is asked for, which does not come from the
  // context.
  requireField(context, 'db');
  // The table gives refusals their RPC codes, so that the page can tell them apart: an outdated
  // version arrives as CONFLICT, a move that is not allowed as FORBIDDEN.
  return work(TaskChangeRouter.getInstance()).catch((error: unknown) =>
    rethrowAsRpcError(error, taskChangeCodes),
  );
}
