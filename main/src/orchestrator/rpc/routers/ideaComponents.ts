/*
 * Reads how far the components of ideas have come and changes it. Reads go straight to the
 * resolvers with the context's database. Both mutations build an `IdeaComponentChange` and hand it
 * to `apply`, which finds the idea's project and passes the change on to the `IdeaComponentRouter`
 * instance. Subscribers listen on the channel of one project.
 */
import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import {
  IDEA_COMPONENT_KEYS,
  IDEA_COMPONENT_PROGRESS,
  type IdeaComponentChange,
  type IdeaComponentsChangedEvent,
} from '../../../../../shared/types/ideaComponents';
import type { DatabaseLike } from '../../../../../shared/types/seams';
import { findEntityById } from '../../backlog/entityTable';
import {
  IdeaComponentError,
  IdeaComponentRouter,
  ideaComponentEvents,
  ideaComponentProjectChannel,
} from '../../ideaComponents/ideaComponentRouter';
import {
  resolveIdeaComponents,
  resolveIdeaComponentsBatch,
} from '../../ideaComponents/resolveIdeaComponents';
import { type RpcContext, requireField } from '../context';
import { codeTable, rethrowAsRpcError } from '../errors';
import { protectedProcedure, router } from '../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../streams';

const ideaComponentCodes = codeTable(IdeaComponentError, {
  not_found: 'NOT_FOUND',
  invalid_payload: 'BAD_REQUEST',
});

const ofComponent = z.strictObject({ ideaId: z.string(), component: z.enum(IDEA_COMPONENT_KEYS) });

/** How far the parts of ideas have come, as cards show it and people correct it. */
export const ideaComponentsRouter = router({
  get: protectedProcedure
    .input(z.strictObject({ ideaId: z.string() }))
    .query(({ ctx, input }) => resolveIdeaComponents(databaseOf(ctx, 'get'), input.ideaId)),
  /** One entry for each id that was asked for, in the same order. */
  getMany: protectedProcedure
    .input(z.strictObject({ ideaIds: z.array(z.string()) }))
    .query(({ ctx, input: { ideaIds } }) => {
      const states = resolveIdeaComponentsBatch(databaseOf(ctx, 'getMany'), ideaIds);
      // Mapping over the request keeps repeats too: `['b', 'a', 'b']` gives three entries. The `!`
      // relies on the batch holding a state for each id asked for.
      return ideaIds.map((id) => states.get(id)!);
    }),
  setState: protectedProcedure
    .input(ofComponent.extend({ state: z.enum(IDEA_COMPONENT_PROGRESS) }))
    .mutation(({ ctx, input }) => {
      const db = databaseOf(ctx, 'setState');
      // Ties the manual state to the idea's version at this moment. An unknown idea gives null
      // here and is refused afterwards in `apply`.
      const builtAgainstVersion = findEntityById(db, input.ideaId, 'idea')?.row.version ?? null;
      // `input` is spread last, but its strict schema admits only `ideaId`, `component` and
      // `state`, so it cannot replace `op` or `source`.
      const change = { op: 'set-component-state', source: 'manual', builtAgainstVersion, ...input } as const;
      return apply(db, 'setState', change);
    }),
  clearStale: protectedProcedure
    .input(ofComponent)
    .mutation(({ ctx, input }) =>
      apply(databaseOf(ctx, 'clearStale'), 'clearStale', { op: 'clear-stale', ...input }),
    ),
  onChanged: protectedProcedure
    .input(z.strictObject({ projectId: z.int() }))
    .subscription(({ input, signal = NEVER_ABORTED }) =>
      eventToAsyncIterable<IdeaComponentsChangedEvent>(
        ideaComponentEvents,
        ideaComponentProjectChannel(input.projectId),
        signal,
      ),
    ),
});

function databaseOf(ctx: RpcContext, procedure: string): DatabaseLike {
  return requireField(ctx, 'db', `[ideaComponents.${procedure}]`);
}

async function apply(db: DatabaseLike, procedure: string, change: IdeaComponentChange) {
  const { ideaId } = change;
  // The caller names only the idea. The project comes from the idea's own row, so the two cannot
  // disagree.
  const idea = findEntityById(db, ideaId, 'idea');
  if (!idea) {
    const message = `[ideaComponents.${procedure}] idea ${ideaId} not found`;
    throw new TRPCError({ code: 'NOT_FOUND', message });
  }
  try {
    // The `await` keeps a rejection inside this `try`; without it the error would bypass
    // `ideaComponentCodes`.
    return await IdeaComponentRouter.getInstance().applyChange(idea.row.project_id, change);
  } catch (error) {
    return rethrowAsRpcError(error, ideaComponentCodes);
  }
}
